// `npm run build:windows`
import { buildWindowsFolder } from './packaging/windows-folder.ts';
import { inRepository } from './repository.ts';

await buildWindowsFolder(inRepository('dist/windows'));
console.log('Built dist/windows. On Windows, `npx electron dist/windows` runs it.');

// `npm run build:windows`
import { inRepository } from './repository.ts';
import { buildWindowsFolder } from './windows-folder.ts';

await buildWindowsFolder(inRepository('dist/windows'));
console.log('Built dist/windows. On Windows, `npx electron dist/windows` runs it.');

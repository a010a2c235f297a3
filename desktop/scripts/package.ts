// `npm run package`: the packaged build for tests. It is never given to a seller.
import { buildSingleExecutable } from './packaging/single-executable.ts';
import { inRepository } from './repository.ts';

console.log(`Built ${await buildSingleExecutable(inRepository('dist/linux'))}`);

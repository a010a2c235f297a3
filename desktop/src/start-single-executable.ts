// The entry of the packaged build for tests: Node as a single executable, with a Chromium browser for its windows.
// It is bundled as CommonJS, so it can use neither `import.meta` nor a top-level `await`.
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { isSea } from 'node:sea';
import manifest from '../../package.json' with { type: 'json' };
import { start } from './host/main.ts';
import { runOnChromium } from './platform/chromium/run.ts';
import { READER_ENTRY } from './product-knowledge/documents/reader-entry.ts';
import { READER_SWITCH } from './product-knowledge/documents/reader-messages.ts';

const { name, version } = manifest;
const appPath = join(dirname(process.execPath), 'resources');

// The executable's own `require` finds only Node's built-in modules.
if (process.argv.includes(READER_SWITCH)) createRequire(process.execPath)(READER_ENTRY);
else void runOnChromium(start, { name, version, appPath, packaged: isSea() });

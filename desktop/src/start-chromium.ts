// The application under plain Node, with a Chromium browser for its windows.
import { resolve } from 'node:path';
import manifest from '../../package.json' with { type: 'json' };
import { start } from './host/main.ts';
import { runOnChromium } from './platform/chromium/run.ts';

const { name, version } = manifest;
await runOnChromium(start, { name, version, appPath: resolve(import.meta.dirname, '..', '..') });

// Runs the module named by the first argument as the host, just as `start-chromium.ts` runs the real one.
import { pathToFileURL } from 'node:url';
import { repositoryRoot } from '../../desktop/scripts/repository.ts';
import { runOnChromium, type Host } from '../../desktop/src/platform/chromium/run.ts';

const [script] = process.argv.splice(2, 1);
const { start } = (await import(pathToFileURL(script!).href)) as { start: Host };
await runOnChromium(start, { name: 'tingfan-test', version: '1.0.0', appPath: repositoryRoot });

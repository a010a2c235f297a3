// The application as `start-chromium.ts` runs it, but with another network: for `npm start` and for tests.
import manifest from '../../package.json' with { type: 'json' };
import type { Network } from '../src/base/network.ts';
import { start } from '../src/host/main.ts';
import { runOnChromium } from '../src/platform/chromium/run.ts';
import { repositoryRoot } from './repository.ts';

export function runApplication(provideNetwork: () => Promise<Network>): Promise<void> {
  const { name, version } = manifest;
  return runOnChromium((platform) => start(platform, { provideNetwork }), { name, version, appPath: repositoryRoot });
}

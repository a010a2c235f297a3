// `npm start`: builds the pages, provides a display where there is none, starts the stand-ins, and opens the application
// on the Chromium platform. Arguments after `--` reach the host as its switches.
import { buildConfig } from '../src/base/build-config.ts';
import type { Network } from '../src/base/network.ts';
import { errorMessage } from '../src/shared/errors.ts';
import { build } from './build.ts';
import { inRepository } from './repository.ts';
import { runApplication } from './run-application.ts';
import { provideDisplay } from './virtual-display.ts';

async function provideStandIns(): Promise<Network> {
  const { startDevelopmentStandIns } = await import('./development-stand-ins.ts');
  const { network, membershipUrl, label } = await startDevelopmentStandIns({
    membershipUrl: process.env.MORVIK_MEMBERSHIP_URL?.trim() ?? '',
    usualPort: Number(new URL(buildConfig.developmentMembershipUrl).port),
    stateFile: inRepository('.local', 'membership-stand-in.json'),
  });
  process.env.MORVIK_MEMBERSHIP_URL = membershipUrl;
  console.log(label);
  return network;
}

function giveUp(error: unknown): never {
  console.error(`The application could not be prepared: ${errorMessage(error)}`);
  process.exit(1);
}

/** The host calls this while its browser starts, and opens no window before it is done. */
async function prepare(): Promise<Network> {
  const [, network] = await Promise.all([build(), provideStandIns()]).catch(giveUp);
  return network;
}

await provideDisplay().catch(giveUp);
await runApplication(prepare);

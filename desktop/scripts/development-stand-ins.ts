// The stand-ins of one `npm start`, and what the terminal says about them.
import { STAND_IN_COOKIE } from '../../stand-ins/chat-relay/server.ts';
import { startMembershipService } from '../../stand-ins/membership/server.ts';
import { DEMO_ACCOUNT } from '../../stand-ins/membership/state.ts';
import { STAND_IN_KEY } from '../../stand-ins/network/routes.ts';
import { startStandIns } from '../../stand-ins/network/start-stand-ins.ts';
import { saleScript } from '../../stand-ins/speech/script.ts';
import { errorCode } from '../src/shared/errors.ts';

export interface DevelopmentOptions {
  /** The developer's own choice of a membership service; empty for the stand-in. */
  readonly membershipUrl: string;
  readonly usualPort: number;
  readonly stateFile: string;
}

/** Never borrows the stand-in of another run: that one pins another certificate, and ends with its run. */
async function startOwnMembership({ usualPort, stateFile }: DevelopmentOptions, pins: readonly string[]) {
  try {
    return await startMembershipService({ port: usualPort, file: stateFile, pins });
  } catch (error) {
    if (errorCode(error) !== 'EADDRINUSE') throw error;
    // The state file belongs to whoever holds the usual port.
    return startMembershipService({ pins });
  }
}

const DEMO_SIGN_IN = `the demo account ${DEMO_ACCOUNT.phone}, password ${DEMO_ACCOUNT.password}`;

const label = (signIn: string) => `Stand-ins take the place of the speech providers. They do not translate:
whatever you say, they read the next sentence of a script. Wear headphones, or they answer their own voice.

  Sign in     with ${signIn}
  Own keys    the workspace id ws-demo and the key ${STAND_IN_KEY}, for either provider, with the default addresses
  Public chat any TikTok account, the same key, and the cookie ${STAND_IN_COOKIE}
  A real key  \`npm start -- --support\`, own keys as the source, then your workspace id and key.
              It goes to the real provider, at your own cost.
`;

export async function startDevelopmentStandIns(options: DevelopmentOptions) {
  const standIns = await startStandIns({
    speech: { remember: false, firstAnswer: saleScript().notice },
    text: { remember: false, timeScale: 1 },
    chatRelay: { remember: false, commentEveryMs: 4000 },
  });
  const membership = options.membershipUrl ? null : await startOwnMembership(options, [standIns.certificate.pin]);
  return {
    network: standIns.network,
    membershipUrl: membership?.url ?? options.membershipUrl,
    label: label(membership ? DEMO_SIGN_IN : 'an account of the service that MORVIK_MEMBERSHIP_URL names'),
    async close(): Promise<void> {
      await Promise.all([standIns.close(), membership?.close()]);
    },
  };
}

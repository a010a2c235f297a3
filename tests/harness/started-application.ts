// The application past its agreement, with the main page loaded and its bridge ready to call.
import { acceptAgreement } from '../../desktop/src/host/testing/started-host.ts';
import type { BridgeCalls } from '../../desktop/src/shared/bridge/bridge-calls.ts';
import type { BridgeMember } from '../../desktop/src/shared/bridge/bridge-sides.ts';
import type { Application, LaunchOptions } from './application.ts';
import type { TestDesktop } from './desktop.ts';

/** `morvikHost` for code that is evaluated in a page and picks members by name. */
export type BridgeByName = { morvikHost: Record<string, (...values: unknown[]) => Promise<unknown>> };

export async function launchAccepted(desktop: TestDesktop, options?: LaunchOptions) {
  acceptAgreement(options?.environment?.TINGFAN_USER_DATA ?? desktop.userData);
  return withBridge(await desktop.launch(options));
}

/** Waits for the main page. */
export async function withBridge(application: Application) {
  const main = await application.page('main');
  return {
    ...application,
    main,
    /** Calls a member of the bridge in the main page. */
    ask: <Member extends BridgeMember>(member: Member, ...values: Parameters<BridgeCalls[Member]>) =>
      main.evaluate((call) => (globalThis as unknown as BridgeByName).morvikHost[call.member]!(...call.values), {
        member: member as string,
        values: values as unknown[],
      }) as Promise<ReturnType<BridgeCalls[Member]>>,
  };
}

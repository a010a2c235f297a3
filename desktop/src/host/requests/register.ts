// Registers a handler for every bridge request. The sender check and the refusals of its table row run first.
import type { PageWindow } from '../../platform/platform.ts';
import { createPublicChatHandlers } from '../../public-chat/handlers.ts';
import type { TestModes } from '../../qa/modes/test-modes.ts';
import { bridgeRequests, type BridgeRequest } from '../../shared/bridge/bridge-contract.ts';
import type { BridgeHandlers, BridgeMember, RequestSender } from '../../shared/bridge/bridge-sides.ts';
import type { HostState } from '../host-state.ts';
import { businessRequests } from '../service-wiring/business.ts';
import { memoryRequests } from '../service-wiring/memory.ts';
import { productRequests } from '../service-wiring/products.ts';
import { qaRequests } from '../service-wiring/qa.ts';
import { testRunPorts } from '../service-wiring/test-runs.ts';
import type { HostServices } from '../services.ts';
import { applicationRequests } from './application.ts';
import { membershipRequests } from './membership.ts';
import { refusalOf } from './sender-rules.ts';
import { settingsRequests } from './settings.ts';
import { windowRequests } from './windows.ts';

/** Compares window identity, not role: a window that has been replaced is no longer trusted. */
function senderWindow(window: PageWindow, { mainWindow, overlay }: HostServices): RequestSender['window'] {
  if (window === mainWindow.window()) return 'main';
  // Any window that is neither of the two current ones is `foreign`, and that includes an earlier
  // main window or overlay.
  return window === overlay.window() ? 'overlay' : 'foreign';
}

/**
 * Needs all the services, since the groups take what they use from them while the handlers are
 * being built. A request can be answered only after this has run.
 */
export function registerIpc(host: HostState, services: HostServices, modes: TestModes): void {
  // The annotation makes the compiler report a bridge member that no group provides. It does not
  // report one that two groups provide: the later spread then replaces the earlier.
  const handlers: BridgeHandlers = {
    ...memoryRequests(host, services),
    ...productRequests(host, services),
    ...businessRequests(host, services),
    ...createPublicChatHandlers({ service: services.publicChatService, log: host.log }),
    ...qaRequests(host, services),
    ...modes.handlers(() => testRunPorts(host, services)),
    ...applicationRequests(host, services, modes),
    ...settingsRequests(host, services),
    ...windowRequests(host, services),
    ...membershipRequests(host, services),
    ...services.sessionControl.handlers,
  };

  // The handler gets the sender as its `this`, which is how `updateOverlay` and
  // `confirmOverlayRendered` learn who asked. An arrow function cannot see it, so a handler that
  // needs the sender has to be written as a method.
  function register(kind: string, row: BridgeRequest, handler: (...values: never) => unknown): void {
    host.platform.messaging.handle(kind, ({ window, topFrame }, ...values) => {
      const sender = { window: senderWindow(window, services), topFrame };
      // Read anew for each request, because a sign-in or a session can begin or end between two of
      // them. An empty account scope means that nobody is signed in.
      const circumstances = { ...sender, signedIn: host.accountScope() !== '', liveSessionId: host.liveSessionId() };
      const refusal = refusalOf(row, circumstances, values[0]);
      // Compared with undefined, since a row without a text of its own can refuse with an empty
      // one. The error reaches the page as a rejected request.
      if (refusal !== undefined) throw new Error(refusal);
      // The one place where a page's values take on a row's shape; `Unchecked` promises nothing that they could break.
      return Reflect.apply(handler, sender, values);
    });
  }

  for (const member of Object.keys(bridgeRequests) as BridgeMember[])
    register(member, bridgeRequests[member], handlers[member]);
  // These requests are not in the bridge's table and bring their own row and handler. They pass
  // through the same checks as the others.
  for (const [kind, row] of Object.entries(services.sessionControl.unbridgedRequests)) register(kind, row, row.handle);
}

// The account panels inside a test's page, with a workbench that only writes down what it is asked.
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';
import type { MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { attachListeners } from '../../dom/listeners.ts';
import { createUiElements } from '../../state/elements/ui-elements.ts';
import { createMessageLine } from '../../state/message-line.ts';
import { createRendererState } from '../../state/renderer-state.ts';
import { createAccountPanels } from '../create-account-panels.ts';

export function mountMemberPage(host: HostBridge) {
  const elements = createUiElements();
  const state = createRendererState();
  const messages = createMessageLine(elements);
  /** Each call upwards, as its name and arguments. */
  const calls: unknown[][] = [];
  const record =
    (name: string) =>
    (...values: unknown[]) =>
      Promise.resolve(void calls.push([name, ...values]));
  const recorder = <Calls extends object>() => new Proxy({} as Calls, { get: (_, name) => record(String(name)) });
  const upward = { workbench: recorder<never>(), panels: recorder<never>(), shell: recorder<never>() };
  const account = createAccountPanels({ host, elements, state, messages, ...upward });
  attachListeners(account.listeners, messages.showFailure);
  host.onMembershipEvent(account.handleMembershipEvent);
  host.onHostedEvent(account.handleHostedEvent);
  const callsOf = (name: string) => calls.filter(([called]) => called === name).map((call) => call.slice(1));

  /** As the start-up does: the snapshot is kept first, and applied afterwards. */
  function startWith(snapshot: MembershipSnapshot): void {
    state.account.keepSnapshot(snapshot);
    account.applyMembershipState(snapshot);
  }

  return { account, state, messages, calls, callsOf, startWith };
}

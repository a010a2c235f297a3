// Runs in a test's page before its own code: a `morvikHost` whose requests go to the test's `ScriptedHost`.
import { bridgeRequests } from '../../src/shared/bridge/bridge-contract.ts';
import { bridgeEvents } from '../../src/shared/bridge/bridge-events.ts';
import { recordOf } from '../../src/shared/values.ts';

/** As on the real bridge, a failure crosses as its bare message. */
export type ScriptedReply = { readonly value: unknown } | { readonly failure: string };

/** The test exposes this function to the page. */
declare function askScriptedHost(member: string, values: unknown[]): Promise<ScriptedReply>;

const requests = recordOf(Object.keys(bridgeRequests), (member) => async (...values: unknown[]) => {
  const reply = await askScriptedHost(member, values);
  if ('failure' in reply) throw new Error(reply.failure);
  return reply.value;
});

const subscriptions = recordOf(bridgeEvents, (kind) => (callback: (payload: unknown) => void) => {
  const listener = (event: Event) => callback(event instanceof CustomEvent && event.detail);
  window.addEventListener(kind, listener);
  return () => window.removeEventListener(kind, listener);
});

Object.assign(window, { morvikHost: { ...requests, ...subscriptions } });

document.addEventListener('securitypolicyviolation', ({ violatedDirective }) => {
  throw new Error(`The page violates its content policy: ${violatedDirective}`);
});

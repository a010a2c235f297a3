// The two sides of the bridge, both derived from its calls and events: a renamed field is a compile error on each.
import type { Unchecked } from '../unchecked.ts';
import type { BridgeCalls } from './bridge-calls.ts';
import type { VerificationReply } from './bridge-checks.ts';
import type { bridgeRequests } from './bridge-contract.ts';
import type { BridgeEvents } from './bridge-events.ts';

export type BridgeMember = keyof BridgeCalls;

/**
 * `morvikHost`, as the pages of the main window and the overlay find it. Subscribing returns a function that
 * unsubscribes.
 */
export type HostBridge = {
  readonly [Member in BridgeMember]: (
    ...values: Parameters<BridgeCalls[Member]>
  ) => Promise<ReturnType<BridgeCalls[Member]>>;
} & { readonly [Kind in keyof BridgeEvents]: (callback: (payload: BridgeEvents[Kind]) => void) => () => void };

export interface RequestSender {
  readonly window: 'main' | 'overlay' | 'foreign';
  readonly topFrame: boolean;
}

/** The page's arguments, or the one value into which the row's `shape` wraps them. */
type Sent<Member extends BridgeMember> = (typeof bridgeRequests)[Member] extends {
  shape: (...values: never) => infer Wrapped;
}
  ? unknown extends Wrapped
    ? Parameters<BridgeCalls[Member]>
    : [Wrapped]
  : Parameters<BridgeCalls[Member]>;

type EachUnchecked<Values extends unknown[]> = { [Index in keyof Values]: Unchecked<Values[Index]> };

/** A handler's first argument, for a function that is written apart from the table of handlers. */
export type RequestOf<Member extends BridgeMember> = Unchecked<Sent<Member>[0]>;

type HostReply<Member extends BridgeMember> = Member extends 'requestMembershipVerification'
  ? VerificationReply
  : ReturnType<BridgeCalls[Member]>;

/**
 * The host's side. A handler runs only after the guard and the refusals of its row in `bridgeRequests`, and gets the
 * arguments as that row shapes them, all unchecked. The few that must know who asks find the sender in `this`.
 */
export type BridgeHandlers = {
  readonly [Member in BridgeMember]: (
    this: RequestSender,
    ...values: EachUnchecked<Sent<Member>>
  ) => HostReply<Member> | Promise<HostReply<Member>>;
};

/** What a page gets back from a member. */
export type ReplyOf<Member extends BridgeMember> = ReturnType<BridgeCalls[Member]>;

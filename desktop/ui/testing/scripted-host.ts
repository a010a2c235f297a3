// The host's side of a page test: it answers as the test says, records the requests, and pushes events.
import type { Page } from 'playwright-core';
import { until } from '../../src/base/testing/until.ts';
import type { BridgeCalls } from '../../src/shared/bridge/bridge-calls.ts';
import type { BridgeEvents } from '../../src/shared/bridge/bridge-events.ts';
import type { BridgeMember, ReplyOf } from '../../src/shared/bridge/bridge-sides.ts';
import { errorMessage } from '../../src/shared/errors.ts';
import type { ScriptedReply } from './bridge-in-page.ts';

type Values<Member extends BridgeMember> = Parameters<BridgeCalls[Member]>;
type Answer<Member extends BridgeMember> = (...values: Values<Member>) => ReplyOf<Member> | Promise<ReplyOf<Member>>;

/** An answer that throws is a refusal. */
export type Answers = { [Member in BridgeMember]?: Answer<Member> };

export class ScriptedHost {
  /** The members that the page has called, in order. */
  readonly called: BridgeMember[] = [];
  readonly #values: { [Member in BridgeMember]?: Values<Member>[] } = {};
  readonly #answers: Answers;
  readonly #page: Page;
  readonly #reportProblem: (problem: string) => void;

  constructor(page: Page, answers: Answers, reportProblem: (problem: string) => void) {
    this.#page = page;
    this.#answers = { ...answers };
    this.#reportProblem = reportProblem;
  }

  /** Replaces the answers of these members from now on. */
  answer(answers: Answers): void {
    Object.assign(this.#answers, answers);
  }

  /** Requests for this member now wait until the test resolves or rejects the result. */
  hold<Member extends BridgeMember>(member: Member): PromiseWithResolvers<ReplyOf<Member>> {
    const held = Promise.withResolvers<ReplyOf<Member>>();
    // A test may reject it before the request has arrived.
    held.promise.catch(() => {});
    this.answer({ [member]: () => held.promise });
    return held;
  }

  /** The arguments of each request for this member so far. */
  calls<Member extends BridgeMember>(member: Member): Values<Member>[] {
    return this.#values[member] ?? [];
  }

  /** Waits for the member's request with this number, and returns its arguments. */
  untilCalled<Member extends BridgeMember>(member: Member, number = 1): Promise<Values<Member>> {
    return until(() => this.calls(member)[number - 1]);
  }

  /** Resolves when the page's subscribers have run. */
  async push<Kind extends keyof BridgeEvents>(kind: Kind, payload: BridgeEvents[Kind]): Promise<void> {
    const event: [string, unknown] = [kind, payload];
    await this.#page.evaluate(([type, detail]) => window.dispatchEvent(new CustomEvent(type, { detail })), event);
  }

  async receive<Member extends BridgeMember>(member: Member, values: Values<Member>): Promise<ScriptedReply> {
    this.called.push(member);
    Object.assign(this.#values, { [member]: [...this.calls(member), values] });
    const answer: Answer<Member> | undefined = this.#answers[member];
    if (!answer) {
      // The page may swallow the refusal, and the test would then pass for the wrong reason.
      this.#reportProblem(`The page called ${member}, for which the test has no answer`);
      return { failure: `No answer for ${member}` };
    }
    try {
      return { value: await answer(...values) };
    } catch (error) {
      return { failure: errorMessage(error) };
    }
  }
}

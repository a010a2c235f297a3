// Whether a connection that may be sound can be given up: the membership service grants each new one of a platform
// session.
import { SingleFlight, waitAtMost } from '../../../src/shared/async.ts';
import { sleep } from '../../../src/shared/timers.ts';
import type { ProviderLink } from '../connection/provider-link.ts';
import type { SessionContext } from '../session-context.ts';

/** A service in trouble is not asked again sooner. */
const SERVICE_PAUSE_MS = 15_000;
/** What the provider says may have to wait for the answer. */
const SERVICE_ANSWERS_WITHIN_MS = 5000;
/** The first requests of a trouble may fail by chance. */
const REPEATED_TIMES = 2;
const REPEATED_AFTER_MS = 1000;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly link: ProviderLink;
  /** The provider has sent nothing for so long that the old connection is worth no more waiting. */
  readonly isWorthless: () => boolean;
}

export class RenewalPermit {
  readonly #parts: Neighbours;
  readonly #serviceCheck = new SingleFlight<boolean>();
  #serviceFailedAtMs = -Infinity;

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  get serviceIsInTrouble(): boolean {
    return this.#parts.ctx.now() - this.#serviceFailedAtMs < SERVICE_PAUSE_MS;
  }

  /**
   * While the service is away, there is no other connection to be had, and `keep` is called. It is asked each time: what
   * the window knows of it may be a single report that has not arrived.
   */
  async whenGranted(giveUp: () => void, keep = () => {}): Promise<void> {
    const { ctx, link } = this.#parts;
    if (ctx.settings.apiSource !== 'platform') return giveUp();
    const { generation } = link;
    const isGranted = await this.#serviceCheck.run(() => this.#askService());
    if (link.accepts(generation)) (isGranted ? giveUp : keep)();
  }

  async #askService(): Promise<boolean> {
    const { ctx, isWorthless } = this.#parts;
    if (await waitAtMost(this.#reachService(), SERVICE_ANSWERS_WITHIN_MS, ctx.timers)) return true;
    this.#serviceFailedAtMs = ctx.now();
    const { serverReachable } = await ctx.host.getMembershipStatus();
    // It answers with an error. That may concern new connections or not, and a provider that hangs must not cost any
    // speech.
    return serverReachable === true && isWorthless();
  }

  async #reachService(): Promise<boolean> {
    const { host, timers } = this.#parts.ctx;
    const ask = async () => (await host.refreshMembership().catch(() => null))?.serverReachable === true;
    let isReached = await ask();
    for (let left = this.serviceIsInTrouble ? 0 : REPEATED_TIMES; left > 0 && !isReached; left--) {
      await sleep(REPEATED_AFTER_MS, timers);
      isReached = await ask();
    }
    return isReached;
  }
}

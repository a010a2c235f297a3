// Whether a connection that may be sound can be given up: the membership service grants each new one of a platform
// session.
import { SingleFlight } from '../../../src/shared/async.ts';
import { sleep } from '../../../src/shared/timers.ts';
import type { ProviderLink } from '../connection/provider-link.ts';
import type { SessionContext } from '../session-context.ts';

/** A service in trouble is not asked again sooner. */
const SERVICE_PAUSE_MS = 15_000;
/** For so long, a failed question confirms what the window knows. */
const CONFIRMED_FOR_MS = 120_000;
/** The first requests of a trouble may fail by chance. */
const REPEATED_TIMES = 2;
/** What the provider says may have to wait for the answer, and the host gives each request ten seconds. */
const REPEATED_WITHIN_MS = 5000;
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

  get #isAbsent(): boolean {
    const { now, window } = this.#parts.ctx;
    return !window.facts().membershipReachable && now() - this.#serviceFailedAtMs < CONFIRMED_FOR_MS;
  }

  /**
   * While the service is away, there is no other connection to be had, and `keep` is called. What the window knows of it
   * may be a single report that has not arrived, so it is asked as well.
   */
  async whenGranted(giveUp: () => void, keep = () => {}): Promise<void> {
    const { ctx, link } = this.#parts;
    if (ctx.settings.apiSource !== 'platform') return giveUp();
    if (this.#isAbsent) return keep();
    const { generation } = link;
    const isGranted = await this.#serviceCheck.run(() => this.#askService());
    if (link.accepts(generation)) (isGranted ? giveUp : keep)();
  }

  async #askService(): Promise<boolean> {
    const { ctx, isWorthless } = this.#parts;
    if (await this.#reachService()) return true;
    this.#serviceFailedAtMs = ctx.now();
    const status = await ctx.host.getMembershipStatus().catch(() => null);
    // It answers with an error. That may concern new connections or not, and a provider that hangs must not cost any
    // speech.
    return status?.serverReachable === true && isWorthless();
  }

  async #reachService(): Promise<boolean> {
    const { host, now, timers } = this.#parts.ctx;
    const lastAtMs = now() + (this.serviceIsInTrouble ? 0 : REPEATED_WITHIN_MS);
    const ask = async () => (await host.refreshMembership().catch(() => null))?.serverReachable === true;
    let isReached = await ask();
    for (let left = REPEATED_TIMES; left > 0 && !isReached && now() < lastAtMs; left--) {
      await sleep(REPEATED_AFTER_MS, timers);
      isReached = await ask();
    }
    return isReached;
  }
}

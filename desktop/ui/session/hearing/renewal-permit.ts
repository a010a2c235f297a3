// Whether a connection that may be sound can be given up: the membership service grants each new one of a platform
// session.
import { SingleFlight } from '../../../src/shared/async.ts';
import type { ProviderLink } from '../connection/provider-link.ts';
import type { SessionContext } from '../session-context.ts';

/** A service in trouble is not asked again sooner. */
const SERVICE_PAUSE_MS = 15_000;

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

  /** While the service is away, there is no other connection to be had. */
  get isPossible(): boolean {
    const { settings, window } = this.#parts.ctx;
    return settings.apiSource !== 'platform' || window.facts().membershipReachable;
  }

  get serviceIsInTrouble(): boolean {
    return this.#parts.ctx.now() - this.#serviceFailedAtMs < SERVICE_PAUSE_MS;
  }

  /** The service may have gone away unnoticed, so it is asked before `giveUp` is called. */
  async whenGranted(giveUp: () => void): Promise<void> {
    const { ctx, link } = this.#parts;
    if (ctx.settings.apiSource === 'platform') {
      const { generation } = link;
      const isGranted = await this.#serviceCheck.run(() => this.#askService());
      if (!isGranted || !link.accepts(generation)) return;
    }
    giveUp();
  }

  async #askService(): Promise<boolean> {
    const { ctx, isWorthless } = this.#parts;
    const answer = await ctx.host.refreshMembership().catch(() => null);
    if (answer) return answer.serverReachable === true;
    this.#serviceFailedAtMs = ctx.now();
    const { serverReachable } = await ctx.host.getMembershipStatus();
    // It answers with an error. That may concern new connections or not, and a provider that hangs must not cost any
    // speech.
    return serverReachable === true && isWorthless();
  }
}

// How far the audience is behind the seller: what waits to be played, and what is late although nothing does. For
// display only.
import type { ProviderLink } from './connection/provider-link.ts';
import type { KeptSpeech } from './hearing/kept-speech.ts';
import type { SessionContext } from './session-context.ts';

export const CAUGHT_UP_BELOW_MS = 2000;
export const SLOW_DOWN_FROM_MS = 6000;
/** A long sentence and its translation take less. */
const LATE_TRANSLATION_MS = 20_000;
/** The same after an outage: most of what waits was whole long before its turn comes. */
const LATE_AFTER_OUTAGE_MS = 8000;
/** A busy provider answers a few seconds late on many days, and the seller need not know. */
const LATE_HEARING_MS = 10_000;
/** After an outage a provider may still be busy with what was said in it. */
const CATCHING_UP_MS = 30_000;

export interface AudienceLag {
  readonly level: 'caught-up' | 'behind' | 'slow-down';
  readonly seconds: number;
}

export function audienceLag(queuedMs: number | null): AudienceLag | null {
  if (queuedMs === null || !Number.isFinite(queuedMs) || queuedMs < 0) return null;
  const seconds = Math.round(queuedMs / 1000);
  if (queuedMs < CAUGHT_UP_BELOW_MS) return { level: 'caught-up', seconds };
  return { level: queuedMs < SLOW_DOWN_FROM_MS ? 'behind' : 'slow-down', seconds };
}

interface Neighbours {
  readonly ctx: SessionContext;
  readonly kept: KeptSpeech;
  readonly link: ProviderLink;
}

/** Knows whether the audience waits for a translation that has not come yet. */
export class AudienceDelay {
  readonly #parts: Neighbours;
  /** What was said before this connection still keeps the audience waiting, even if only for what came behind it. */
  #isBehind = false;
  /** How far the provider has come, and how late that was; 0 for a few seconds. */
  #heard = { untilMs: 0, lateMs: 0 };

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  /** Something was said so long ago that its translation is late. */
  get isLate(): boolean {
    return this.#parts.kept.oldestVoiceAgeMs >= (this.#isBehind ? LATE_AFTER_OUTAGE_MS : LATE_TRANSLATION_MS);
  }

  /** Something was said before this connection began, and waits for its translation. */
  get catchesUp(): boolean {
    return this.#parts.kept.oldestVoiceAgeMs > this.#connectionAgeMs;
  }

  /** How late the provider hears what counts as sent. A slow line may still hold that, or the provider is busy. */
  get heardLateMs(): number {
    return Math.min(this.#heard.lateMs, this.#parts.kept.oldestVoiceAgeMs);
  }

  noteConnected(): void {
    this.#isBehind = this.#parts.kept.oldestVoiceAgeMs > 0;
    this.#heard = { untilMs: 0, lateMs: 0 };
  }

  /** The provider has come to this place in the audio. */
  noteHeard(untilMs: number): void {
    if (untilMs <= this.#heard.untilMs) return;
    const afterMs = this.#parts.kept.ageOf(untilMs);
    const isCatchingUp = this.#connectionAgeMs - afterMs < CATCHING_UP_MS;
    this.#heard = { untilMs, lateMs: afterMs < LATE_HEARING_MS || isCatchingUp ? 0 : afterMs };
  }

  noteTranslated(): void {
    this.#isBehind &&= this.catchesUp || this.isLate;
  }

  get #connectionAgeMs(): number {
    const { ctx, link } = this.#parts;
    return link.lifecycle.sessionAge(ctx.now()) ?? 0;
  }
}

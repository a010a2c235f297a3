// Judges a session that Qwen has ended. After a minute in which nobody was heard, nothing is wrong with that. But a service
// in trouble may end each session at once, whatever reason it gives; and one that finishes for a stop may have missed the last
// words.
import type { ProviderLink } from '../connection/provider-link.ts';
import type { NormalizedProviderEvent } from '../provider-events/provider-event.ts';
import type { SessionContext } from '../session-context.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import { ENDS_UNHEARD_AFTER_MS, PLACE_ERROR_MS } from './assumptions.ts';
import type { KeptSpeech } from './kept-speech.ts';

const SHORTEST_SESSION_MS = 15_000;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly ending: SessionEnding;
  readonly kept: KeptSpeech;
  readonly link: ProviderLink;
}

export class EndedSession {
  readonly #parts: Neighbours;
  /**
   * A session has ended at once although it had got hardly any sound, and none has lasted since then. What the next ones say
   * proves nothing.
   */
  #isInTrouble = false;

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  /**
   * Returns up to where the provider has heard all and found nobody since `noticedUntilMs`, or null where the event does
   * not end the session, or a fault has ended it.
   */
  foundNobodyUntilMs({ kind, heardNobody }: NormalizedProviderEvent, noticedUntilMs: number): number | null {
    const { ctx, ending, kept, link } = this.#parts;
    // Volcengine does not tell what it has noticed, so it may end in the middle of a sentence.
    if (kind !== 'session_finished' || ending.drain?.finishSent || ctx.provider !== 'qwen') return null;
    const { speech } = link.lifecycle;
    const hasLasted = (link.lifecycle.sessionAge(ctx.now()) ?? 0) >= SHORTEST_SESSION_MS;
    if (hasLasted && speech.translationDue && !heardNobody) return null;
    // After an outage, two minutes of music may be sent at once, which end more than one session.
    const mayBeMusic = hasLasted || kept.sentSoundMs >= ENDS_UNHEARD_AFTER_MS;
    this.#isInTrouble = !mayBeMusic || (this.#isInTrouble && !hasLasted);
    if (!mayBeMusic || (this.#isInTrouble && kept.holdsSentenceAfter(0))) return null;
    // Behind that music, something may have been said that the provider has not heard yet.
    const heardMs = speech.transmittedMs - speech.unheardMs(ctx.now());
    return Math.max(heardMs, Math.min(speech.transmittedMs, noticedUntilMs + ENDS_UNHEARD_AFTER_MS));
  }

  /** The provider has finished for a stop, and has not noticed what was said last. Another connection may hear it. */
  missesLastWords({ kind }: NormalizedProviderEvent, hasTranslated: boolean): boolean {
    const { ctx, ending, kept, link } = this.#parts;
    const { drain } = ending;
    if (kind !== 'session_finished' || !drain?.finishSent || drain.askedAnew || ctx.provider !== 'qwen') return false;
    const { isLocated, isNoticed, noticedMs } = link.lifecycle.speech;
    // One that does not say where it hears speech may have translated all of it.
    if (hasTranslated && !isLocated) return false;
    return kept.holdsSentenceAfter(isNoticed ? noticedMs + PLACE_ERROR_MS : 0);
  }
}

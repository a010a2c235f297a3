// Gives up a provider that hangs. One that is silent on speech may have heard only a song, so it is told to finish: a sound
// one answers that and gets a new session, of which nobody hears.
import { durationOf } from '../../audio/upload/audio-queue.ts';
import type { OnConnectionFault } from '../connection/fault-notices.ts';
import type { ProviderLink } from '../connection/provider-link.ts';
import type { NormalizedProviderEvent } from '../provider-events/provider-event.ts';
import type { SessionContext } from '../session-context.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import { ANSWERS_WITHIN_MS, FINISHES_WITHIN_MS, UPSTREAM_STALL_TIMEOUT_MS } from './assumptions.ts';
import type { KeptSpeech } from './kept-speech.ts';
import type { ResponseStallDetector } from './response-stall-detector.ts';

/** So much sooner it is asked. Where somebody waits for the rest of its voice, or for a stop, it has no longer to answer. */
const LEAD_MS = 3000;
/** A provider may hear little faster than people speak. Any longer wait could cost what is said to one that hangs. */
const LONGEST_HEARING_MS = 15_000;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly ending: SessionEnding;
  readonly kept: KeptSpeech;
  readonly link: ProviderLink;
  readonly onConnectionFault: OnConnectionFault;
}

export class SignOfLife {
  readonly #parts: Neighbours;
  readonly #stall: ResponseStallDetector;
  /** When the provider was told to finish, and had time to hear what it got before. */
  #askedAtMs: number | null = null;
  #hangs = false;
  /** It was asked only because another connection has to take its place. */
  #isReplaced = false;
  /** The provider has begun to translate the last speech that it has noticed. */
  #isTranslating = false;

  constructor(parts: Neighbours, stall: ResponseStallDetector) {
    this.#parts = parts;
    this.#stall = stall;
  }

  /** The provider has yet to show that it does not hang. */
  get isAwaited(): boolean {
    return this.#askedAtMs !== null;
  }

  /**
   * The provider has left the question unanswered, and everything since then: it may take one connection after another and
   * hear nothing.
   */
  get hangs(): boolean {
    return this.#hangs;
  }

  /** The provider may hang, and has not been asked. */
  get isDue(): boolean {
    const nowMs = this.#parts.ctx.now();
    return !this.isAwaited && (this.#stall.stalled(nowMs, LEAD_MS) || this.#stall.brokeOff(nowMs, LEAD_MS));
  }

  noteConnected(): void {
    this.#askedAtMs = null;
    this.#isTranslating = false;
  }

  /** Sees each event. One that only ends the sentence in which the provider was asked is no answer to the question. */
  isAnsweredBy({ kind }: NormalizedProviderEvent): boolean {
    if (kind === 'speech_started') this.#isTranslating = false;
    if (kind === 'translation_partial') this.#isTranslating = true;
    if (!this.isAwaited) return false;
    const { ctx, link } = this.#parts;
    const isOpen =
      this.#isReplaced || this.#stall.isSpeaking || (this.#isTranslating && link.lifecycle.speech.translationDue);
    if (!isOpen || kind === 'session_finished') return true;
    // It finishes after that.
    this.#askedAtMs = ctx.now();
    return false;
  }

  /** The provider has brought some speech to its end. */
  noteAnswer(): void {
    this.#hangs = false;
  }

  /** The provider answers the question, or has nothing left to answer: whoever waits for that would wait for ever. */
  forgetHang(): void {
    if (this.#hangs) this.#parts.kept.buffer.losePushedOut();
    this.#hangs = false;
  }

  ask({ isReplaced = false } = {}): void {
    this.#isReplaced = isReplaced;
    const { ctx, kept, link } = this.#parts;
    // It answers only when it is through with the music that was sent to it once more.
    const again = kept.buffer.unconfirmed.filter(({ passedOver, replay }) => passedOver && replay);
    const unheardMs = Math.min(durationOf(again), link.lifecycle.speech.unheardMs(ctx.now()));
    this.#askedAtMs = ctx.now() + Math.min(unheardMs, LONGEST_HEARING_MS);
    link.socket?.finish();
  }

  /** Gives up a provider that has left the question unanswered. */
  check(): void {
    const { ctx, kept } = this.#parts;
    if (this.#askedAtMs === null || ctx.now() - this.#askedAtMs < this.#patienceMs) return;
    this.#stall.noteHang();
    // A busy one may also be slow to end a session in which it has heard only a song.
    this.#hangs ||= kept.holdsSeller && !kept.isOpeningMusic;
    this.#reconnect();
  }

  /** The provider is silent. All that it has not answered is sent again on a new connection. */
  giveUp(): void {
    this.#stall.noteStall();
    this.#reconnect();
  }

  get #patienceMs(): number {
    if (this.#parts.ending.begun) return LEAD_MS;
    if (this.#isReplaced) return ANSWERS_WITHIN_MS;
    return this.#stall.isSpeaking ? LEAD_MS : FINISHES_WITHIN_MS;
  }

  #reconnect(): void {
    const { ctx, onConnectionFault } = this.#parts;
    ctx.events.record('provider.upstream_stalled', { timeoutMs: UPSTREAM_STALL_TIMEOUT_MS });
    onConnectionFault();
  }
}

// Finds out whether a provider that is silent hangs, or has nothing to say. One that hangs loses its connection.
import type { IngressAudioBuffer, OutgoingChunk } from '../../audio/upload/ingress-buffer.ts';
import type { OnConnectionFault } from '../connection/fault-notices.ts';
import type { ProviderLink } from '../connection/provider-link.ts';
import type { NormalizedProviderEvent } from '../provider-events/provider-event.ts';
import type { SessionContext } from '../session-context.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import { LeftOutSentences } from './left-out-sentences.ts';
import { RenewalPermit } from './renewal-permit.ts';
import {
  ResponseStallDetector,
  UPSTREAM_STALL_RECENT_VOICE_MS,
  UPSTREAM_STALL_TIMEOUT_MS,
} from './response-stall-detector.ts';
import { SpeechRhythm } from './speech-rhythm.ts';
import { StoppedTranslation } from './stopped-translation.ts';

/** A provider that has not answered the finish by then hangs. */
const FINISH_ANSWER_MS = 3000;
/** Or it is only busy, and each new connection would be given up as well: so after the first, they get this long. */
const BUSY_FINISH_ANSWER_MS = 8000;
/** A provider may hear little faster than people speak. Any longer wait could cost what is said to one that hangs. */
const LONGEST_HEARING_MS = 15_000;
/** By so much, the provider's times for the edges of a sentence may be wrong. */
const SENTENCE_EDGE_MS = 1000;
/** A provider's sentence may have gone on for so long after the end that it reports. */
const LATEST_END_MS = 3000;
/** In PCM16 units. Louder music may hide the seller's voice. */
const LOUD_MUSIC = 1000;
/**
 * A provider that has sent nothing for so long may have missed speech behind loud music. What was said is kept for two
 * minutes, so it can still be sent again.
 */
const HIDDEN_SPEECH_WAIT_MS = 90_000;
/** By then the provider has noticed whatever speech there was in the audio. */
const SILENCE_KEPT_MS = 30_000;

interface Neighbours {
  readonly audioBuffer: IngressAudioBuffer;
  readonly ctx: SessionContext;
  readonly ending: SessionEnding;
  readonly link: ProviderLink;
  readonly onConnectionFault: OnConnectionFault;
  /**
   * The provider does not hang any more, but it has left out what was said before it came to `reachedMs` in the audio, or all
   * that it has not translated.
   */
  readonly onSpeechLeftOut: (reachedMs?: number) => void;
}

const newConnection = () => ({
  /** When the provider was told to finish, and had time to hear what it got before. One that hangs does not answer even that. */
  askedAtMs: null as number | null,
  /** Where the last speech that the provider has noticed has ended; null while nobody knows. */
  noticedUntilMs: 0 as number | null,
  /** How much had been sent at each of the last checks, oldest first. */
  sentMarks: [] as number[],
});

export class HangWatch {
  readonly #parts: Neighbours;
  readonly #stall = new ResponseStallDetector();
  readonly #rhythm = new SpeechRhythm();
  readonly #stopped: StoppedTranslation;
  readonly #leftOut: LeftOutSentences;
  readonly #permit: RenewalPermit;
  /** What is known of the present connection. */
  #connection = newConnection();
  #lastMessageAtMs = -Infinity;
  #decision: Promise<void> | null = null;
  #finishAnswerMs = FINISH_ANSWER_MS;

  constructor(parts: Neighbours) {
    this.#parts = parts;
    const isWorthless = () => this.sinceLastMessageMs >= HIDDEN_SPEECH_WAIT_MS;
    this.#permit = new RenewalPermit({ ...parts, isWorthless });
    this.#stopped = new StoppedTranslation(parts.ctx.settings);
    this.#leftOut = new LeftOutSentences(parts.ctx.settings);
  }

  /** For how long the provider has sent nothing at all. */
  get sinceLastMessageMs(): number {
    return this.#parts.ctx.now() - this.#lastMessageAtMs;
  }

  /** By its rhythm, what was sent last is music. */
  get hearsMusic(): boolean {
    return this.#rhythm.isMusic;
  }

  /** The provider has yet to show that it does not hang. It gets no more audio. */
  get awaitsSignOfLife(): boolean {
    return this.#connection.askedAtMs !== null;
  }

  /** It was asked in the middle of a voice, the rest of which comes first. A new connection would repeat that sentence. */
  get awaitsVoice(): boolean {
    return this.awaitsSignOfLife && this.#stall.isSpeaking;
  }

  /** The provider has written down what the seller has said, and not translated it. */
  get owesTranslation(): boolean {
    return this.#stopped.isOwed;
  }

  /** One connection after another has translated nothing, although the provider writes down what is said. */
  get translatesNothing(): boolean {
    return this.#stopped.lasts;
  }

  /**
   * Ends when it is clear whether the connection is given up for what it has left out. Until then, nothing that comes on it may
   * count: a confirmation would let go of that speech.
   */
  get decision(): Promise<void> | null {
    return this.#decision;
  }

  noteConnected(): void {
    this.#stall.connected(this.#parts.ctx.now());
    this.#stopped.forget();
    this.#leftOut.forget();
    this.#connection = newConnection();
  }

  noteMessage(): void {
    this.#lastMessageAtMs = this.#parts.ctx.now();
    this.#stall.message(this.#lastMessageAtMs);
  }

  /** Until a sentence was translated, nobody knows how loud the seller is, and only the rhythm tells speech from music. */
  noteSent(chunk: OutgoingChunk): void {
    const { audioBuffer, ctx, link } = this.#parts;
    const nowMs = ctx.now();
    const unansweredMs = Math.min(link.lifecycle.sessionAge(nowMs) ?? 0, this.sinceLastMessageMs);
    const mayHideSpeech = chunk.level >= LOUD_MUSIC && unansweredMs >= HIDDEN_SPEECH_WAIT_MS;
    if (audioBuffer.knowsVoice || mayHideSpeech) return this.#stall.sent(chunk, nowMs);
    for (const heard of this.#rhythm.take(chunk)) this.#stall.sent(heard, nowMs);
    // What came between its breaks was no speech either.
    if (!this.#rhythm.isMusic) return;
    this.#stall.forgetSpeech();
    this.#stopped.forget();
  }

  /** The provider speaks of what was said at `startMs`. The connection may have to be given up for it. */
  noteReached(startMs: number): void {
    const { audioBuffer, ctx, link, onSpeechLeftOut } = this.#parts;
    if (startMs > link.lifecycle.speech.transmittedMs) return;
    if (!audioBuffer.holdsUnheard(startMs)) this.#stall.answered(startMs);
    if (this.#stall.notices(startMs, ctx.now()) || !this.#permit.isPossible) return this.#learnRoom(startMs);
    this.#decide(() => onSpeechLeftOut(startMs));
  }

  /** The connection may have to be given up for sentences that are written down, and not translated. */
  noteText(event: NormalizedProviderEvent): void {
    const { audioBuffer, ctx, link, onSpeechLeftOut } = this.#parts;
    const { speech } = link.lifecycle;
    const { kind, sourceProviderUnitId = '', providerUnitId = sourceProviderUnitId } = event;
    const { startTimeMs = speech.startOf(providerUnitId) } = event;
    // A provider may also write down the songs in the room, or a sentence only after its translation.
    if (kind === 'source_final' && (speech.isSettled(providerUnitId) || !audioBuffer.isSellerAt(startTimeMs))) return;
    const skips = this.#leftOut.take(event, startTimeMs, speech.transmittedMs, ctx.now());
    const leavesOut = !this.#stopped.take(event, ctx.now()) || skips;
    if (leavesOut && audioBuffer.knowsVoice && this.#permit.isPossible) this.#decide(() => onSpeechLeftOut());
  }

  /** The speech before `endMs` is over, if the provider says where. */
  noteAnswer(endMs?: number): void {
    const { ctx, link } = this.#parts;
    const isUnplaced = ctx.provider === 'qwen' && endMs === undefined && !link.lifecycle.speech.isLocated;
    if (isUnplaced) this.#stall.noticesSome(ctx.now());
    this.#stall.answered((endMs ?? link.lifecycle.speech.noticedMs) + LATEST_END_MS);
    if (endMs !== undefined) this.#connection.noticedUntilMs = Math.max(endMs, this.#connection.noticedUntilMs ?? 0);
  }

  /** The provider's own voice goes on, or has come to the end of a sentence. */
  noteVoice(isOver: boolean): void {
    this.#stall.spoke(isOver);
    if (this.awaitsSignOfLife) this.#connection.askedAtMs = this.#parts.ctx.now();
  }

  /** The provider is told to finish, and then gets a new connection, unless it hangs. */
  askForSignOfLife(): void {
    const { audioBuffer, ctx, link } = this.#parts;
    // It answers only when it is through with the music that was sent to it once more.
    const unheardMs = Math.min(audioBuffer.sentInVainMs, link.lifecycle.speech.unheardMs(ctx.now()));
    this.#connection.askedAtMs = ctx.now() + Math.min(unheardMs, LONGEST_HEARING_MS);
    link.socket?.send({ type: 'session.finish' });
  }

  /** Gives up a provider that has left the question unanswered. */
  checkSignOfLife(): void {
    const { askedAtMs } = this.#connection;
    if (askedAtMs === null || this.#parts.ctx.now() - askedAtMs < this.#finishAnswerMs) return;
    this.#finishAnswerMs = BUSY_FINISH_ANSWER_MS;
    this.#stall.noteHang();
    this.#reconnect();
  }

  /** The provider is silent. All that it has not answered is sent again on a new connection. */
  giveUpConnection(): void {
    this.#stall.noteStall();
    this.#reconnect();
  }

  /** Call it every `UPSTREAM_STALL_RECENT_VOICE_MS`. */
  check(): void {
    const { audioBuffer, ctx, link } = this.#parts;
    const { transmittedMs } = link.lifecycle.speech;
    const lineMoves = transmittedMs > (this.#connection.sentMarks.at(-1) ?? 0);
    // A provider cannot answer what still waits in a slow line.
    if (lineMoves && audioBuffer.snapshot().pendingBytes > 0) this.#stall.postpone(ctx.now());
    this.#connection.sentMarks.push(transmittedMs);
    // A new connection would not get what is no longer kept.
    if (!audioBuffer.holdsVoice) this.#stall.answered();
    if (link.usable) this.#checkStall();
    this.#forgetSilence();
  }

  #decide(giveUp: () => void): void {
    this.#decision = this.#permit.whenGranted(giveUp).finally(() => (this.#decision = null));
  }

  #giveUpUntranslating(): void {
    this.#decide(() => {
      this.#stopped.noteGivenUp();
      this.#parts.onSpeechLeftOut();
    });
  }

  #checkStall(): void {
    const { audioBuffer, ctx, ending } = this.#parts;
    const mayHang = () =>
      this.#stall.stalled(ctx.now(), FINISH_ANSWER_MS) || this.#stall.brokeOff(ctx.now(), FINISH_ANSWER_MS);
    if (this.awaitsSignOfLife) {
      this.checkSignOfLife();
    } else if (!this.#permit.isPossible || this.#permit.serviceIsInTrouble) {
      return;
    } else if (this.#stopped.isOverdue(ctx.now(), audioBuffer.knowsVoice)) {
      // Asked whether it hangs, it would say no.
      if (!this.#decision) this.#giveUpUntranslating();
    } else if (mayHang()) {
      void this.#permit.whenGranted(() => {
        if (this.awaitsSignOfLife || ending.begun || !mayHang()) return;
        // The seller may be silent, and a song is playing.
        this.#stall.noteStall();
        this.askForSignOfLife();
      });
    }
  }

  /** Otherwise a pause of two minutes would all be sent again after a reconnect, ahead of the next sentence. */
  #forgetSilence(): void {
    const { audioBuffer, link } = this.#parts;
    const { sentMarks } = this.#connection;
    if (sentMarks.length * UPSTREAM_STALL_RECENT_VOICE_MS <= SILENCE_KEPT_MS) return;
    const withoutAnswer = this.sinceLastMessageMs > SILENCE_KEPT_MS;
    audioBuffer.forgetSilence(Math.min(sentMarks.shift()!, link.lifecycle.speech.owedFromMs), withoutAnswer);
  }

  /** Between the last sentence and this one the provider has noticed no speech: that is how loud the room is. */
  #learnRoom(startMs: number): void {
    const { noticedUntilMs } = this.#connection;
    if (noticedUntilMs === null || startMs < noticedUntilMs) return;
    this.#parts.audioBuffer.passOver(noticedUntilMs + SENTENCE_EDGE_MS, startMs - SENTENCE_EDGE_MS);
    this.#connection.noticedUntilMs = null;
  }

  #reconnect(): void {
    const { ctx, onConnectionFault } = this.#parts;
    ctx.events.record('provider.upstream_stalled', { timeoutMs: UPSTREAM_STALL_TIMEOUT_MS });
    onConnectionFault();
  }
}

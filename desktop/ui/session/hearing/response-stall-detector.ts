// Notices a provider that has stopped answering although its connection is open.
import { MICROPHONE_SAMPLE_RATE } from '../../audio/pcm16.ts';
import { QUEUE_CAPACITY_MS } from '../../audio/upload/audio-queue.ts';
import type { JudgedChunk } from '../../audio/upload/sound-levels.ts';
import { ANSWERS_WITHIN_MS, NOTICES_WITHIN_MS, UPSTREAM_STALL_TIMEOUT_MS } from './assumptions.ts';

const UPSTREAM_STALL_VOICED_MS = 10_000;
const UPSTREAM_STALL_RECENT_VOICE_MS = 1000;
/** After that a reconnect would be too late for the oldest speech, which is kept for two minutes. */
export const LONGEST_TIMEOUT_MS = 96_000;
/** A seller who pauses for longer is no longer talking. */
const LONGEST_BREATH_MS = 3000;
/** A cough is shorter. */
const SHORTEST_SPEECH_MS = 200;
const SHORTEST_HANG_MS = 6000;
/** All that is kept for another connection, in chunks of 100 ms. */
const REMEMBERED_CHUNKS = QUEUE_CAPACITY_MS / 100;

const NONE = { durationMs: 0, sentAt: Infinity, clearMs: 0, clearSentAt: Infinity };

/**
 * A provider has stalled when it stays silent while the presenter has been talking for long, and still is, or for half
 * a minute after any speech. What we take for speech may be music, though, on which every new connection is silent as
 * well. So each stall doubles the patience, until some speech is noticed at once. Known music may hide only a soft
 * voice, and has the longest patience from the start.
 */
export class ResponseStallDetector {
  #patience = 1;
  /**
   * What is left of it once some speech is noticed by a provider that never says where: it may say nothing before the
   * end of a long sentence.
   */
  #sentencePatience = 1;
  /** The connections that were given up one after another because they left something out. They may only be slow. */
  #givenUp = 0;
  /**
   * It was silent on speech for long, here or on the last connection, and has noticed none since that began after this
   * place in the sent audio. It may still end an answer in which it hung. Null without such a doubt.
   */
  #hungUntilMs: number | null = null;
  #lastMessageAt = 0;
  /** For how long the presenter has talked since the provider's last message, or since a longer pause. */
  #voicedMs = 0;
  #lastVoicedAt = -Infinity;
  /** The speech since the last answer: how much it is, and when it began. "Clear" is what is no known music. */
  #unanswered = NONE;
  /** Where each chunk of speech lies that no answer was about, also when an answer to earlier speech came later. */
  #unheardMs: readonly number[] = [];
  /** The provider has begun to speak a sentence, and has not ended it. */
  #speaking = false;
  /**
   * False once it was given up in the middle of a voice, until it ends one. One that never does would have to repeat
   * the same sentence for ever.
   */
  #endsVoice = true;

  get isSpeaking(): boolean {
    return this.#speaking;
  }

  connected(nowMs: number): void {
    this.answered();
    if (this.#hungUntilMs !== null) this.#hungUntilMs = 0;
    this.#speaking = false;
    this.message(nowMs);
  }

  message(nowMs: number): void {
    const silentSince = Math.max(this.#lastMessageAt, this.#unanswered.sentAt);
    const hasBeenSilent = nowMs - silentSince >= SHORTEST_HANG_MS * 2 ** this.#givenUp;
    if (hasBeenSilent) this.#hungUntilMs = this.#unheardMs.at(-1) ?? 0;
    this.#lastMessageAt = nowMs;
    this.#voicedMs = 0;
    this.#lastVoicedAt = -Infinity;
  }

  /**
   * The provider has come to the end of some speech, which lies before `untilMs`. That it has noticed the beginning is
   * no answer yet.
   */
  answered(untilMs = Infinity): void {
    this.#unanswered = NONE;
    this.#unheardMs = this.#unheardMs.filter((sentAtMs) => sentAtMs >= untilMs);
  }

  /** The provider's own voice goes on, or has come to the end of a sentence. */
  spoke(isOver: boolean): void {
    this.#speaking = !isOver;
    this.#endsVoice ||= isOver;
  }

  /**
   * The provider speaks of what was said at `startMs`. Returns false when it has hung for a while, and now leaves out
   * what was said meanwhile.
   */
  notices(startMs: number, nowMs: number): boolean {
    // One chunk alone is a click.
    const [fromMs = Infinity] = this.#unheardMs;
    const passesOver = this.#unheardMs.length > 1 && startMs - fromMs >= NOTICES_WITHIN_MS;
    const hasHung = passesOver && this.#hungUntilMs !== null;
    if (!passesOver && nowMs - this.#unanswered.sentAt < UPSTREAM_STALL_TIMEOUT_MS) this.#patience = 1;
    if (hasHung || startMs >= (this.#hungUntilMs ?? 0)) this.#hungUntilMs = null;
    this.#givenUp = hasHung ? this.#givenUp + 1 : 0;
    return !hasHung;
  }

  /** The provider speaks of something that was said, and does not say where. */
  noticesSome(nowMs: number): void {
    if (nowMs - this.#unanswered.sentAt < UPSTREAM_STALL_TIMEOUT_MS) this.#patience = this.#sentencePatience;
  }

  sent({ pcm, audioClass, replay, isVoice, isMusic, sentAtMs }: JudgedChunk, nowMs: number): void {
    if (!isVoice) return;
    const chunkMs = (1000 * pcm.length) / MICROPHONE_SAMPLE_RATE;
    if (audioClass === 'speech') {
      const { durationMs, sentAt, clearMs, clearSentAt } = this.#unanswered;
      this.#unanswered = {
        durationMs: durationMs + chunkMs,
        sentAt: Math.min(sentAt, nowMs),
        clearMs: isMusic ? clearMs : clearMs + chunkMs,
        clearSentAt: isMusic ? clearSentAt : Math.min(clearSentAt, nowMs),
      };
      this.#unheardMs = [...this.#unheardMs, sentAtMs].slice(-REMEMBERED_CHUNKS);
    }
    if (replay || isMusic) return;
    if (nowMs - this.#lastVoicedAt > LONGEST_BREATH_MS) this.#voicedMs = 0;
    this.#voicedMs += chunkMs;
    this.#lastVoicedAt = nowMs;
  }

  /** All that was sent so far was music. */
  forgetSpeech(): void {
    this.answered();
    this.#voicedMs = 0;
  }

  /** The line is slow, so the provider cannot have heard all of it yet. */
  postpone(nowMs: number): void {
    this.#lastMessageAt = nowMs;
  }

  /**
   * It is noticed `leadMs` earlier when the presenter is not talking any more. Who is may be in the middle of a
   * sentence, of which some providers say nothing before its end.
   */
  stalled(nowMs: number, leadMs = 0): boolean {
    const isOver = (sinceMs: number, timeoutMs: number) =>
      nowMs - sinceMs >= Math.min(this.#patience * timeoutMs, LONGEST_TIMEOUT_MS);
    const isTalking =
      this.#voicedMs >= UPSTREAM_STALL_VOICED_MS && nowMs - this.#lastVoicedAt <= UPSTREAM_STALL_RECENT_VOICE_MS;
    const { durationMs, sentAt, clearMs, clearSentAt } = this.#unanswered;
    const hasWaited =
      (clearMs >= SHORTEST_SPEECH_MS && isOver(clearSentAt - leadMs, ANSWERS_WITHIN_MS)) ||
      (durationMs >= SHORTEST_SPEECH_MS && isOver(sentAt - leadMs, LONGEST_TIMEOUT_MS));
    return (isTalking || hasWaited) && isOver(this.#lastMessageAt, UPSTREAM_STALL_TIMEOUT_MS);
  }

  /** It fell silent in the middle of a sentence that it speaks: whatever the microphone hears, it probably hangs. */
  brokeOff(nowMs: number, leadMs = 0): boolean {
    return this.#speaking && this.#endsVoice && nowMs - this.#lastMessageAt >= UPSTREAM_STALL_TIMEOUT_MS - leadMs;
  }

  /** The connection is given up for it. */
  noteStall(): void {
    if (this.#speaking) this.#endsVoice = false;
    if (this.#unanswered.clearMs >= SHORTEST_SPEECH_MS) this.#patience *= 2;
    if (this.#voicedMs >= UPSTREAM_STALL_VOICED_MS) this.#sentencePatience *= 2;
    this.#hungUntilMs = 0;
  }

  /** It has answered late. So may the next connection, which gets the same speech. */
  noteSlow(): void {
    this.#givenUp++;
    this.#hungUntilMs = null;
  }

  /** It was speech indeed, and the provider does not hang: the next connection may hear it. */
  forgetStalls(): void {
    this.#patience = this.#sentencePatience = 1;
    this.#hungUntilMs = null;
  }

  /** The stall was a hang, whatever the sentence was like. */
  noteHang(): void {
    this.#sentencePatience = 1;
  }
}

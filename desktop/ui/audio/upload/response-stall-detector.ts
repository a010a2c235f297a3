// Notices a provider that has stopped answering although its connection is open.
import { rootMeanSquare } from '../microphone/chunk-health.ts';
import { MICROPHONE_SAMPLE_RATE } from '../pcm16.ts';

export const UPSTREAM_STALL_TIMEOUT_MS = 12_000;
export const UPSTREAM_STALL_VOICED_MS = 10_000;
export const UPSTREAM_STALL_VOICED_RMS = 200;
export const UPSTREAM_STALL_RECENT_VOICE_MS = 1000;

/** A provider has stalled when it stays silent while the presenter has been talking for long, and still is. */
export class ResponseStallDetector {
  #lastMessageAt = 0;
  #voicedMs = 0;
  #lastVoicedAt = -Infinity;

  message(nowMs: number): void {
    this.#lastMessageAt = nowMs;
    this.#voicedMs = 0;
    this.#lastVoicedAt = -Infinity;
  }

  /** `isSpeech` counts a chunk of a quiet microphone, too. */
  sent(pcm: Int16Array, nowMs: number, replay = false, isSpeech = false): void {
    if (replay || !(isSpeech || rootMeanSquare(pcm) >= UPSTREAM_STALL_VOICED_RMS)) return;
    this.#voicedMs += (1000 * pcm.length) / MICROPHONE_SAMPLE_RATE;
    this.#lastVoicedAt = nowMs;
  }

  stalled(nowMs: number): boolean {
    return (
      this.#voicedMs >= UPSTREAM_STALL_VOICED_MS &&
      nowMs - this.#lastMessageAt >= UPSTREAM_STALL_TIMEOUT_MS &&
      nowMs - this.#lastVoicedAt <= UPSTREAM_STALL_RECENT_VOICE_MS
    );
  }
}

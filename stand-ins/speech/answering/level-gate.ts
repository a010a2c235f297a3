// Finds utterances in 16 kHz PCM by their level alone. Its clock is the audio, so it may be fed at any speed.
import { createSpeechRange } from './speech-range.ts';

const BYTES_PER_MS = 32;
const FRAME_MS = 20;
const FRAME_BYTES = FRAME_MS * BYTES_PER_MS;
/** About -40 dBFS: below a quiet voice, above a quiet room. */
const SPEECH_RMS = 330;
/** Speech that lies in a longer sound is noticed within this time, and goes on for it after the last sign. */
const NOTICED_MS = 1000;

export interface Utterance {
  /** For every frame in which somebody speaks, with how long that has been in all. */
  lasted(ms: number): void;
  ended(endMs: number): void;
}

export interface GateOptions {
  /** An utterance ends after so much quiet. */
  readonly silenceMs: number;
  /** Whoever never pauses is answered all the same. Default: the utterance goes on. */
  readonly longestMs?: number;
  /** For every frame between two utterances, with how long that has lasted. */
  isQuiet?(ms: number): void;
  /** For every loud frame without speech, with how much sound that has been since the last speech. Quiet does not count. */
  isNoise?(ms: number): void;
}

function levelOf(frame: Buffer): number {
  let energy = 0;
  for (let offset = 0; offset < frame.length; offset += 2) energy += frame.readInt16LE(offset) ** 2;
  return Math.sqrt(energy / (frame.length / 2));
}

/** Times count from the first byte heard. */
export function createLevelGate(options: GateOptions, began: (startMs: number) => Utterance) {
  const { silenceMs, longestMs = Infinity } = options;
  const range = createSpeechRange();
  let rest = Buffer.alloc(0);
  let nowMs = 0;
  let loudSinceMs = 0;
  let quietSinceMs = 0;
  let spokenAtMs = -Infinity;
  let noiseMs = 0;
  let current: { readonly utterance: Utterance; readonly startMs: number; endMs: number; spokenMs: number } | null =
    null;

  function flush(): void {
    current?.utterance.ended(current.endMs);
    quietSinceMs = current?.endMs ?? nowMs;
    current = null;
    loudSinceMs = nowMs;
    range.forget();
  }

  function hearSound(level: number): void {
    if (range.add(level)) {
      spokenAtMs = nowMs;
      const startMs = Math.max(loudSinceMs, nowMs - NOTICED_MS);
      current ??= { utterance: began(startMs), startMs, endMs: nowMs, spokenMs: nowMs - startMs };
    }
    if (current) current.endMs = nowMs;
    noiseMs = nowMs - spokenAtMs < NOTICED_MS ? 0 : noiseMs + FRAME_MS;
    if (noiseMs > 0) options.isNoise?.(noiseMs);
  }

  function step(level: number): void {
    nowMs += FRAME_MS;
    if (level >= SPEECH_RMS) hearSound(level);
    else if (!current) {
      loudSinceMs = nowMs;
      range.forget();
    }
    if (!current) return options.isQuiet?.(nowMs - quietSinceMs);
    if (nowMs - current.endMs >= silenceMs || nowMs - current.startMs >= longestMs) return flush();
    if (nowMs - spokenAtMs < NOTICED_MS) current.utterance.lasted((current.spokenMs += FRAME_MS));
  }

  function hear(pcm: Uint8Array): void {
    rest = Buffer.concat([rest, pcm]);
    for (; rest.length >= FRAME_BYTES; rest = rest.subarray(FRAME_BYTES)) step(levelOf(rest.subarray(0, FRAME_BYTES)));
  }

  return { hear, flush };
}

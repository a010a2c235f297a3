// Finds utterances in 16 kHz PCM by their level alone. Its clock is the audio, so it may be fed at any speed.

const BYTES_PER_MS = 32;
const FRAME_MS = 20;
const FRAME_BYTES = FRAME_MS * BYTES_PER_MS;
/** About -40 dBFS: below a quiet voice, above a quiet room. */
const SPEECH_RMS = 330;
/** Anything shorter is a click. */
const ONSET_MS = 60;
/** Whoever never pauses is answered all the same. */
const LONGEST_MS = 10_000;

export interface Utterance {
  /** For every frame while it lasts. */
  lasted(ms: number): void;
  ended(endMs: number, lastedMs: number): void;
}

function isLoud(frame: Buffer): boolean {
  let energy = 0;
  for (let offset = 0; offset < frame.length; offset += 2) energy += frame.readInt16LE(offset) ** 2;
  return energy / (frame.length / 2) >= SPEECH_RMS ** 2;
}

/**
 * An utterance ends after `silenceMs` of quiet. Times count from the first byte heard. Between two utterances, every frame
 * calls `isQuiet` with how long that has lasted.
 */
export function createLevelGate(
  silenceMs: number,
  began: (startMs: number) => Utterance,
  isQuiet?: (ms: number) => void,
) {
  let rest = Buffer.alloc(0);
  let nowMs = 0;
  let loudSinceMs = 0;
  let quietSinceMs = 0;
  let current: { readonly utterance: Utterance; readonly startMs: number; endMs: number } | null = null;

  function flush(): void {
    current?.utterance.ended(current.endMs, nowMs - current.startMs);
    quietSinceMs = current?.endMs ?? nowMs;
    current = null;
    loudSinceMs = nowMs;
  }

  function step(loud: boolean): void {
    nowMs += FRAME_MS;
    if (!loud) loudSinceMs = nowMs;
    if (nowMs - loudSinceMs >= ONSET_MS) current ??= { utterance: began(loudSinceMs), startMs: loudSinceMs, endMs: 0 };
    if (!current) return isQuiet?.(nowMs - quietSinceMs);
    if (loud) current.endMs = nowMs;
    if (nowMs - current.endMs >= silenceMs || nowMs - current.startMs >= LONGEST_MS) flush();
    else current.utterance.lasted(nowMs - current.startMs);
  }

  function hear(pcm: Uint8Array): void {
    rest = Buffer.concat([rest, pcm]);
    for (; rest.length >= FRAME_BYTES; rest = rest.subarray(FRAME_BYTES)) step(isLoud(rest.subarray(0, FRAME_BYTES)));
  }

  return { hear, flush };
}

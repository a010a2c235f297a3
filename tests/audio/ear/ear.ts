// Lets a live session in Node hear a recording, and reads from its events what it took for speech.
import { pcm16ToFloat } from '../../../desktop/ui/audio/pcm16.ts';
import type { NotedEvent } from '../../../desktop/ui/session/testing/session-notes.ts';
import { QWEN, SessionRig } from '../../../desktop/ui/session/testing/session-rig.ts';
import type { Sound } from '../../../stand-ins/wav.ts';

export const CHUNK_MS = 100;
export const HANGOVER_MS = 800;

/** From the first chunk of the speech to the end of its hangover, counted from `originMs`, when the first chunk was judged. */
export function burstsIn(events: readonly NotedEvent[], originMs: number) {
  const ends = events.filter(({ type }) => type === 'media.speech_burst_ended');
  return events
    .filter(({ type }) => type === 'media.speech_burst_started')
    .map(({ atMs, detail }, index) => ({
      startMs: atMs - Number(detail.backdatedByMs) - originMs,
      endMs: (ends[index]?.atMs ?? Infinity) - originMs,
    }));
}

/** A connected session that has heard nothing yet. Its provider answers nothing by itself. */
export async function startListening(sampleRate: number): Promise<SessionRig> {
  const rig = new SessionRig(QWEN);
  rig.sampleRate = sampleRate;
  rig.provider.silent = true;
  await Promise.all([rig.begin(), rig.clock.advance(1000)]);
  return rig;
}

export async function listenTo({ samples, sampleRate }: Sound) {
  const rig = await startListening(sampleRate);
  const originMs = rig.clock.now();
  for (const block of blocksOf(pcm16ToFloat(samples), (sampleRate * CHUNK_MS) / 1000)) await rig.capture(block);
  await rig.until(rig.session.pause());
  const [quality] = rig.column('session.renderer_stopped', 'inputQualityLevel');
  return { bursts: burstsIn(rig.events, originMs), quality };
}

/** Cuts samples into blocks, by default as the audio graph delivers them. */
export function blocksOf(samples: Float32Array, size = 1024): Float32Array[] {
  return Array.from({ length: Math.ceil(samples.length / size) }, (_, k) => samples.subarray(size * k, size * (k + 1)));
}

// Feeds audio at high speed through a session, with outages and playback, and measures the memory in use.
import { memoryInUse } from '../../../desktop/src/base/testing/memory-in-use.ts';
import { pcm16ToFloat } from '../../../desktop/ui/audio/pcm16.ts';
import { qwenFrames } from '../../../desktop/ui/session/testing/qwen-turn.ts';
import type { ScriptedProvider } from '../../../desktop/ui/session/testing/scripted-provider.ts';
import { blocksOf, CHUNK_MS, startListening } from './ear.ts';
import { speechInRoom } from './rooms.ts';

const ANSWER_INTERVAL_MS = 5000;

/** In each five minutes: spoken answers for two, no confirmation for one (so both queues fill), then two without a connection. */
function actAsProvider({ down, socket }: ScriptedProvider, heardMs: number): void {
  const minute = Math.floor(heardMs / 60_000) % 5;
  down.translation = minute >= 3;
  if (!socket.isOpen) return;
  const sentence = (heardMs / ANSWER_INTERVAL_MS) % 1000;
  if (minute < 2) socket.receive(...qwenFrames({ sentence, start: 0, end: 1 }, true));
  else if (minute < 3) socket.receive({ type: 'response.created' });
  else socket.hangUp();
}

/** The memory in use after each period, in bytes. */
export async function measureMemoryWhileListening(periods: number, periodMs: number): Promise<number[]> {
  const { samples, sampleRate } = speechInRoom();
  const chunks = blocksOf(pcm16ToFloat(samples), (sampleRate * CHUNK_MS) / 1000);
  const rig = await startListening(sampleRate);
  const weights: number[] = [];
  for (let heardMs = CHUNK_MS; weights.length < periods; heardMs += CHUNK_MS) {
    await rig.capture(chunks[(heardMs / CHUNK_MS) % chunks.length]!);
    if (heardMs % ANSWER_INTERVAL_MS !== 0) continue;
    actAsProvider(rig.provider, heardMs);
    rig.forget();
    if (heardMs % periodMs === 0) weights.push(memoryInUse());
  }
  return weights;
}

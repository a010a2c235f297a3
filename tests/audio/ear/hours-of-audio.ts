// Feeds audio at high speed through analysis and upload, with outages and playback, and measures the memory in use.
import { memoryInUse } from '../../../desktop/src/base/testing/memory-in-use.ts';
import { pcm16ToFloat } from '../../../desktop/ui/audio/pcm16.ts';
import { blocksOf, Ear } from './ear.ts';
import { speechInRoom } from './rooms.ts';

/** In each five minutes: confirmations for two, none for one (so both queues fill), then two without a connection. */
function followConnection({ ingress, connection, heardMs }: Ear): void {
  const minute = Math.floor(heardMs / 60_000) % 5;
  if (minute < 2) ingress.audioBuffer.acknowledge(connection.activeConnectionGeneration);
  if (minute >= 3 && !connection.reconnecting) ingress.audioBuffer.disconnect();
  connection.reconnecting = minute >= 3;
}

/** The memory in use after each period, in bytes. */
export function measureMemoryWhileListening(periods: number, periodMs: number): number[] {
  const room = speechInRoom();
  const blocks = blocksOf(pcm16ToFloat(room.samples));
  const played = room.samples.slice(0, 1600);
  const ear = new Ear(room.sampleRate);
  let block = 0;
  return Array.from({ length: periods }, (_, period) => {
    while (ear.heardMs < (period + 1) * periodMs) {
      if (ear.hear([blocks[block++ % blocks.length]!]).length === 0) continue;
      ear.echo.rememberPlayback(played);
      followConnection(ear);
    }
    ear.bursts.splice(0, ear.bursts.length - 1);
    return memoryInUse();
  });
}

// Reports what the speech detector makes of Mandarin speech under a fan, music and a tone at several levels.
// With a folder as its argument it leaves the recordings there, for another detector to judge the same sound.
import { join } from 'node:path';
import { durationMs, writeWav } from '../../stand-ins/wav.ts';
import { CHUNK_MS, HANGOVER_MS, listenTo } from '../audio/ear/ear.ts';
import { disturbances, speechInRoom } from '../audio/ear/rooms.ts';

const folder = process.argv[2];
const percent = (flags: boolean[]) => `${Math.round((100 * flags.filter(Boolean).length) / flags.length)} %`;

async function judge(room: string, recording: ReturnType<typeof speechInRoom>) {
  if (folder) writeWav(join(folder, `${room}.wav`), recording);
  const { bursts, quality } = await listenTo(recording);
  const moments = Array.from({ length: durationMs(recording) / CHUNK_MS }, (_, chunk) => (chunk + 0.5) * CHUNK_MS);
  const inBurst = (atMs: number) => bursts.some(({ startMs, endMs }) => atMs >= startMs && atMs < endMs);
  const spoken = (atMs: number, afterMs = 0) =>
    recording.spans.some(({ startMs, endMs }) => atMs >= startMs && atMs < endMs + afterMs);
  return {
    room,
    bursts: bursts.length,
    'speech found': percent(moments.filter((atMs) => spoken(atMs)).map(inBurst)),
    'pauses taken for speech': percent(moments.filter((atMs) => !spoken(atMs, HANGOVER_MS + CHUNK_MS)).map(inBurst)),
    quality,
  };
}

const noisy = Object.entries(disturbances).flatMap(([kind, at]) =>
  [-50, -40, -30, -20].map((levelDb) => judge(`${kind}${levelDb}`, speechInRoom(at(levelDb)))),
);
console.table(await Promise.all([judge('quiet', speechInRoom()), ...noisy]));

// Reports what the speech detector makes of Mandarin speech under a fan, music and a tone at several levels.
// With a folder as its argument it leaves the recordings there, for another detector to judge the same sound.
import { join } from 'node:path';
import { pcm16ToFloat } from '../../desktop/ui/audio/pcm16.ts';
import { writeWav } from '../../stand-ins/wav.ts';
import { blocksOf, CHUNK_MS, Ear, HANGOVER_MS } from '../audio/ear/ear.ts';
import { disturbances, speechInRoom } from '../audio/ear/rooms.ts';

const folder = process.argv[2];
const percent = (flags: boolean[]) => `${Math.round((100 * flags.filter(Boolean).length) / flags.length)} %`;

function judge(room: string, recording: ReturnType<typeof speechInRoom>) {
  if (folder) writeWav(join(folder, `${room}.wav`), recording);
  const ear = new Ear(recording.sampleRate);
  const decisions = blocksOf(pcm16ToFloat(recording.samples)).flatMap((block) => ear.hear([block]));
  const moments = decisions.map((_, chunk) => (chunk + 0.5) * CHUNK_MS);
  const inBurst = (atMs: number) => ear.bursts.some(({ startMs, endMs }) => atMs >= startMs && atMs < endMs);
  const spoken = (atMs: number, afterMs = 0) =>
    recording.spans.some(({ startMs, endMs }) => atMs >= startMs && atMs < endMs + afterMs);
  return {
    room,
    bursts: ear.bursts.length,
    'speech found': percent(moments.filter((atMs) => spoken(atMs)).map(inBurst)),
    'pauses taken for speech': percent(moments.filter((atMs) => !spoken(atMs, HANGOVER_MS + CHUNK_MS)).map(inBurst)),
    quality: ear.quality.snapshot().level,
  };
}

const noisy = Object.entries(disturbances).flatMap(([kind, at]) =>
  [-50, -40, -30, -20].map((levelDb) => judge(`${kind}${levelDb}`, speechInRoom(at(levelDb)))),
);
console.table([judge('quiet', speechInRoom()), ...noisy]);

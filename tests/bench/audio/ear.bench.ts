// Resampling, detection and time compression on one core, beside sox and soundstretch on the same file; then
// a session's ear live in a window.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PcmChunker } from '../../../desktop/ui/audio/microphone/pcm-chunker.ts';
import { StreamingResampler } from '../../../desktop/ui/audio/microphone/streaming-resampler.ts';
import { concatPcm16, pcm16ToFloat } from '../../../desktop/ui/audio/pcm16.ts';
import { PitchPreservingTimeCompressor } from '../../../desktop/ui/audio/playback/time-compression.ts';
import { SpeechActivityDetector } from '../../../desktop/ui/audio/speech-activity/speech-activity-detector.ts';
import { durationMs, readWav, writeWav, type Sound } from '../../../stand-ins/wav.ts';
import { blocksOf, startListening } from '../../audio/ear/ear.ts';
import { listenInWindow } from '../../audio/ear/listening.ts';
import { speechInRoom } from '../../audio/ear/rooms.ts';
import { startDesktop } from '../../harness/desktop.ts';
import { report } from '../figures.ts';

/**
 * The first part works through files in this folder: `speech.wav` is written once, `speechAt`
 * derives a file for each sample rate, and the outside programs read those same files. Every
 * derived file must therefore exist before the program that reads it is timed, and the folder can
 * go once the last one has run. The second part needs no files: it starts the desktop and compares
 * the bursts that a live ear found with the sentences that were played.
 */
const folder = mkdtempSync(join(tmpdir(), 'tingfan-bench-'));
const run = (program: string, ...args: string[]) => execFileSync(program, args, { cwd: folder, stdio: 'ignore' });
const sox = (...args: string[]) => run('sox', '--single-threaded', ...args);

const room = speechInRoom();
const speech = { ...room, samples: concatPcm16(Array.from({ length: 12 }, () => room.samples)) };
writeWav(join(folder, 'speech.wav'), speech);

function speechAt(sampleRate: number): Sound {
  // The file stays behind on purpose, because the timed programs open it by its name.
  sox('speech.wav', `${sampleRate}.wav`, 'rate', String(sampleRate));
  return readWav(join(folder, `${sampleRate}.wav`));
}

/** The best of five rounds. */
function speed(what: string, work: () => unknown): void {
  // The fastest round is the one least disturbed by other work on the machine. For the outside
  // programs a round also includes starting the process and reading and writing the files.
  const rounds = Array.from({ length: 5 }, () => {
    const startedAt = performance.now();
    work();
    return performance.now() - startedAt;
  });
  // If the speech lasts 60 s and the best round takes 300 ms, the figure is 60,000 / 300 = 200
  // times real time.
  report(what, durationMs(speech) / Math.min(...rounds), '× real time');
}

for (const sampleRate of [48_000, 44_100]) {
  const blocks = blocksOf(pcm16ToFloat(speechAt(sampleRate).samples));
  speed(`resampling ${sampleRate} Hz to 16 kHz, in blocks of 1024`, () => {
    // A new resampler for each round keeps the state of one round out of the next.
    const resampler = new StreamingResampler(sampleRate);
    for (const block of blocks) resampler.pushMono(block);
  });
  speed('  sox rate -v', () => sox('-D', `${sampleRate}.wav`, 'out.wav', 'rate', '-v', '16000'));
  // The ear is set up outside the timed work, and the same one hears all five rounds.
  const { captures, provider } = await startListening(sampleRate);
  // The scripted provider's own work must not count.
  provider.socket.send = () => {};
  speed(`the whole ear at ${sampleRate} Hz: resampling to upload frame`, () => {
    for (const block of blocks) captures[0]!.hear(block, block);
  });
}

const chunks = new PcmChunker().push(speech.samples);
speed('speech detection', () => {
  const detector = new SpeechActivityDetector();
  // The detector is told the time instead of reading a clock: a chunk lasts 100 ms, so the fourth,
  // at index 3, is decided at 300 ms. The speech can thus pass faster than real time.
  chunks.forEach((chunk, index) => detector.decide(chunk, 100 * index));
});

/**
 * This call also writes `24000.wav`, which the two programs below read.
 */
const voice = new PcmChunker(24_000).push(speechAt(24_000).samples);
speed('time compression by 1.25 at 24 kHz, in chunks of 100 ms', () => {
  const compressor = new PitchPreservingTimeCompressor(1.25, 24_000);
  for (const chunk of voice) compressor.push(chunk);
  compressor.finish();
});
// A tempo change of +25 percent is the same as the factor 1.25 used above and below.
speed('  soundstretch -tempo=+25 -speech', () => run('soundstretch', '24000.wav', 'out.wav', '-tempo=+25', '-speech'));
speed('  sox tempo -s 1.25', () => sox('-D', '24000.wav', 'out.wav', 'tempo', '-s', '1.25'));

rmSync(folder, { recursive: true });

const desktop = await startDesktop();
try {
  const { bursts, spans, shareOfCore } = await listenInWindow(desktop);
  // With sentences starting at 1000 and 3000 ms and bursts at 1040 and 2950, the distances are 40
  // and 50, and 50 is returned. A sentence without a burst counts as infinitely far, so a missed
  // one shows in the report instead of being left out.
  const furthest = (edge: 'startMs' | 'endMs') =>
    Math.max(...spans.map((span, k) => Math.abs((bursts[k]?.[edge] ?? Infinity) - span[edge])));
  report('in a window, live: the whole ear', 100 * shareOfCore, '% of a core');
  report("  furthest of a burst's beginning from its sentence's", furthest('startMs'), 'ms');
  report("  furthest of a burst's end from its sentence's (the hangover is 800)", furthest('endMs'), 'ms');
} finally {
  await desktop.close();
}

// What the audience hears of the separate voice: holes, subtitle timing, and the pitch while a backlog is caught up.
import { spawnSync } from 'node:child_process';
import { durationMs, encodeWav, type Sound } from '../../desktop/scripts/wav.ts';
import { defaultCatchUp } from '../../desktop/ui/audio/testing/catch-up-settings.ts';
import { startDesktop } from '../harness/desktop.ts';
import { heardSentences } from '../separate-voice/pilot-tones.ts';
import { markedSentences, openStudio, saleSentences } from '../separate-voice/studio.ts';
import { report } from './figures.ts';

const SENTENCES = 5;
const MAX_GAP_MS = 60;

/** The mean frequency of the voice's lowest harmonics, by sox. */
function soxPitchHz(sound: Sound, ...effects: string[]): number {
  // The caller's effects come first, so the filter and the measurement see the sound after they
  // have changed it. The filter passes 60 to 250 Hz, with edges 40 Hz wide.
  const measure = [...effects, 'sinc', '-t', '40', '60-250', 'stat'];
  // The sound goes in through standard input and -n discards the output. The stat effect prints
  // its figures to standard error, so that is what gets read.
  const { stderr } = spawnSync('sox', ['-t', 'wav', '-', '-n', ...measure], {
    input: encodeWav(sound),
    encoding: 'utf8',
  });
  // Without such a line the match is null and the index throws, so a failed run of sox can't pass
  // for a pitch.
  return Number(/Rough\s+frequency:\s+(\d+)/.exec(stderr)![1]);
}

function soundingMs({ samples, sampleRate }: Sound): number {
  // Quieter samples count as silence. The sound is trimmed at both ends only, so pauses between
  // sentences stay in the duration. A recording with no sound at all gives 0.
  const isSound = (sample: number) => Math.abs(sample) > 300;
  return durationMs({
    sampleRate,
    samples: samples.subarray(samples.findIndex(isSound), samples.findLastIndex(isSound)),
  });
}

const desktop = await startDesktop();
try {
  const studio = await openStudio(desktop);

  for (const provider of ['qwen', 'volcengine'] as const) {
    const { recording, subtitles } = await studio.record({ provider, sentences: markedSentences(SENTENCES) });
    const heard = heardSentences(recording, SENTENCES);
    const largestGapMs = Math.max(...heard.map((sentence) => sentence.largestGapMs));
    // The slice shifts the index by one, so heard[index] is the sentence before. If that one ends
    // at 2000 ms and this one starts at 2150, the pause is 150 ms.
    const pauses = heard.slice(1).map(({ startMs }, index) => startMs - heard[index]!.endMs);
    // The two clocks have no common zero, so only the change of the distance can be measured.
    const leads = heard.map(({ startMs, sentence }) => startMs - subtitles[sentence]!.shownAtMs);
    report(`${provider}: largest gap inside a sentence (limit ${MAX_GAP_MS})`, largestGapMs, 'ms');
    report(`${provider}: longest pause between two sentences`, Math.max(...pauses), 'ms');
    // The unknown offset between the clocks is in every distance and cancels out: 5300, 5340 and
    // 5310 give a spread of 40 ms.
    report(`${provider}: spread of the distance from subtitle to voice`, Math.max(...leads) - Math.min(...leads), 'ms');
    // A gap of exactly 60 ms fails as well. The bench still goes on, so the other figures are
    // reported.
    if (largestGapMs >= MAX_GAP_MS) process.exitCode = 1;
  }

  // Both recordings use this same backlog and differ only in the catch-up setting, so a change in
  // length or pitch can be put down to it.
  const backlog = { provider: 'qwen', sentences: saleSentences(8), faults: [{ kind: 'bursts' }] } as const;
  const plain = await studio.record(backlog);
  const caughtUp = await studio.record({ ...backlog, localTimeStretch: defaultCatchUp });
  const fastest = Math.max(...caughtUp.rates);
  report('a backlog of 8 sentences, without catch-up', soundingMs(plain.recording) / 1000, 's');
  report(`with catch-up (rates ${caughtUp.rates.join(' ')})`, soundingMs(caughtUp.recording) / 1000, 's');
  report('pitch by sox, without catch-up', soxPitchHz(plain.recording), 'Hz');
  report('pitch by sox, with catch-up', soxPitchHz(caughtUp.recording), 'Hz');
  // The figure for comparison. The speed effect raises the pitch along with the tempo, so 200 Hz
  // at a rate of 1.25 would become 250. A catch-up that keeps the pitch stays near the first
  // figure instead of this one.
  report(
    `pitch by sox, had it been played ${fastest} times faster`,
    soxPitchHz(plain.recording, 'speed', `${fastest}`),
    'Hz',
  );
} finally {
  // Runs after a failed recording too, so the desktop doesn't outlive the bench.
  await desktop.close();
}

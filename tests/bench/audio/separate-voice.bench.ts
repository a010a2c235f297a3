// What the audience hears of the separate voice: holes, subtitle timing, and the pitch while a backlog is caught up.
import { recordSeparateVoice } from '../../audio/separate-voice/separate-take.ts';
import { heardSentences } from '../../audio/voices/pilot-tones.ts';
import { markedSentences, saleSentences } from '../../audio/voices/sentences.ts';
import { soundingMs, soxPitchHz } from '../../audio/voices/sound-measures.ts';
import { openStudio } from '../../audio/voices/studio.ts';
import { startDesktop } from '../../harness/desktop.ts';
import { report } from '../figures.ts';

const SENTENCES = 5;
const MAX_GAP_MS = 60;

const desktop = await startDesktop();
try {
  const studio = await openStudio(desktop);

  for (const provider of ['qwen', 'volcengine'] as const) {
    const sentences = markedSentences(SENTENCES);
    const { recording, subtitles, underflowsMs } = await recordSeparateVoice(studio, { provider, sentences });
    const firstCueOf = (sentence: number) =>
      subtitles.find(({ text }) => sentences[sentence]!.translation.startsWith(text))!;
    const heard = heardSentences(recording, SENTENCES);
    const largestGapMs = Math.max(...heard.map((sentence) => sentence.largestGapMs));
    const pauses = heard.slice(1).map(({ startMs }, index) => startMs - heard[index]!.endMs);
    // The two clocks have no common zero, so only the change of the distance can be measured.
    const leads = heard.map(({ startMs, sentence }) => startMs - firstCueOf(sentence).shownAtMs);
    report(`${provider}: largest gap inside a sentence (limit ${MAX_GAP_MS})`, largestGapMs, 'ms');
    // A gap without an underflow was made behind the player: by a sound device that the machine starved.
    report(`${provider}: longest time that the player had no audio to play`, Math.max(0, ...underflowsMs), 'ms');
    report(`${provider}: longest pause between two sentences`, Math.max(...pauses), 'ms');
    report(`${provider}: spread of the distance from subtitle to voice`, Math.max(...leads) - Math.min(...leads), 'ms');
    if (largestGapMs >= MAX_GAP_MS) process.exitCode = 1;
  }

  const backlog = { provider: 'qwen', sentences: saleSentences(8), faults: [{ kind: 'bursts' }] } as const;
  const plain = await recordSeparateVoice(studio, backlog);
  const caughtUp = await recordSeparateVoice(studio, { ...backlog, localTimeStretchEnabled: true });
  const fastest = Math.max(...caughtUp.rates);
  report('a backlog of 8 sentences, without catch-up', soundingMs(plain.recording) / 1000, 's');
  report(`with catch-up (rates ${caughtUp.rates.join(' ')})`, soundingMs(caughtUp.recording) / 1000, 's');
  report('pitch by sox, without catch-up', soxPitchHz(plain.recording), 'Hz');
  report('pitch by sox, with catch-up', soxPitchHz(caughtUp.recording), 'Hz');
  report(
    `pitch by sox, had it been played ${fastest} times faster`,
    soxPitchHz(plain.recording, 'speed', `${fastest}`),
    'Hz',
  );
} finally {
  await desktop.close();
}

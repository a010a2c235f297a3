// What the audience hears of the provider's voice when it comes in bursts: holes, timing, speed and pitch.
import { concatPcm16 } from '../../../desktop/ui/audio/pcm16.ts';
import { atRate } from '../../../stand-ins/speech/answering/sound.ts';
import { durationMs } from '../../../stand-ins/wav.ts';
import { recordBursts } from '../../audio/provider-voice/bursts.ts';
import { heardSentences } from '../../audio/voices/pilot-tones.ts';
import { markedSentences, saleSentences } from '../../audio/voices/sentences.ts';
import { longestSilenceMs, soundingMs, soxPitchHz } from '../../audio/voices/sound-measures.ts';
import { openStudio } from '../../audio/voices/studio.ts';
import { startDesktop } from '../../harness/desktop.ts';
import { report } from '../figures.ts';

/**
 * Two takes are recorded in one studio. The first plays marked sentences, so that each stretch of
 * the recording can be matched to its sentence and measured for holes and timing. The second plays
 * a longer sale that can pile up, and compares its length and pitch with the sentences as spoken.
 * Only the gap limit can fail the run; the other figures are for reading.
 */
const MAX_GAP_MS = 60;

const desktop = await startDesktop();
try {
  const studio = await openStudio(desktop);

  const marked = markedSentences(5);
  const { recording, plannedStartsMs } = await recordBursts(studio, marked);
  const heard = heardSentences(recording, marked.length);
  const largestGapMs = Math.max(...heard.map((span) => longestSilenceMs(recording, span)));
  // `slice(1)` shifts the index by one, so `heard[index]` is the sentence before the one that
  // starts here.
  const pauses = heard.slice(1).map(({ startMs }, index) => startMs - heard[index]!.endMs);
  // A sentence of 2000 ms that takes 1600 ms on the cable was played at 1.25 times its speed.
  const speeds = heard.map(({ sentence, startMs, endMs }) => durationMs(marked[sentence]!.sound) / (endMs - startMs));
  // The two clocks have no common zero, so only the change of the distance can be measured.
  const leads = heard.map(({ startMs, sentence }) => startMs - plannedStartsMs[sentence]!);
  report(`5 sentences: largest gap inside a sentence (limit ${MAX_GAP_MS})`, largestGapMs, 'ms');
  report('  longest pause between two sentences', Math.max(...pauses), 'ms');
  // The unknown offset between the clocks is part of every distance and cancels out: distances of
  // 500, 530 and 510 ms give a spread of 30.
  report('  spread of the distance from the planned start to the voice', Math.max(...leads) - Math.min(...leads), 'ms');
  report('  the fastest sentence on the cable', Math.max(...speeds), '× as spoken');
  // A gap of exactly 60 ms already fails. Setting the exit code, instead of exiting, lets the
  // second take run and the desktop close.
  if (largestGapMs >= MAX_GAP_MS) process.exitCode = 1;

  const sentences = saleSentences(12);
  const backlog = await recordBursts(studio, sentences);
  const { sampleRate } = backlog.recording;
  // The sentences are brought to the recording's rate before they are joined, so that both sounds
  // are measured alike.
  const spoken = { sampleRate, samples: concatPcm16(sentences.map(({ sound }) => atRate(sound, sampleRate).samples)) };
  // This is an average over the whole take: 60 s as spoken against 48 s on the cable gives 1.25.
  // The highest rate, reported below, can be greater.
  const speed = soundingMs(spoken) / soundingMs(backlog.recording);
  report('12 sentences, as spoken', soundingMs(spoken) / 1000, 's');
  report('  on the cable, with long pauses shortened', soundingMs(backlog.recording) / 1000, 's');
  report('  the audience was behind by at most', backlog.longestQueueMs / 1000, 's');
  report(
    '  highest speed',
    Math.max(...backlog.stretches.map(({ requestedRate }) => Number(requestedRate))),
    '× as spoken',
  );
  report('pitch by sox, as spoken', soxPitchHz(spoken), 'Hz');
  report('pitch by sox, on the cable', soxPitchHz(backlog.recording), 'Hz');
  // For comparison, sox's `speed` raises the pitch along with the tempo: a voice of 200 Hz played
  // 1.25 times faster comes out at 250 Hz. Had the pitch not been preserved, the cable's figure
  // would lie near this one.
  report(
    `pitch by sox, had it been played ${speed.toFixed(2)} times faster`,
    soxPitchHz(spoken, 'speed', `${speed}`),
    'Hz',
  );
} finally {
  await desktop.close();
}

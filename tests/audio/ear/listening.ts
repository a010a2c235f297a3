// Speaks the Mandarin sentences into the virtual microphone of a real window with a live session.
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { planWith, ROADS } from '../../../desktop/ui/session/testing/session-rig.ts';
import { writeWav } from '../../../stand-ins/wav.ts';
import { mandarinSentences } from '../../fixtures/speech/mandarin.ts';
import type { TestDesktop } from '../../harness/desktop.ts';
import { DEVICE_LABELS } from '../../harness/virtual-audio.ts';
import { startStage } from '../stage.ts';
import { burstsIn, CHUNK_MS } from './ear.ts';
import type * as ListeningPage from './listening-page.ts';
import { speechInRoom } from './rooms.ts';

declare const testPage: typeof ListeningPage;

/** If each sentence's voice is translated again, the next one ends sooner than this. */
const LONGEST_TURN_MS = 12_000;
const ENDLESS = 8;

export async function listenInWindow(desktop: TestDesktop) {
  const room = speechInRoom();
  const recording = join(desktop.folder, 'room.wav');
  writeWav(recording, room);
  await using stage = await startStage();
  const audio = await desktop.startAudio();
  const { page } = await desktop.openTestPage({ script: join(import.meta.dirname, 'listening-page.ts') });
  const plan = planWith(ROADS['Qwen with subtitles']);
  await page.evaluate((order) => testPage.listen(order), {
    plan,
    gateway: stage.gateway,
    outputLabel: DEVICE_LABELS.cable,
  });
  await audio.speak(recording);
  const { events, firstSoundAtMs, shareOfCore } = await page.evaluate(() => testPage.heard());
  // A chunk is judged when it is complete.
  return { spans: room.spans, bursts: burstsIn(events, firstSoundAtMs + CHUNK_MS), shareOfCore };
}

/** Speaks one sentence while the cable is also played aloud, and waits until its voice is no longer translated again. */
export async function speakBesideLoudspeakers(desktop: TestDesktop) {
  await using stage = await startStage();
  const audio = await desktop.startAudio();
  audio.addRoomNoise();
  audio.playCableAloud();
  const { page } = await desktop.openTestPage({ script: join(import.meta.dirname, 'listening-page.ts') });
  const order = {
    plan: planWith(ROADS['Qwen with its own voice']),
    gateway: stage.gateway,
    outputLabel: DEVICE_LABELS.cable,
  };
  await page.evaluate((given) => testPage.listen(given), order);
  await audio.speak(mandarinSentences[0]!.path);
  const voiceEnds = () => page.evaluate(() => testPage.timesOf('provider.integrated_audio_sentence_done'));
  let ends: number[] = [];
  let before: number;
  do {
    before = ends.length;
    await setTimeout(LONGEST_TURN_MS);
    ends = await voiceEnds();
  } while (ends.length > before && ends.length < ENDLESS);
  const [cancelledAtMs = Infinity] = await page.evaluate(() =>
    testPage.timesOf('audio.input_background_retry_requested'),
  );
  return { isEndless: ends.length >= ENDLESS, cancelledInTime: cancelledAtMs < (ends[1] ?? Infinity) };
}

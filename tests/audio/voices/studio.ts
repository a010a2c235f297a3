// Either voice end to end: a session in a window, the gateway, the stand-ins, and a recorder on the virtual cable.
import { join } from 'node:path';
import { until } from '../../../desktop/src/base/testing/until.ts';
import { encodeBase64Pcm16 } from '../../../desktop/ui/audio/testing/signals.ts';
import type { LiveSessionEventType } from '../../../desktop/ui/session/events/session-events.ts';
import type { SessionPlan } from '../../../desktop/ui/session/session-context.ts';
import type { Fault } from '../../../stand-ins/speech/faults.ts';
import type { Sentence } from '../../../stand-ins/speech/script.ts';
import { durationMs } from '../../../stand-ins/wav.ts';
import { mandarinSentences, mandarinSpeech } from '../../fixtures/speech/mandarin.ts';
import type { TestDesktop } from '../../harness/desktop.ts';
import { DEVICE_LABELS } from '../../harness/virtual-audio.ts';
import { startStage } from '../stage.ts';
import type * as SpeakingPage from './speaking-page.ts';

declare const testPage: typeof SpeakingPage;

/** Longer than the delay between the audio graph and the recorder. */
const TAIL_MS = 700;
const TAKE_LIMIT_MS = 90_000;

export interface Take {
  readonly plan: SessionPlan;
  readonly sentences: readonly Sentence[];
  readonly faults?: readonly Fault[];
}

export type Studio = Awaited<ReturnType<typeof openStudio>>;

export async function openStudio(desktop: TestDesktop) {
  const audio = await desktop.startAudio();
  const { page } = await desktop.openTestPage({ script: join(import.meta.dirname, 'speaking-page.ts') });

  async function record({ plan, sentences, faults }: Take) {
    await using stage = await startStage(sentences, faults);
    // The stand-in answers any utterance with its next sentence; a long one spares the wait for its voice.
    const speech = encodeBase64Pcm16(mandarinSpeech(sentences.map(() => mandarinSentences.at(-1)!)).samples);
    const order = { plan, gateway: stage.gateway, outputLabel: DEVICE_LABELS.cable };
    const translations = sentences.map(({ translation }) => translation);

    const recorder = await audio.recordCable(48_000);
    await page.evaluate((given) => testPage.speak(given.order, given.speech), { order, speech });
    await until(() => page.evaluate((texts) => testPage.hasSpoken(texts), translations), TAKE_LIMIT_MS);
    const endMs = durationMs(recorder.sound()) + TAIL_MS;
    await until(() => durationMs(recorder.sound()) >= endMs);
    const { subtitles, events } = await page.evaluate(() => testPage.stop());
    await page.reload();
    return {
      subtitles,
      recording: await recorder.stop(),
      recorded: (type: LiveSessionEventType) =>
        events.filter((event) => event.type === type).map(({ detail }) => detail),
    };
  }

  /**
   * Until the end of the next take, a new audio graph gets this rate unless it asks for another, as on Windows with such a
   * default output. Here all devices have one rate.
   */
  const setDefaultRate = (rate: number) =>
    page.evaluate((sampleRate) => {
      globalThis.AudioContext = class extends AudioContext {
        constructor(options?: AudioContextOptions) {
          super({ sampleRate, ...options });
        }
      };
    }, rate);

  return { record, setDefaultRate };
}

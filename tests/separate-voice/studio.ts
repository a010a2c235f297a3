// The separate voice for real: a window's player, the gateway, a provider's stand-in, and a recorder on the cable.
import { join } from 'node:path';
import { durationMs } from '../../desktop/scripts/wav.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { certificate, customEndpoints, gatewayFor, pageUrl } from '../../desktop/src/providers/gateway/testing/rig.ts';
import type { ProviderId } from '../../desktop/src/shared/provider-types.ts';
import type { LocalTimeStretch } from '../../desktop/ui/audio/split-tts-player.ts';
import type { Fault } from '../../stand-ins/speech/faults.ts';
import { saleScript, type Sentence } from '../../stand-ins/speech/script.ts';
import { partOf } from '../../stand-ins/speech/sound.ts';
import { startSpeechStandIns } from '../../stand-ins/speech/stand-ins.ts';
import type { TestDesktop } from '../harness/desktop.ts';
import { DEVICE_LABELS } from '../harness/virtual-audio.ts';
import { withPilot } from './pilot-tones.ts';
import type * as SpeakingPage from './speaking-page.ts';

/**
 * Exists only in the browser page. Callbacks given to page.evaluate run there, so this line gives
 * them types and creates nothing in this process.
 */
declare const testPage: typeof SpeakingPage;

/** More than lies between the graph and the recorder. */
const TAIL_MS = 700;

export const saleSentences = (count: number) => saleScript().sentences.slice(0, count);

/** `share` is how much of each sentence's speech is kept. */
export function markedSentences(count: number, share = 1): Sentence[] {
  // The sound is cut before it is marked, so the pilot is laid over what is kept. Its index is the
  // sentence's place in the list and does not depend on count.
  return saleSentences(count).map((sentence, index) => ({
    ...sentence,
    sound: withPilot(partOf(sentence.sound, 0, share), index),
  }));
}

interface Take {
  readonly provider: ProviderId;
  readonly sentences: readonly Sentence[];
  readonly faults?: readonly Fault[];
  readonly localTimeStretch?: LocalTimeStretch;
}

async function startVoiceService({ provider, sentences, faults }: Take, started: AsyncDisposableStack) {
  const standIns = await startSpeechStandIns({ certificate, script: { ...saleScript(), sentences }, faults });
  started.defer(async () => {
    await standIns.close();
  });
  const gateway = gatewayFor({
    qwen: customEndpoints(standIns.qwen.url),
    volcengine: customEndpoints(standIns.volcengineAst.url, standIns.seedTts.url),
  });
  // Registered before the start, so that a gateway which fails to start is closed as well.
  started.defer(gateway.close);
  return pageUrl(await gateway.start(), `/api/tts/${provider}`);
}

export async function openStudio(desktop: TestDesktop) {
  const audio = await desktop.startAudio();
  const { page } = await desktop.openTestPage({ script: join(import.meta.dirname, 'speaking-page.ts') });

  const speak = (order: Omit<SpeakingPage.SpeechOrder, 'outputLabel'>) =>
    page.evaluate((whole) => testPage.speak(whole), { ...order, outputLabel: DEVICE_LABELS.cable });

  /** Hands all sentences to the player at once, and records until it has spoken them. */
  async function record(take: Take) {
    // Disposed on every way out of the function, so a take that throws does not leave its servers
    // running for the next one.
    await using started = new AsyncDisposableStack();
    const url = await startVoiceService(take, started);
    // The recorder runs before the first sentence is handed over, or the beginning of the speech
    // could be missing.
    const recorder = await audio.recordCable(48_000);
    const sentences = take.sentences.map(({ translation }) => translation);
    const spoken = await speak({ url, sentences, localTimeStretch: take.localTimeStretch });
    // The tail is counted in recorded sound and not in elapsed time: if 12,000 ms are recorded
    // when the player is done, the wait lasts until the recording holds 12,700 ms.
    const endMs = durationMs(recorder.sound()) + TAIL_MS;
    await until(() => durationMs(recorder.sound()) >= endMs);
    const recording = await recorder.stop();
    // Drops what the page script still holds, so that the next take on the same page does not
    // inherit it.
    await page.reload();
    return { ...spoken, recording };
  }

  return { page, speak, record };
}

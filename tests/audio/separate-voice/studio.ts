// The separate voice end to end: a window's player, the gateway, a stand-in, and a recorder on the virtual cable.
import { join } from 'node:path';
import type { ProviderId } from '../../../desktop/src/shared/providers/provider-types.ts';
import type { LocalTimeStretch } from '../../../desktop/ui/audio/split-tts/catch-up.ts';
import type { TestDesktop } from '../../harness/desktop.ts';
import { DEVICE_LABELS } from '../../harness/virtual-audio.ts';
import { recordTake, type Take } from '../voices/take.ts';
import type * as SpeakingPage from './speaking-page.ts';

declare const testPage: typeof SpeakingPage;

interface SeparateVoiceTake extends Omit<Take, 'path'> {
  readonly provider: ProviderId;
  readonly localTimeStretch?: LocalTimeStretch;
}

export async function openVoiceRecorder(desktop: TestDesktop) {
  const audio = await desktop.startAudio();
  const { page } = await desktop.openTestPage({ script: join(import.meta.dirname, 'speaking-page.ts') });

  const speak = (order: Omit<SpeakingPage.SpeechOrder, 'outputLabel'>) =>
    page.evaluate((whole) => testPage.speak(whole), { ...order, outputLabel: DEVICE_LABELS.cable });

  /** Hands all sentences to the player at once, and records until it has spoken them. */
  async function record({ provider, localTimeStretch, ...take }: SeparateVoiceTake) {
    const sentences = take.sentences.map(({ translation }) => translation);
    const play = (url: string) => speak({ url, sentences, localTimeStretch });
    const recorded = await recordTake(audio, { ...take, path: `/api/tts/${provider}` }, play);
    await page.reload();
    return recorded;
  }

  return { speak, record };
}

// End to end: a window plays the voice of the Qwen stand-in, which sends bursts at three times real time.
import { join } from 'node:path';
import { PcmChunker } from '../../../desktop/ui/audio/microphone/pcm-chunker.ts';
import { encodeBase64Pcm16 } from '../../../desktop/ui/audio/pcm16.ts';
import type { Sentence } from '../../../stand-ins/speech/script.ts';
import { mandarinSentences, mandarinSpeech } from '../../fixtures/speech/mandarin.ts';
import type { TestDesktop } from '../../harness/desktop.ts';
import { DEVICE_LABELS } from '../../harness/virtual-audio.ts';
import { recordTake } from '../voices/take.ts';
import type * as PlayingPage from './playing-page.ts';

declare const testPage: typeof PlayingPage;

/** Returns a function that plays the sentences and records them. */
export async function prepareBursts(desktop: TestDesktop) {
  const audio = await desktop.startAudio();
  const { page } = await desktop.openTestPage({ script: join(import.meta.dirname, 'playing-page.ts') });

  return (sentences: readonly Sentence[]) => {
    // The stand-in answers any utterance with its next sentence; a long one spares the wait for its voice.
    const { samples } = mandarinSpeech(sentences.map(() => mandarinSentences.at(-1)!));
    const order = { speech: new PcmChunker().push(samples).map(encodeBase64Pcm16), outputLabel: DEVICE_LABELS.cable };
    return recordTake(audio, { path: '/api/realtime/qwen', sentences, faults: [{ kind: 'bursts' }] }, (url) =>
      page.evaluate((whole) => testPage.play(whole), { ...order, url }),
    );
  };
}

// A page that speaks sentences with the separate voice into a chosen output, and shows their subtitles.
import type { LocalTimeStretch } from '../../../desktop/ui/audio/split-tts/catch-up.ts';
import type { SubtitleFallbackCue } from '../../../desktop/ui/audio/split-tts/player-options.ts';
import { SplitTtsPlayer } from '../../../desktop/ui/audio/split-tts/split-tts-player.ts';
import { outputNamed } from '../voices/output-device.ts';

export interface SpeechOrder {
  readonly url: string;
  readonly outputLabel: string;
  readonly sentences: readonly string[];
  readonly localTimeStretch?: LocalTimeStretch;
}

/** One subtitle, and the audio that was scheduled and that ended while it was shown. */
interface ShownSubtitle {
  readonly text: string;
  readonly shownAtMs: number;
  samples: number;
  unendedChunks: number;
}

export async function speak({ url, outputLabel, sentences, localTimeStretch }: SpeechOrder) {
  const subtitles: ShownSubtitle[] = [];
  const rates: number[] = [];
  const underflowsMs: number[] = [];
  const errors: string[] = [];
  const handedBack: SubtitleFallbackCue[] = [];
  const player: SplitTtsPlayer = new SplitTtsPlayer(
    {
      onSubtitle(text) {
        document.body.textContent = text;
        if (text) subtitles.push({ text, shownAtMs: performance.now(), samples: 0, unendedChunks: 0 });
      },
      onAudioChunk(samples) {
        subtitles.at(-1)!.samples += samples.length;
        subtitles.at(-1)!.unendedChunks++;
      },
      onNodeEnded: () => subtitles.at(-1)!.unendedChunks--,
      onPlaybackBoundaryDecision: ({ requestedRate }) => rates.push(requestedRate),
      onPlaybackUnderflow: ({ underflowMs }) => underflowsMs.push(underflowMs),
      onStatus: (status) => status === 'failed' && handedBack.push(...player.drainUnplayedForSubtitleFallback()),
      onError: (message) => errors.push(message),
    },
    {
      voice: 'Cherry',
      languageType: 'English',
      speechRate: 1,
      outputDeviceId: await outputNamed(outputLabel),
      localTimeStretch,
    },
  );
  await player.connect(url);
  await Promise.all(sentences.map((text) => player.enqueueBatchWhenCapacityAvailable([{ text }])));
  await player.waitForPlaybackIdle(60_000);
  // The player is not stopped: the device must still play its buffered audio, and a stop would close the socket.
  return { subtitles, rates, underflowsMs, errors, handedBack };
}

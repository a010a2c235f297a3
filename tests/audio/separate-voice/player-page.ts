// A page with only the player of the separate voice, on a real socket.
import type { SubtitleFallbackCue } from '../../../desktop/ui/audio/split-tts/player-options.ts';
import { SplitTtsPlayer } from '../../../desktop/ui/audio/split-tts/split-tts-player.ts';

export async function speak(url: string, sentences: readonly string[]) {
  const errors: string[] = [];
  const handedBack: SubtitleFallbackCue[] = [];
  const player: SplitTtsPlayer = new SplitTtsPlayer(
    {
      onSubtitle() {},
      onStatus: (status) => status === 'failed' && handedBack.push(...player.drainUnplayedForSubtitleFallback()),
      onError: (message) => errors.push(message),
    },
    { voice: 'Cherry', languageType: 'English', speechRate: 1 },
  );
  await player.connect(url);
  await Promise.all(sentences.map((text) => player.enqueueBatchWhenCapacityAvailable([{ text }])));
  await player.waitForPlaybackIdle(60_000);
  // The player is not stopped: a stop would close the socket.
  return { errors, handedBack };
}

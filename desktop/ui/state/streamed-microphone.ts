// The microphone as a source in the streaming software. A session that plays a voice needs it muted there, any other open.
import type { OutputMode, Settings } from '../../src/shared/host/settings.ts';
import { readLocalText, writeLocalText } from '../dom/local-storage.ts';

export interface PlayedVoices {
  readonly outputMode: OutputMode;
  /** The voice is played, but at a volume of 0. Only the workbench can turn it down. */
  readonly voiceMuted: boolean;
  /** The seller's own voice is played on the output, too. Only the workbench can switch that on. */
  readonly ownVoiceMixed: boolean;
}

/** `outputMode` may be chosen, but not saved yet. */
export function playedVoices(settings: Settings, outputMode = settings.outputMode): PlayedVoices {
  return {
    outputMode,
    voiceMuted: outputMode === 'voice' && settings.translatedVolume === 0,
    ownVoiceMixed: settings.liveMixEnabled && settings.sourceVolume > 0,
  };
}

export function playsVoice({ outputMode, voiceMuted }: Pick<PlayedVoices, 'outputMode' | 'voiceMuted'>): boolean {
  return outputMode === 'voice' && !voiceMuted;
}

/** Whether nothing is played. Muted in the streaming software, the microphone would then leave the viewers in silence. */
export function playsNothing(voices: PlayedVoices): boolean {
  return !playsVoice(voices) && !voices.ownVoiceMixed;
}

const LEFT_OPEN_KEY = 'tingfan.stream-microphone-open.v1';

/** After a session that played nothing, also when this program was restarted or somebody else has signed in since. */
export const isMicrophoneLeftOpen = () => readLocalText(LEFT_OPEN_KEY).text === 'true';

export function noteStreamedMicrophone(settings: Settings): void {
  writeLocalText(LEFT_OPEN_KEY, String(playsNothing(playedVoices(settings))));
}

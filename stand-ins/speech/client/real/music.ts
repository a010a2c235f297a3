// Asks Qwen's translation to hear a speaker over music, once with each of its turn detections.
import type { TurnDetection } from '../../../../desktop/src/shared/providers/realtime-events.ts';
import { speechServices, type SpeechServiceId } from '../services.ts';
import { holdInTurn, type Conversation, type Side, type Timing } from './conversation.ts';
import { speechOverMusic } from './speech.ts';

export type Detector = TurnDetection['type'];
/**
 * A record and not a list, so that a detector added to the union fails to compile until it has a
 * conversation here too.
 */
export type OverMusic = Readonly<Record<Detector, Conversation>>;

/**
 * Takes two turns from `timing`, one for each detector, and a third or fourth if a connection is
 * refused over quota. Other services get undefined at once and take none.
 */
export async function speakOverMusic(id: SpeechServiceId, side: Side, timing: Timing): Promise<OverMusic | undefined> {
  if (id !== 'qwenTranslation') return undefined;
  const speak = (turnDetection: Detector) =>
    holdInTurn(speechServices.qwenTranslation, side, { speech: speechOverMusic, texts: [], turnDetection }, timing);
  // Both wait side by side, so the music is heard twice in little more than the time of one.
  const [server_vad, speaker_detection] = await Promise.all([speak('server_vad'), speak('speaker_detection')]);
  return { server_vad, speaker_detection };
}

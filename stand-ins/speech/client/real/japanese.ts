// Asks Seed TTS for a Japanese sentence with an English brand name in it, once for each way to name the language.
import { VOLCENGINE_TTS_VOICES } from '../../../../desktop/src/shared/providers/provider-languages.ts';
import { speechServices, type SpeechServiceId } from '../services.ts';
import { holdInTurn, type Conversation, type Side, type Timing } from './conversation.ts';
import { shortSpeech } from './speech.ts';

const SENTENCE = 'この Green Pine の水筒は、とても軽くて丈夫です。';
/** The second one also reads English, as such a name may need it. */
const LANGUAGES = ['ja', 'crosslingual'];

export interface JapaneseReading {
  readonly explicitLanguage: string;
  readonly talk: Conversation;
}

export async function readJapanese(
  id: SpeechServiceId,
  side: Side,
  timing: Timing,
): Promise<readonly JapaneseReading[]> {
  if (id !== 'seedTts') return [];
  const said = { speech: shortSpeech, texts: [SENTENCE], voice: VOLCENGINE_TTS_VOICES.get('ja') };
  return Promise.all(
    LANGUAGES.map(async (explicitLanguage) => ({
      explicitLanguage,
      talk: await holdInTurn(speechServices.seedTts, side, { ...said, explicitLanguage }, timing),
    })),
  );
}

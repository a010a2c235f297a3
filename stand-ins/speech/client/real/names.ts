// Finds out which models and voices a service has: each is asked to say one short sentence.
import { QWEN38_VOICE_IDS } from '../../../../desktop/src/providers/catalog/qwen38-voices.ts';
import { REPLACED_MODELS } from '../../../../desktop/src/providers/qwen/qwen38-migration.ts';
import { accountRefusalIn } from '../../../../desktop/src/shared/providers/account-refusal.ts';
import { DEFAULT_PROVIDER_CONFIGS } from '../../../../desktop/src/shared/providers/provider-configs.ts';
import { VOLCENGINE_TTS_VOICES } from '../../../../desktop/src/shared/providers/provider-languages.ts';
import { QWEN38_MODEL } from '../../../../desktop/src/shared/providers/realtime-events.ts';
import { NO_SUCH_NAME } from '../../server.ts';
import { speechServices, type SpeechServiceId } from '../services.ts';
import { hold, isRefusal, wordsOf, type Conversation, type Side, type Timing } from './conversation.ts';
import { shortSpeech } from './speech.ts';

const { qwen, volcengine } = DEFAULT_PROVIDER_CONFIGS;

export type NameKind = 'model' | 'voice';

/** The application's own. */
const KNOWN_NAMES: Partial<Record<SpeechServiceId, Partial<Record<NameKind, readonly string[]>>>> = {
  qwenTranslation: { model: [QWEN38_MODEL, ...REPLACED_MODELS], voice: QWEN38_VOICE_IDS },
  qwenTts: { model: [qwen.ttsModel], voice: [qwen.voice] },
  seedTts: { voice: [...new Set([volcengine.ttsVoice, ...VOLCENGINE_TTS_VOICES.values()])] },
};

/** More connections at a time could exceed what an account may have. */
const AT_A_TIME = 4;

export interface TriedName {
  readonly kind: NameKind;
  readonly name: string;
  /** "unclear": the service neither spoke nor refused, or it refuses for another reason. */
  readonly outcome: 'speaks' | 'refused' | 'unclear';
  /** In the service's own words, if it gave any. */
  readonly reason: string;
}

function judge(kind: NameKind, { heard, code, failure }: Conversation): Pick<TriedName, 'outcome' | 'reason'> {
  const error = heard.find(isRefusal);
  const words = error ? wordsOf(error) : failure;
  const reason = words || 'it says nothing';
  if (heard.some(({ audio }) => audio?.length)) return { outcome: 'speaks', reason };
  const refused = error || /response: 4\d\d/.test(failure) || code === 1007 || code === 1008 || code >= 4000;
  // The address holds the model, but a voice is named only once the service has greeted us.
  const knowsName = kind === 'model' || heard.some((message) => !isRefusal(message));
  const isAboutName = words && knowsName && accountRefusalIn(words) !== 'quota';
  return { outcome: refused && isAboutName ? 'refused' : 'unclear', reason };
}

export async function tryNames(id: SpeechServiceId, side: Side, timing: Timing): Promise<readonly TriedName[]> {
  const waiting = Object.entries(KNOWN_NAMES[id] ?? {}).flatMap(([kind, names]) =>
    [NO_SUCH_NAME, ...names].map((name) => ({ kind: kind as NameKind, name })),
  );
  const tried: TriedName[] = [];
  async function work(): Promise<void> {
    for (let next = waiting.shift(); next; next = waiting.shift()) {
      const said = { speech: shortSpeech, texts: ['Hello.'], [next.kind]: next.name };
      tried.push({ ...next, ...judge(next.kind, await hold(speechServices[id], side, said, timing)) });
    }
  }
  await Promise.all(Array.from({ length: AT_A_TIME }, work));
  return tried;
}

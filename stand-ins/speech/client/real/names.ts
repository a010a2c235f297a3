// Finds out which models and voices a service has: each is asked to say one short sentence, on a connection of its own.
// Qwen's translation has too many voices for that.
import { REPLACED_MODELS } from '../../../../desktop/src/providers/qwen/qwen38-migration.ts';
import { accountRefusalIn } from '../../../../desktop/src/shared/providers/account-refusal.ts';
import { DEFAULT_PROVIDER_CONFIGS } from '../../../../desktop/src/shared/providers/provider-configs.ts';
import { VOLCENGINE_TTS_VOICES } from '../../../../desktop/src/shared/providers/provider-languages.ts';
import { QWEN38_MODEL } from '../../../../desktop/src/shared/providers/realtime-events.ts';
import { NO_SUCH_NAME } from '../../server.ts';
import type { Ending } from '../client.ts';
import { speechServices, type SpeechServiceId } from '../services.ts';
import { holdInTurn, isRefusal, reasonOf, type Conversation, type Side, type Timing } from './conversation.ts';
import { shortSpeech } from './speech.ts';

const { qwen, volcengine } = DEFAULT_PROVIDER_CONFIGS;

export type NameKind = 'model' | 'voice';

/** The application's own. */
const KNOWN_NAMES: Partial<Record<SpeechServiceId, Partial<Record<NameKind, readonly string[]>>>> = {
  qwenTranslation: { model: [QWEN38_MODEL, ...REPLACED_MODELS] },
  qwenTts: { model: [qwen.ttsModel], voice: [qwen.voice] },
  seedTts: { voice: [...new Set([volcengine.ttsVoice, ...VOLCENGINE_TTS_VOICES.values()])] },
};

interface Judgement {
  /** "unclear": the service neither took the name nor refused it, or it refuses for another reason. */
  readonly outcome: 'taken' | 'refused' | 'unclear';
  /** In the service's own words, if it gave any. */
  readonly reason: string;
}

export interface TriedName extends Judgement {
  readonly kind: NameKind;
  readonly name: string;
}

function judgeTalk(kind: NameKind, { heard, code, failure }: Pick<Conversation, 'heard' | keyof Ending>): Judgement {
  const words = reasonOf({ heard, failure });
  const reason = words || 'it says nothing';
  if (heard.some(({ audio }) => audio?.length)) return { outcome: 'taken', reason };
  const refused =
    heard.some(isRefusal) || /response: 4\d\d/.test(failure) || code === 1007 || code === 1008 || code >= 4000;
  // The address holds the model, but a voice is named only once the service has greeted us.
  const knowsName = kind === 'model' || heard.some((message) => !isRefusal(message));
  const isAboutName = refused && words && knowsName && accountRefusalIn(reason) !== 'quota';
  return { outcome: isAboutName ? 'refused' : 'unclear', reason };
}

export async function tryNames(id: SpeechServiceId, side: Side, timing: Timing): Promise<readonly TriedName[]> {
  async function trySpeaking(kind: NameKind, name: string): Promise<TriedName> {
    const said = { speech: shortSpeech, texts: ['Hello.'], [kind]: name };
    return { kind, name, ...judgeTalk(kind, await holdInTurn(speechServices[id], side, said, timing)) };
  }

  const names = Object.entries(KNOWN_NAMES[id] ?? {}) as [NameKind, readonly string[]][];
  return Promise.all(names.flatMap(([kind, known]) => [NO_SUCH_NAME, ...known].map((name) => trySpeaking(kind, name))));
}

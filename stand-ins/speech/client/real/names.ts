// Finds out which models and voices a service has. Each is asked to say one short sentence; only Qwen's many voices are
// asked for one after the other on a connection that says nothing.
import { QWEN38_VOICE_IDS } from '../../../../desktop/src/providers/catalog/qwen38-voices.ts';
import { REPLACED_MODELS } from '../../../../desktop/src/providers/qwen/qwen38-migration.ts';
import { accountRefusalIn } from '../../../../desktop/src/shared/providers/account-refusal.ts';
import { DEFAULT_PROVIDER_CONFIGS } from '../../../../desktop/src/shared/providers/provider-configs.ts';
import { VOLCENGINE_TTS_VOICES } from '../../../../desktop/src/shared/providers/provider-languages.ts';
import { QWEN38_MODEL } from '../../../../desktop/src/shared/providers/realtime-events.ts';
import { asRecord, textOf, type PlainRecord } from '../../../../desktop/src/shared/values.ts';
import { NO_SUCH_NAME } from '../../server.ts';
import type { Ending, Message } from '../client.ts';
import { qwenVoicesDialogue } from '../dialogues.ts';
import { speechServices, type SpeechServiceId } from '../services.ts';
import {
  call,
  holdInTurn,
  isReady,
  isRefusal,
  reasonOf,
  wordsOf,
  type Conversation,
  type Side,
  type Timing,
} from './conversation.ts';
import { shortSpeech } from './speech.ts';

const { qwen, volcengine } = DEFAULT_PROVIDER_CONFIGS;

export type NameKind = 'model' | 'voice';

/** The application's own. */
const KNOWN_NAMES: Partial<Record<SpeechServiceId, Partial<Record<NameKind, readonly string[]>>>> = {
  qwenTranslation: { model: [QWEN38_MODEL, ...REPLACED_MODELS] },
  qwenTts: { model: [qwen.ttsModel], voice: [qwen.voice] },
  seedTts: { voice: [...new Set([volcengine.ttsVoice, ...VOLCENGINE_TTS_VOICES.values()])] },
};
/** The one that does not exist comes last: by then it is clear whether a connection takes another voice. */
const QWEN_VOICES = [...QWEN38_VOICE_IDS, NO_SUCH_NAME];

interface Judgement {
  /**
   * "unclear": the service neither took the name nor refused it, or it refuses for another reason. "unasked": it had been
   * asked too much by then, and may answer later.
   */
  readonly outcome: 'taken' | 'refused' | 'unclear' | 'unasked';
  /** In the service's own words, if it gave any. */
  readonly reason: string;
  /** The voices that "session.updated" names, by their places in the session. */
  readonly confirmed?: PlainRecord;
}

export interface TriedName extends Judgement {
  readonly kind: NameKind;
  readonly name: string;
}

const NOT_ASKED: Judgement = { outcome: 'unasked', reason: 'the time was up' };

function judgeRefusal(reason: string, isAboutName: boolean): Judgement {
  if (accountRefusalIn(reason) === 'quota') return { outcome: 'unasked', reason };
  return { outcome: isAboutName ? 'refused' : 'unclear', reason };
}

function judgeTalk(kind: NameKind, { heard, code, failure }: Pick<Conversation, 'heard' | keyof Ending>): Judgement {
  const words = reasonOf({ heard, failure });
  const reason = words || 'it says nothing';
  if (heard.some(({ audio }) => audio?.length)) return { outcome: 'taken', reason };
  const refused =
    heard.some(isRefusal) || /response: 4\d\d/.test(failure) || code === 1007 || code === 1008 || code >= 4000;
  // The address holds the model, but a voice is named only once the service has greeted us.
  const knowsName = kind === 'model' || heard.some((message) => !isRefusal(message));
  return judgeRefusal(reason, Boolean(refused && words && knowsName));
}

function judgeAnswer(voice: string, answer: Message): Judgement {
  if (isRefusal(answer)) return judgeRefusal(wordsOf(answer), true);
  const session = asRecord(answer.fields?.session);
  const confirmed = { voice: session.voice, 'audio.output.voice': asRecord(asRecord(session.audio).output).voice };
  const names = Object.values(confirmed).map(textOf).filter(Boolean);
  const isTaken = names.length === 0 || names.includes(voice);
  return { outcome: isTaken ? 'taken' : 'unclear', reason: `it names ${names.join(' and ')}`, confirmed };
}

async function tryQwenVoices(side: Side, timing: Timing): Promise<readonly TriedName[]> {
  const tried: TriedName[] = [];
  let unasked = NOT_ASKED;
  while (tried.length < QWEN_VOICES.length && (await timing.takeTurn())) {
    const voices = QWEN_VOICES.slice(tried.length);
    const client = call(side, qwenVoicesDialogue(voices), timing);
    const ending = await client.ended;
    const { heard } = client;
    const answers = heard.filter((message) => isReady(message) || isRefusal(message));
    const judged =
      answers.length > 0
        ? answers.map((answer, at) => judgeAnswer(voices[at]!, answer))
        : [judgeTalk('voice', { heard, ...ending })];
    // Only of the first one does a refusal count. Another connection is asked for the others.
    const doubtful = judged.findIndex(({ outcome }, at) => outcome === 'unasked' || (at > 0 && outcome !== 'taken'));
    const clear = doubtful < 0 ? judged : judged.slice(0, doubtful);
    tried.push(...clear.map((judgement, at) => ({ kind: 'voice', name: voices[at]!, ...judgement }) as const));
    unasked = judged.find(({ outcome }) => outcome === 'unasked') ?? unasked;
  }
  return [...tried, ...QWEN_VOICES.slice(tried.length).map((name) => ({ kind: 'voice', name, ...unasked }) as const)];
}

export async function tryNames(id: SpeechServiceId, side: Side, timing: Timing): Promise<readonly TriedName[]> {
  async function trySpeaking(kind: NameKind, name: string): Promise<TriedName> {
    const said = { speech: shortSpeech, texts: ['Hello.'], [kind]: name };
    return { kind, name, ...judgeTalk(kind, await holdInTurn(speechServices[id], side, said, timing)) };
  }

  const voices = id === 'qwenTranslation' ? tryQwenVoices(side, timing) : [];
  const speaking = Object.entries(KNOWN_NAMES[id] ?? {}).flatMap(([kind, names]) =>
    [NO_SUCH_NAME, ...names].map((name) => trySpeaking(kind as NameKind, name)),
  );
  return (await Promise.all([voices, ...speaking])).flat();
}

// What only a real service can tell: each question with what we assume, and how the answer shows in a conversation.
import { createUsageMeter } from '../../../../desktop/src/membership/platform-route/usage.ts';
import { asRecord } from '../../../../desktop/src/shared/values.ts';
import {
  textOfEvent,
  timingKey,
  type ProviderEventKind,
} from '../../../../desktop/ui/session/provider-events/provider-event.ts';
import { isEmptyTranslationFinal } from '../../../../desktop/ui/session/provider-events/provider-text.ts';
import { confirmsServerVad } from '../../../../desktop/ui/session/provider-events/session-update.ts';
import { NO_SUCH_NAME } from '../../server.ts';
import { ASKED_SILENCE_MS, CHUNK_MS } from '../dialogues.ts';
import { seconds } from '../notes.ts';
import { speechServices, type SpeechServiceId } from '../services.ts';
import { isReady, isRefusal, LINGER_MS, type Conversation } from './conversation.ts';
import type { NameKind, TriedName } from './names.ts';
import { silence, spokenSentences } from './speech.ts';

export interface Evidence {
  readonly real: Conversation;
  readonly standIn: Conversation;
  readonly names: readonly TriedName[];
}

/** `asAssumed` is null when the conversation does not show the answer; `seen` may then say why. */
export interface Sight {
  readonly asAssumed: boolean | null;
  readonly seen: string;
}

export interface Question {
  readonly question: string;
  readonly assumed: string;
  readonly of: readonly SpeechServiceId[];
  see(evidence: Evidence, id: SpeechServiceId): Sight;
}

/** The longest pause within the sound of one sentence. */
const SENTENCE_GAP_MS = 1500;
/** Sound that comes faster counts as a lump. The application then plays it faster, too. */
const LUMP_SPEED = 2.5;
/** By then the last sentence before the silence has been answered. */
const LAST_ANSWER_MS = 15_000;
/** The application then takes a connection for dead. */
const FINISH_LIMIT_MS = 3000;
const FIRST_SOUND_MS = 1000;

const NOT_SEEN: Sight = { asAssumed: null, seen: '' };
const sight = (asAssumed: boolean | null, seen: string): Sight => ({ asAssumed, seen });

const list = (names: readonly string[]) => [...new Set(names)].join(', ');

const eventsOf = ({ events }: Conversation, ...kinds: readonly ProviderEventKind[]) =>
  events.filter(({ kind }) => kinds.includes(kind));
const translationsIn = (talk: Conversation) => eventsOf(talk, 'translation_final');
const fieldsOf = ({ heard }: Conversation, wanted: string) =>
  heard.filter(({ event }) => event === wanted).map(({ fields }) => asRecord(fields));

/** How long after an edge of a sentence the first such event came: for the first sentence, and for the one after the silence. */
function lateness(
  { real }: Evidence,
  edge: 'startMs' | 'endMs',
  limitMs: number,
  ...kinds: readonly ProviderEventKind[]
): Sight {
  const late = [spokenSentences[0]!, spokenSentences.at(-1)!].flatMap((sentence) => {
    const saidAtMs = real.speechAtMs + sentence[edge];
    // The edge was sent with the whole chunk that it lies in.
    const next = eventsOf(real, ...kinds).find(({ atMs }) => atMs >= saidAtMs - CHUNK_MS);
    return next ? Math.max(0, next.atMs - saidAtMs) : [];
  });
  if (late.length === 0) return NOT_SEEN;
  return sight(Math.max(...late) <= limitMs, late.map(seconds).join(', and after the silence '));
}

function turnDetection({ real }: Evidence): Sight {
  const [updated] = fieldsOf(real, 'session.updated');
  if (!updated) return NOT_SEEN;
  return confirmsServerVad(updated) ? sight(true, 'yes') : sight(false, `no: ${JSON.stringify(updated.session)}`);
}

function speechEdges({ real }: Evidence): Sight {
  const answers = translationsIn(real).length;
  if (answers === 0) return NOT_SEEN;
  const [started, stopped] = [eventsOf(real, 'speech_started').length, eventsOf(real, 'speech_stopped').length];
  return sight(Math.min(started, stopped) >= answers, `${started} and ${stopped} times for ${answers} translations`);
}

function growingTexts({ real }: Evidence): Sight {
  const partials = eventsOf(real, 'source_partial', 'translation_partial').map(({ rawType }) => rawType);
  if (partials.length > 0) {
    const endings = list(partials.map((type) => type.replace(/.*\./, '.')));
    return sight(endings === '.delta', endings);
  }
  return translationsIn(real).length > 0 ? sight(false, 'they do not grow: only whole sentences') : NOT_SEEN;
}

const letters = (text: string) => text.replace(/\s/g, '');

/** The application appends each piece to those before it. */
function appendedTexts({ real }: Evidence): Sight {
  let grown = '';
  const sentences: boolean[] = [];
  for (const event of eventsOf(real, 'translation_partial', 'translation_final')) {
    if (event.kind === 'translation_partial') grown += textOfEvent(event);
    else {
      if (grown) sentences.push(letters(grown) === letters(textOfEvent(event)));
      grown = '';
    }
  }
  if (sentences.length > 0)
    return sentences.every(Boolean) ? sight(true, 'yes') : sight(false, 'no: together they are another text');
  return translationsIn(real).length > 0 ? sight(false, 'they do not grow: only whole sentences') : NOT_SEEN;
}

const usagesIn = (talk: Conversation) =>
  fieldsOf(talk, 'response.done').flatMap(({ response }) => (response ? [asRecord(response).usage] : []));

/** A short answer after a longer one decides: counted by itself, it has fewer tokens. */
function runningTotal({ real }: Evidence): Sight {
  const written = usagesIn(real).map((usage) => Number(asRecord(usage).output_tokens));
  const lengths = translationsIn(real).map((event) => textOfEvent(event).length);
  if (written.some((tokens, at) => tokens < written[at - 1]!)) return sight(false, `no: ${written.join(', ')} tokens`);
  const isDecided = written.length === lengths.length && lengths.some((length, at) => length < lengths[at - 1]! * 0.8);
  return isDecided && written.every(Number.isFinite) ? sight(true, `yes: ${written.join(', ')} tokens`) : NOT_SEEN;
}

function readableUsage({ real }: Evidence): Sight {
  const usages = usagesIn(real);
  if (usages.length === 0) return NOT_SEEN;
  const never = () => Promise.reject(new Error('Nothing is reported.'));
  const count = createUsageMeter('', { heartbeat: never, stop: never }).connectionCounter();
  try {
    usages.forEach(count);
    return sight(true, 'yes');
  } catch {
    return sight(false, `no: ${JSON.stringify(usages[0] ?? 'there is none')}`);
  }
}

function linkedSources({ real }: Evidence): Sight {
  const answers = translationsIn(real);
  if (answers.length === 0) return NOT_SEEN;
  const sources = eventsOf(real, 'source_final').map(({ providerUnitId }) => providerUnitId);
  const links = eventsOf(real, 'source_translation_link');
  const linked = answers.filter(({ providerUnitId }) =>
    links.some(
      (link) =>
        link.translationProviderUnitId === providerUnitId && sources.includes(link.sourceProviderUnitId ?? 'none'),
    ),
  );
  return sight(linked.length === answers.length, `for ${linked.length} of ${answers.length} translations`);
}

function equalTimes({ real }: Evidence): Sight {
  const answers = translationsIn(real);
  if (answers.length === 0) return NOT_SEEN;
  const sourceTimes = eventsOf(real, 'source_final').map(timingKey);
  const equal = answers.filter((answer) => timingKey(answer) && sourceTimes.includes(timingKey(answer)));
  return sight(equal.length === answers.length, `for ${equal.length} of ${answers.length} translations`);
}

/** The first sentence begins with its first sample. */
function firstWord({ real }: Evidence): Sight {
  const [first] = eventsOf(real, 'source_final');
  if (!first) return NOT_SEEN;
  const heard = textOfEvent(first);
  if (!heard.includes('直播间')) return sight(null, `it heard ${heard}`);
  return sight(heard.startsWith('欢迎'), heard);
}

function answers({ real }: Evidence): Sight {
  const all = translationsIn(real);
  const empty = all.filter(isEmptyTranslationFinal).length;
  const seen = `${all.length} for ${spokenSentences.length} sentences${empty ? `, ${empty} of them without a word` : ''}`;
  if (empty > 0) return sight(false, seen);
  // Whoever broke off was not told everything.
  return Number.isNaN(real.finishAtMs) ? NOT_SEEN : sight(all.length === spokenSentences.length, seen);
}

const soundMs = (audio: Uint8Array | undefined, rate: number) => ((audio?.length ?? 0) / 2 / rate) * 1000;

/** Judged by the sentence that came fastest. */
function lumps({ real }: Evidence, id: SpeechServiceId): Sight {
  const sentences: { firstAtMs: number; lastAtMs: number; soundMs: number }[] = [];
  for (const { atMs, audio } of real.heard.filter((message) => message.audio?.length)) {
    const current = sentences.at(-1);
    const length = soundMs(audio, speechServices[id].voiceRate);
    if (!current || atMs - current.lastAtMs > SENTENCE_GAP_MS)
      sentences.push({ firstAtMs: atMs, lastAtMs: atMs, soundMs: length });
    else Object.assign(current, { lastAtMs: atMs, soundMs: current.soundMs + length });
  }
  const [fastest] = sentences
    .filter((sentence) => sentence.soundMs >= 1000)
    .map((sentence) => ({ ...sentence, tookMs: sentence.lastAtMs - sentence.firstAtMs }))
    .toSorted((one, other) => other.soundMs / other.tookMs - one.soundMs / one.tookMs);
  if (!fastest) return NOT_SEEN;
  const seen = `${seconds(fastest.soundMs)} of sound came within ${seconds(fastest.tookMs)}`;
  return sight(fastest.soundMs < LUMP_SPEED * fastest.tookMs, seen);
}

/** What the service says or does from one moment of the silence to another. */
function inSilence({ real }: Evidence, fromMs: number, toMs: number): Sight {
  const beganAtMs = real.speechAtMs + silence.startMs;
  const isWithin = (atMs: number) => atMs >= beganAtMs + fromMs && atMs < beganAtMs + toMs;
  if (!(real.endedAtMs >= beganAtMs + fromMs)) return NOT_SEEN;
  const said = real.heard.filter(({ atMs }) => isWithin(atMs)).map(({ event }) => event);
  if (isWithin(real.endedAtMs))
    said.push(`closes after ${seconds(real.endedAtMs - beganAtMs)} (${real.code} ${real.failure})`);
  return said.length > 0 ? sight(false, list(said)) : sight(true, 'nothing');
}

function afterSilence({ real }: Evidence): Sight {
  const answer = translationsIn(real).find(({ atMs }) => atMs >= real.speechAtMs + spokenSentences.at(-1)!.startMs);
  if (answer) return sight(true, 'yes');
  return Number.isNaN(real.finishAtMs) ? NOT_SEEN : sight(false, 'no');
}

function finish({ real }: Evidence, closesItself: boolean): Sight {
  if (Number.isNaN(real.finishAtMs)) return NOT_SEEN;
  const [finished] = eventsOf(real, 'session_finished');
  if (!finished) return sight(false, real.failure || `closes with ${real.code}`);
  const lateMs = finished.atMs - real.finishAtMs;
  const closed = real.endedAtMs - finished.atMs < LINGER_MS;
  const seen = `it answers after ${seconds(lateMs)}, ${closed ? 'and closes' : 'we close'}`;
  return sight(lateMs <= FINISH_LIMIT_MS && closed === closesItself, seen);
}

function errors({ real }: Evidence): Sight {
  if (real.heard.length === 0) return NOT_SEEN;
  const reported = real.heard.filter(isRefusal).map(({ event, text }) => `${event}: ${text}`);
  return reported.length > 0 ? sight(false, list(reported)) : sight(true, 'none');
}

function newEvents({ real, standIn }: Evidence): Sight {
  const known = standIn.heard.map(({ event }) => event);
  if (real.heard.length === 0 || known.length === 0) return NOT_SEEN;
  const unknown = real.heard.map(({ event }) => event).filter((event) => !known.includes(event));
  return unknown.length > 0 ? sight(false, list(unknown)) : sight(true, 'none');
}

function firstSound({ real }: Evidence): Sight {
  const [ready, sound] = [real.heard.find(isReady), real.heard.find(({ audio }) => audio?.length)];
  if (!ready || !sound) return NOT_SEEN;
  return sight(sound.atMs - ready.atMs <= FIRST_SOUND_MS, seconds(sound.atMs - ready.atMs));
}

function existing({ names }: Evidence, wanted: NameKind): Sight {
  const tried = names.filter(({ kind }) => kind === wanted);
  const known = tried.filter(({ name }) => name !== NO_SUCH_NAME);
  const are = (outcome: TriedName['outcome']) =>
    list(known.filter((one) => one.outcome === outcome).map(({ name }) => name));
  if (tried.length === 0) return NOT_SEEN;
  if (are('refused')) return sight(false, `it refuses ${are('refused')}`);
  if (are('unclear')) return sight(null, `no clear answer for ${are('unclear')}`);
  if (tried.some(({ name, outcome }) => name === NO_SUCH_NAME && outcome === 'speaks'))
    return sight(null, `it also speaks as "${NO_SUCH_NAME}"`);
  return sight(true, `all ${known.length}`);
}

const translations = ['qwenTranslation', 'volcengineAst'] as const;
const voices = ['qwenTts', 'seedTts'] as const;
const all = [...translations, ...voices];

export const QUESTIONS: readonly Question[] = [
  {
    question: 'Does it say when speech begins and ends?',
    assumed: 'yes, for each sentence',
    of: ['qwenTranslation'],
    see: speechEdges,
  },
  {
    question: 'How late is `speech_started`?',
    assumed: 'up to 1 s',
    of: ['qwenTranslation'],
    see: (evidence) => lateness(evidence, 'startMs', 1000, 'speech_started'),
  },
  {
    question: `How late is \`speech_stopped\`? (We ask for ${ASKED_SILENCE_MS / 1000} s of silence.)`,
    assumed: 'up to 1.8 s',
    of: ['qwenTranslation'],
    see: (evidence) => lateness(evidence, 'endMs', ASKED_SILENCE_MS + 1000, 'speech_stopped'),
  },
  {
    question: 'Is `usage` the running total of the connection?',
    assumed: 'yes',
    of: ['qwenTranslation'],
    see: runningTotal,
  },
  {
    question: 'Can we read the tokens that are charged in `usage`?',
    assumed: 'yes',
    of: ['qwenTranslation'],
    see: readableUsage,
  },
  {
    question: 'Do growing texts come as `.delta` or as `.text`?',
    assumed: '.delta',
    of: ['qwenTranslation'],
    see: growingTexts,
  },
  {
    question: 'Do the pieces of a growing text add up to the sentence?',
    assumed: 'yes',
    of: ['volcengineAst'],
    see: appendedTexts,
  },
  {
    question: 'How late is the first text, from the first sound of a sentence?',
    assumed: 'up to 3 s',
    of: translations,
    see: (evidence) => lateness(evidence, 'startMs', 3000, 'translation_partial', 'translation_final'),
  },
  {
    question: 'How late is the first sound?',
    assumed: 'up to 5 s',
    of: translations,
    see: (evidence) => lateness(evidence, 'startMs', 5000, 'audio'),
  },
  {
    question: 'How late is the first sound, from the text?',
    assumed: 'up to 1 s',
    of: voices,
    see: firstSound,
  },
  {
    question: "Does a sentence's sound come bit by bit, or in a lump?",
    assumed: 'bit by bit',
    of: all,
    see: lumps,
  },
  {
    question: 'What happens in a minute of silence?',
    assumed: 'nothing',
    of: translations,
    see: (evidence) => inSilence(evidence, LAST_ANSWER_MS, 60_000),
  },
  {
    question: 'What happens in the second minute of silence?',
    assumed: 'nothing',
    of: translations,
    see: (evidence) => inSilence(evidence, 60_000, silence.endMs - silence.startMs),
  },
  {
    question: 'Does it translate what is said after that?',
    assumed: 'yes',
    of: translations,
    see: afterSilence,
  },
  {
    question: 'What happens at `session.finish`?',
    assumed: 'it answers within 3 s, we close',
    of: ['qwenTranslation'],
    see: (evidence) => finish(evidence, false),
  },
  {
    question: 'What happens when we finish the session?',
    assumed: 'it answers within 3 s, and closes',
    of: ['volcengineAst'],
    see: (evidence) => finish(evidence, true),
  },
  {
    question: 'Does each of our models exist?',
    assumed: 'yes',
    of: ['qwenTranslation', 'qwenTts'],
    see: (evidence) => existing(evidence, 'model'),
  },
  {
    question: 'Does each of our voices exist?',
    assumed: 'yes',
    of: ['qwenTranslation', 'qwenTts', 'seedTts'],
    see: (evidence) => existing(evidence, 'voice'),
  },
  {
    question: 'Does `session.updated` name the turn detection?',
    assumed: 'yes',
    of: ['qwenTranslation'],
    see: turnDetection,
  },
  {
    question: 'Does `previous_item_id` name the source of a translation?',
    assumed: 'yes',
    of: ['qwenTranslation'],
    see: linkedSources,
  },
  {
    question: 'Do a sentence and its translation carry equal times?',
    assumed: 'yes',
    of: ['volcengineAst'],
    see: equalTimes,
  },
  { question: 'Does it hear the first 0.3 s?', assumed: 'yes', of: translations, see: firstWord },
  { question: 'Does it answer each sentence with words?', assumed: 'yes', of: translations, see: answers },
  { question: 'Does it report errors?', assumed: 'none', of: all, see: errors },
  { question: 'Does it send events that our stand-in does not?', assumed: 'none', of: all, see: newEvents },
];

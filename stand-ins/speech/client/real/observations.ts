// What a conversation shows of each answer that we want from a real service.
import { createUsageMeter } from '../../../../desktop/src/membership/platform-route/usage.ts';
import { VOLCENGINE_TTS_EXPLICIT_LANGUAGES } from '../../../../desktop/src/shared/providers/provider-languages.ts';
import { reportsNoSpeech } from '../../../../desktop/src/shared/providers/qwen-frames.ts';
import { asRecord, textOf } from '../../../../desktop/src/shared/values.ts';
import { FINISHES_WITHIN_MS } from '../../../../desktop/ui/session/hearing/assumptions.ts';
import {
  textOfEvent,
  timingKey,
  type ProviderEventKind,
} from '../../../../desktop/ui/session/provider-events/provider-event.ts';
import { isEmptyTranslationFinal } from '../../../../desktop/ui/session/provider-events/provider-text.ts';
import { confirmsTurnDetection } from '../../../../desktop/ui/session/provider-events/session-update.ts';
import { NO_SUCH_NAME } from '../../server.ts';
import type { Message } from '../client.ts';
import { CHUNK_MS } from '../dialogues.ts';
import { seconds } from '../notes.ts';
import { speechServices, type SpeechServiceId } from '../services.ts';
import { describeEnding, isReady, isRefusal, LINGER_MS, reasonOf, wordsOf, type Conversation } from './conversation.ts';
import type { JapaneseReading } from './japanese.ts';
import type { Detector, OverMusic } from './music.ts';
import type { NameKind, TriedName } from './names.ts';
import { CHOSEN_VOICE, shortSentences, silence, speechOverMusic, spokenSentences } from './speech.ts';

/**
 * What one service gave us to judge by. The functions below read `real`; only `newEvents` here
 * also reads `standIn`, as its list of known events. Names, Japanese readings and speech over
 * music come apart from that conversation, each with its own function.
 */
export interface Evidence {
  readonly real: Conversation;
  readonly standIn: Conversation;
  readonly names: readonly TriedName[];
  readonly japanese: readonly JapaneseReading[];
  /** Only of Qwen's translation. */
  readonly overMusic?: OverMusic;
}

/** `asAssumed` is null when the conversation does not show the answer; `seen` may then say why. */
export interface Sight {
  /**
   * False is what the report turns into "DIFFERENT", together with the cost that the question is
   * filed under.
   */
  readonly asAssumed: boolean | null;
  /**
   * Ends up in the last column of the report, so it has to make sense beside the assumption.
   */
  readonly seen: string;
}

/** The longest pause within the sound of one sentence. */
const SENTENCE_GAP_MS = 1500;
/** Sound that comes faster counts as a lump. The application then plays it faster, too. */
const LUMP_SPEED = 2.5;
/**
 * Counted in `firstSound` from the message that says the service is ready.
 */
const FIRST_SOUND_MS = 1000;
/** A service that writes down less of what is said over music is deaf to it. */
const HEARD_SHARE = 0.5;
/** By then, the last sentence before the silence is answered. */
const ANSWER_MS = 15_000;

/**
 * Stands for no evidence at all. Where the conversation gives at least a hint, the functions
 * return null with a text instead; both get the verdict "not seen".
 */
export const NOT_SEEN: Sight = { asAssumed: null, seen: '' };
export const sight = (asAssumed: boolean | null, seen: string): Sight => ({ asAssumed, seen });

/**
 * Names each value once, in the order of its first appearance: a, b, a becomes "a, b". Nothing
 * gives an empty string, which `inSilence` replaces with "nothing".
 */
export const list = (names: readonly string[]) => [...new Set(names)].join(', ');

/**
 * Several kinds come back mixed, in the order in which they arrived. `appendedTexts` needs this to
 * tell which pieces precede which final.
 */
export const eventsOf = ({ events }: Conversation, ...kinds: readonly ProviderEventKind[]) =>
  events.filter(({ kind }) => kinds.includes(kind));
/**
 * Includes finals without a word, so whoever needs words has to filter them out, as `anyAnswer`
 * does.
 */
const translationsIn = (talk: Conversation) => eventsOf(talk, 'translation_final');
/**
 * Searches the messages by the service's own event name, where `eventsOf` searches by our kinds.
 * It serves what has to be read from the raw fields.
 */
const fieldsOf = ({ heard }: Conversation, wanted: string) =>
  heard.filter(({ event }) => event === wanted).map(({ fields }) => asRecord(fields));

/** How long after an edge of a sentence the first such event came: for the first sentence, and for the first after the silence. */
export function lateness(
  { real }: Evidence,
  edge: 'startMs' | 'endMs',
  limitMs: number,
  ...kinds: readonly ProviderEventKind[]
): Sight {
  // A sentence that no such event follows gives an empty array, which `flatMap` drops. The
  // judgement then rests on the other sentence alone.
  const late = [spokenSentences[0]!, shortSentences[0]!].flatMap((sentence) => {
    // Sentences are timed within the recording, so the moment at which it began is added: a start
    // at 2000 ms and an edge at 500 ms make 2500 ms.
    const saidAtMs = real.speechAtMs + sentence[edge];
    // The edge was sent with the whole chunk that it lies in.
    const next = eventsOf(real, ...kinds).find(({ atMs }) => atMs >= saidAtMs - CHUNK_MS);
    // An event may precede the edge by up to one chunk, which would make it negative. It counts as
    // not late at all: 2480 ms for an edge at 2500 ms gives 0.
    return next ? Math.max(0, next.atMs - saidAtMs) : [];
  });
  // Without this, `Math.max()` of nothing would be minus infinity and pass as within the limit.
  if (late.length === 0) return NOT_SEEN;
  // The later of the two decides, so one slow answer is enough for a "no".
  return sight(Math.max(...late) <= limitMs, late.map(seconds).join(', and after the silence '));
}

export function turnDetection({ real }: Evidence): Sight {
  // Only the first confirmation is looked at; later updates of the session do not change the
  // answer.
  const [updated] = fieldsOf(real, 'session.updated');
  if (!updated) return NOT_SEEN;
  // Takes `audio` out, so that what is left in `session` are the fields at the top.
  const { audio, ...session } = asRecord(updated.session);
  // The application's own check decides. The places below only describe where the setting was
  // found, and without a confirmation the whole session is shown for comparison.
  if (!confirmsTurnDetection(updated)) return sight(false, `nowhere: ${JSON.stringify(updated.session)}`);
  // This is the path `session.audio.input.turn_detection`; the other place is
  // `session.turn_detection`.
  const isNested = asRecord(asRecord(audio).input).turn_detection;
  return sight(
    true,
    list([isNested ? 'in `audio.input`' : '', session.turn_detection ? 'at the top' : ''].filter(Boolean)),
  );
}

export function confirmedVoice({ real }: Evidence): Sight {
  const [updated] = fieldsOf(real, 'session.updated');
  // The session may name a voice in either place or in both, so both are read before judging.
  const { voice, audio } = asRecord(updated?.session);
  const places = { 'at the top': voice, 'in `audio.output`': asRecord(asRecord(audio).output).voice };
  // A place without a name is left out and does not count as a contradiction.
  const named = Object.entries(places).filter(([, name]) => textOf(name));
  // A confirmation without a voice says nothing about which one is used, so it is null with a
  // reason. No confirmation at all is plain `NOT_SEEN`.
  if (named.length === 0) return updated ? sight(null, 'it names none') : NOT_SEEN;
  // Each place that names a voice has to name the chosen one. The right voice at the top and
  // another in `audio.output` is a "no".
  return sight(
    named.every(([, name]) => name === CHOSEN_VOICE),
    list(named.map(([place, name]) => `${textOf(name)} ${place}`)),
  );
}

export function speechEdges({ real }: Evidence): Sight {
  // Final translations serve as the count of sentences that the service itself found, so a
  // sentence it joined or split does not spoil the comparison.
  const answers = translationsIn(real).length;
  if (answers === 0) return NOT_SEEN;
  const [started, stopped] = [eventsOf(real, 'speech_started').length, eventsOf(real, 'speech_stopped').length];
  // Compares totals only: 5 starts and 5 stops for 5 translations pass, 6 starts do not. Which
  // edge belongs to which sentence is not examined.
  return sight(
    started === answers && stopped === answers,
    `${started} and ${stopped} times for ${answers} translations`,
  );
}

export function growingTexts({ real }: Evidence): Sight {
  // Uses the service's own event names, because the parsed kinds no longer tell `.delta` from
  // `.text`.
  const partials = eventsOf(real, 'source_partial', 'translation_partial').map(({ rawType }) => rawType);
  if (partials.length > 0) {
    // The pattern is greedy and removes all up to the last dot: "response.text.delta" becomes
    // ".delta". A name without a dot stays whole.
    const endings = list(partials.map((type) => type.replace(/.*\./, '.')));
    // `list` drops duplicates, so this is true only if every partial ends alike. A mixture reads
    // ".delta, .text" and fails.
    return sight(endings === '.delta', endings);
  }
  // Finals without any partial are an answer too, and a different one. Only without either is
  // there nothing to judge.
  return translationsIn(real).length > 0 ? sight(false, 'they do not grow: only whole sentences') : NOT_SEEN;
}

/**
 * Drops all white space, so that texts that are merely spaced differently compare as equal.
 * `hearsOverMusic` counts its characters with it, too.
 */
export const letters = (text: string) => text.replace(/\s/g, '');

/** The application appends each piece to those before it. */
export function appendedTexts({ real }: Evidence): Sight {
  // Collects the pieces since the last final. Units are not looked at: a piece counts towards
  // whichever final comes next.
  let grown = '';
  const sentences: boolean[] = [];
  for (const event of eventsOf(real, 'translation_partial', 'translation_final')) {
    if (event.kind === 'translation_partial') grown += textOfEvent(event);
    else {
      // A final that no piece came before is not judged. "Wel" and "come " match the final
      // "Welcome", while "Wel" and "Welcome" make "WelWelcome" and do not.
      if (grown) sentences.push(letters(grown) === letters(textOfEvent(event)));
      // Has to be emptied after each final, or the next sentence would be compared with the text
      // of both.
      grown = '';
    }
  }
  // Pieces after the last final are never compared, so a sentence that was cut off by the end does
  // no harm.
  if (sentences.length > 0)
    return sentences.every(Boolean) ? sight(true, 'yes') : sight(false, 'no: together they are another text');
  return translationsIn(real).length > 0 ? sight(false, 'they do not grow: only whole sentences') : NOT_SEEN;
}

/**
 * A response without `usage` stays in the array as undefined, so that `readableUsage` notices the
 * gap; a message without a response is left out.
 */
const usagesIn = (talk: Conversation) =>
  fieldsOf(talk, 'response.done').flatMap(({ response }) => (response ? [asRecord(response).usage] : []));

/** A short answer after a longer one decides: counted by itself, it has fewer tokens. */
export function runningTotal({ real }: Evidence): Sight {
  // A missing or unreadable count becomes NaN. Comparisons with NaN are false, so it can prove
  // neither a fall nor a rise.
  const written = usagesIn(real).map((usage) => Number(asRecord(usage).output_tokens));
  const lengths = translationsIn(real).map((event) => textOfEvent(event).length);
  // A running total cannot fall, so 40 followed by 25 settles it. The first count is compared with
  // undefined, which is false.
  if (written.some((tokens, at) => tokens < written[at - 1]!)) return sight(false, `no: ${written.join(', ')} tokens`);
  // Rising counts alone prove little, as each answer may just be longer than the last. So one
  // translation has to be under 80 % of the length before it: 40 and 65 tokens for 50 and 30
  // characters mean a total, since 30 is below 40. Equal numbers of counts and translations keep
  // the two lists in step.
  const isTotal =
    written.length === lengths.length &&
    written.every((tokens, at) => at === 0 || tokens > written[at - 1]!) &&
    lengths.some((length, at) => length < lengths[at - 1]! * 0.8);
  if (isTotal) return sight(true, `yes: ${written.join(', ')} tokens`);
  // There are counts but they do not decide, so they are shown for the reader to judge.
  return written.some(Number.isFinite) ? sight(null, `${written.join(', ')} tokens`) : NOT_SEEN;
}

export function readableUsage({ real }: Evidence): Sight {
  const usages = usagesIn(real);
  if (usages.length === 0) return NOT_SEEN;
  // The meter wants both calls, but this only tries out its counting. Should one be made after
  // all, it fails instead of reporting anything.
  const never = () => Promise.reject(new Error('Nothing is reported.'));
  // One counter takes all usages in turn, as they come from one connection.
  const count = createUsageMeter('', { heartbeat: never, stop: never }).connectionCounter();
  for (const usage of usages)
    try {
      // Called only to see whether it throws; the number it arrives at is not used.
      count(usage);
    } catch {
      // `JSON.stringify` gives undefined for undefined, hence the words in place of a missing
      // usage. The first unreadable one ends the search.
      return sight(false, `no: ${JSON.stringify(usage ?? 'there is none')}`);
    }
  return sight(true, 'yes');
}

/** Without any link, the application takes the text within an answer for its source. */
export function linkedSources({ real }: Evidence): Sight {
  const answers = translationsIn(real);
  if (answers.length === 0) return NOT_SEEN;
  // A link counts only if it leads to a source that was really heard as a final, so these ids are
  // checked below.
  const sources = eventsOf(real, 'source_final').map(({ providerUnitId }) => providerUnitId);
  const links = eventsOf(real, 'source_translation_link');
  // A link without a source is looked up as "none", which matches nothing unless a source has that
  // very id.
  const linked = answers.filter(({ providerUnitId }) =>
    links.some(
      (link) =>
        link.translationProviderUnitId === providerUnitId && sources.includes(link.sourceProviderUnitId ?? 'none'),
    ),
  );
  // Both extremes are as assumed: every translation linked, or not one link sent. 3 of 5 is a
  // "no", and so is 0 of 5 when links came but led to no known source.
  return sight(
    linked.length === answers.length || links.length === 0,
    `for ${linked.length} of ${answers.length} translations`,
  );
}

/** Compares the first words of each sentence with those of its translation. */
export function sourceFirst({ real }: Evidence): Sight {
  // Gives, for each unit, the position in `events` of its first event with text. Positions tell
  // the order even where two times are equal.
  const beginnings = (...kinds: readonly ProviderEventKind[]) => {
    // Events without text are skipped, as they would make a sentence begin before its first word.
    const texts = real.events.filter((event) => kinds.includes(event.kind) && textOfEvent(event));
    // `Map.groupBy` keeps the groups in the order in which their units first appeared, and
    // `sourceFirst` relies on that to pair them.
    return [...Map.groupBy(texts, ({ providerUnitId }) => providerUnitId).values()].map(([first]) =>
      real.events.indexOf(first!),
    );
  };
  const sources = beginnings('source_partial', 'source_final');
  const answers = beginnings('translation_partial', 'translation_final');
  if (sources.length === 0 || answers.length === 0) return NOT_SEEN;
  // The first source is paired with the first translation, and so on. Sources at 3 and 10 and
  // translations at 5 and 8 give 1 of 2. A translation without a partner compares with undefined
  // and does not count as early.
  const early = answers.filter((answer, at) => sources[at]! < answer).length;
  return sight(early === answers.length, `before ${early} of ${answers.length} translations`);
}

export function equalTimes({ real }: Evidence): Sight {
  const answers = translationsIn(real);
  if (answers.length === 0) return NOT_SEEN;
  const sourceTimes = eventsOf(real, 'source_final').map(timingKey);
  // The key has to be there as well as match. Otherwise a source and a translation that both lack
  // times would pass as equal.
  const equal = answers.filter((answer) => timingKey(answer) && sourceTimes.includes(timingKey(answer)));
  return sight(equal.length === answers.length, `for ${equal.length} of ${answers.length} translations`);
}

/** The first sentence begins with its first sample. */
export function firstWord({ real }: Evidence): Sight {
  const [first] = eventsOf(real, 'source_final');
  if (!first) return NOT_SEEN;
  const heard = textOfEvent(first);
  // This word comes later in the first sentence. If it is missing, something else was heard, and a
  // missing beginning would prove nothing.
  if (!heard.includes('直播间')) return sight(null, `it heard ${heard}`);
  // The sentence was recognized, so if it lacks its opening word, the first sound was lost.
  return sight(heard.startsWith('欢迎'), heard);
}

/** Also "no" when it breaks off as soon as it hears us. */
export function anyAnswer({ real }: Evidence): Sight {
  // Without a ready session nothing was asked of the service, so silence is no answer to this
  // question.
  if (!real.heard.some(isReady)) return NOT_SEEN;
  // A final without a word does not count, as it gives the listener nothing.
  const isFound = translationsIn(real).some((event) => !isEmptyTranslationFinal(event));
  return sight(isFound, isFound ? 'yes' : 'no');
}

export function answers({ real }: Evidence): Sight {
  const all = translationsIn(real);
  const empty = all.filter(isEmptyTranslationFinal).length;
  const seen = `${all.length} for ${spokenSentences.length} sentences${empty ? `, ${empty} of them without a word` : ''}`;
  // An empty final settles it even in a conversation that broke off. Only the comparison of totals
  // needs the whole of it.
  if (empty > 0) return sight(false, seen);
  // Whoever broke off was not told everything.
  return Number.isNaN(real.finishAtMs) ? NOT_SEEN : sight(all.length === spokenSentences.length, seen);
}

/**
 * Takes two bytes for a sample and one channel: 48,000 bytes at a rate of 24,000 are 1000 ms. No
 * audio is 0.
 */
const soundMs = (audio: Uint8Array | undefined, rate: number) => ((audio?.length ?? 0) / 2 / rate) * 1000;

/** The application plays only what comes before. */
export function voiceEnds({ real }: Evidence, id: SpeechServiceId): Sight {
  const ends = real.heard.filter(({ event }) => event === 'audioFinished');
  if (ends.length === 0) return NOT_SEEN;
  // Ends without sound give 0 and are dropped, so what is left are the ends that carry some.
  const sounds = ends.map(({ audio }) => soundMs(audio, speechServices[id].voiceRate)).filter(Boolean);
  return sounds.length > 0
    ? sight(false, `${sounds.length} times, up to ${seconds(Math.max(...sounds))}`)
    : sight(true, 'no');
}

/** Judged by the sentence that came fastest. */
export function lumps({ real }: Evidence, id: SpeechServiceId): Sight {
  // Messages with sound are gathered into sentences by their pauses, since they are not sorted by
  // unit here.
  const sentences: { firstAtMs: number; lastAtMs: number; soundMs: number }[] = [];
  for (const { atMs, audio } of real.heard.filter((message) => message.audio?.length)) {
    const current = sentences.at(-1);
    const length = soundMs(audio, speechServices[id].voiceRate);
    // The gap is measured from the last message, not from the first, so a long sentence stays one
    // as long as its sound keeps coming.
    if (!current || atMs - current.lastAtMs > SENTENCE_GAP_MS)
      sentences.push({ firstAtMs: atMs, lastAtMs: atMs, soundMs: length });
    else Object.assign(current, { lastAtMs: atMs, soundMs: current.soundMs + length });
  }
  // Less than a second of sound is not judged. A sentence that came in a single message took 0 ms,
  // so its speed is infinite and it sorts first.
  const [fastest] = sentences
    .filter((sentence) => sentence.soundMs >= 1000)
    .map((sentence) => ({ ...sentence, tookMs: sentence.lastAtMs - sentence.firstAtMs }))
    .toSorted((one, other) => other.soundMs / other.tookMs - one.soundMs / one.tookMs);
  if (!fastest) return NOT_SEEN;
  const seen = `${seconds(fastest.soundMs)} of sound came within ${seconds(fastest.tookMs)}`;
  // Multiplying instead of dividing copes with 0 ms. 4 s of sound within 2 s are below the 5 s
  // allowed and come bit by bit; within 1 s they exceed 2.5 s and are a lump.
  return sight(fastest.soundMs < LUMP_SPEED * fastest.tookMs, seen);
}

/**
 * What the service does from one moment of the silence to another, and what it says once the last sentence is answered.
 * What the application ignores does not count.
 */
export function inSilence({ real }: Evidence, fromMs: number, toMs: number): Sight {
  const beganAtMs = real.speechAtMs + silence.startMs;
  // The end is excluded, so that an event at exactly 60 s belongs to the second minute and not to
  // both.
  const isWithin = (atMs: number) => atMs >= beganAtMs + fromMs && atMs < beganAtMs + toMs;
  // Written as a negation so that NaN, too, ends here. The conversation has to reach the window
  // before it can show anything about it.
  if (!(real.endedAtMs >= beganAtMs + fromMs)) return NOT_SEEN;
  // What comes in the first 15 s may still belong to the last sentence and is left out. For a
  // window that begins later this changes nothing.
  const heard = real.heard.filter(({ atMs }) => isWithin(atMs) && atMs >= beganAtMs + ANSWER_MS);
  const isIgnored = ({ means }: Message) => means?.kind === 'ignored';
  const said = heard.filter((message) => !isIgnored(message)).map(({ event }) => event);
  // A connection that closes within the window counts as an event, even in those first 15 s.
  if (isWithin(real.endedAtMs))
    said.push(`closes after ${seconds(real.endedAtMs - beganAtMs)} (${describeEnding(real)})`);
  if (said.length > 0) return sight(false, list(said));
  // One that is never heard again may have hung by then.
  if (!real.heard.some(({ atMs }) => atMs >= beganAtMs + toMs)) return NOT_SEEN;
  // Whatever is left in `heard` here is ignored by the application, so it is listed but does no
  // harm.
  return sight(true, list(heard.map(({ event }) => event)) || 'nothing');
}

export function afterSilence({ real }: Evidence): Sight {
  // Anything that arrives from the start of the first sentence after the silence counts, whatever
  // it says.
  const answer = translationsIn(real).find(({ atMs }) => atMs >= real.speechAtMs + shortSentences[0]!.startMs);
  if (answer) return sight(true, 'yes');
  // Only a conversation that got as far as its finish can show that the translation is missing.
  return Number.isNaN(real.finishAtMs) ? NOT_SEEN : sight(false, 'no');
}

export function finish({ real }: Evidence, closesItself: boolean): Sight {
  if (Number.isNaN(real.finishAtMs)) return NOT_SEEN;
  // An earlier event of this kind would not be an answer to our finish, so it is passed over.
  const finished = eventsOf(real, 'session_finished').find(({ atMs }) => atMs >= real.finishAtMs);
  // We did finish, but the connection ended without an answer. The failure explains that better
  // than the close code, which is the fallback.
  if (!finished) return sight(false, real.failure || `closes with ${real.code}`);
  const lateMs = finished.atMs - real.finishAtMs;
  // We wait for `LINGER_MS` after the answer. If the connection ends sooner, the service closed
  // it.
  const closed = real.endedAtMs - finished.atMs < LINGER_MS;
  const seen = `it answers after ${seconds(lateMs)}, ${closed ? 'and closes' : 'we close'}`;
  // Both parts have to hold: a prompt answer still differs if the wrong side closes.
  return sight(lateMs <= FINISHES_WITHIN_MS && closed === closesItself, seen);
}

/** That there were none, only a whole conversation shows. */
const noneBut = (found: readonly string[], { isWhole }: Conversation) =>
  found.length > 0 ? sight(false, list(found)) : isWhole ? sight(true, 'none') : NOT_SEEN;

/** The application also takes other events for an error, such as a "response.done" that failed. */
export function errors({ real }: Evidence): Sight {
  // Either sign is enough: a refusal as such, or a message that the application itself reads as an
  // error.
  const found = real.heard.filter((message) => isRefusal(message) || message.means?.kind === 'error');
  return noneBut(
    found.map((message) => `${message.event}: ${wordsOf(message)}`),
    real,
  );
}

export function newEvents({ real, standIn }: Evidence): Sight {
  // Only names are compared. Events with familiar names but other fields pass, and so does one
  // that the real service leaves out.
  const known = standIn.heard.map(({ event }) => event);
  const events = real.heard.map(({ event }) => event);
  return noneBut(
    events.filter((event) => !known.includes(event)),
    real,
  );
}

export function firstSound({ real }: Evidence): Sight {
  // Empty audio does not count as sound, as its length is 0.
  const [ready, sound] = [real.heard.find(isReady), real.heard.find(({ audio }) => audio?.length)];
  if (!ready || !sound) return NOT_SEEN;
  return sight(sound.atMs - ready.atMs <= FIRST_SOUND_MS, seconds(sound.atMs - ready.atMs));
}

export function hearsOverMusic({ overMusic }: Evidence, detector: Detector): Sight {
  // Undefined for services without this trial and for a detector that was not tried.
  const talk = overMusic?.[detector];
  const updated = talk?.heard.find(isReady);
  if (!talk || !updated) return NOT_SEEN;
  // If the service does not confirm the detector that we asked for, its hearing says nothing about
  // that detector.
  if (!confirmsTurnDetection(updated.fields, detector)) return sight(null, 'it does not confirm it');
  // The texts are joined first, so it makes no difference how the service divides the speech into
  // sentences.
  const count = (texts: readonly string[]) => letters(texts.join('')).length;
  const written = count(eventsOf(talk, 'source_final').map(textOfEvent));
  const said = count(speechOverMusic.spans.map(({ text }) => text));
  const seen = `it writes down ${written} of ${said} characters`;
  // Enough text is proof even if the conversation broke off later: 60 of 100 characters pass,
  // since half is enough.
  if (written >= HEARD_SHARE * said) return sight(true, seen);
  const reason = reasonOf(talk);
  // Too little text is a "no" if the conversation was whole, or if it ended because no speech was
  // noticed. Any other end may have cut the text short, so it stays open.
  return talk.isWhole || reportsNoSpeech(reason) ? sight(false, seen) : sight(null, reason || describeEnding(talk));
}

/** Nobody here can hear which one sounds better. */
export function japaneseReadings({ japanese }: Evidence, id: SpeechServiceId): Sight {
  const { voiceRate } = speechServices[id];
  const readings = japanese.map(({ explicitLanguage, talk }) => {
    // Adds up the sound of the whole conversation; zero means that nothing was read, and the
    // reason for the end takes its place.
    const length = talk.heard.reduce((sum, { audio }) => sum + soundMs(audio, voiceRate), 0);
    const seen = length > 0 ? `${seconds(length)} of sound` : reasonOf(talk) || describeEnding(talk);
    return {
      explicitLanguage,
      length,
      seen: `${seen} with \`${explicitLanguage}\``,
      isRefused: talk.heard.some(isRefusal),
    };
  });
  // Of all the languages tried, the one that the application sends for Japanese decides. The
  // others are only listed beside it.
  const ours = readings.find(
    ({ explicitLanguage }) => explicitLanguage === VOLCENGINE_TTS_EXPLICIT_LANGUAGES.get('ja'),
  );
  if (!ours) return NOT_SEEN;
  // Sound is a "yes" even after a refusal. Without sound, a refusal is a "no", and any other end
  // stays open.
  return sight(ours.length > 0 || (ours.isRefused ? false : null), readings.map(({ seen }) => seen).join(', '));
}

export function existing({ names: allNames }: Evidence, wanted: NameKind): Sight {
  const tried = allNames.filter(({ kind }) => kind === wanted);
  // The invented name is a control and not one of ours, so it must not count among the names that
  // exist.
  const known = tried.filter(({ name }) => name !== NO_SUCH_NAME);
  // This `wanted` is an outcome and hides the outer one, which is a kind.
  const those = (wanted: TriedName['outcome']) => known.filter(({ outcome }) => outcome === wanted);
  // Names and reasons are each listed once, so a reason shared by many names is not repeated.
  const describe = (names: readonly TriedName[]) =>
    `${list(names.map(({ name }) => name))} (${list(names.map(({ reason }) => reason))})`;
  const [refused, unclear] = [those('refused'), those('unclear')];
  const seen = [
    refused.length > 0 && `it refuses ${describe(refused)}`,
    unclear.length > 0 && `no clear answer for ${describe(unclear)}`,
  ].filter(Boolean);
  // One refused name is enough for a "no", whatever the others did. Unclear ones alone leave it
  // open.
  if (seen.length > 0) return sight(refused.length > 0 ? false : null, seen.join('; '));
  // A service that takes a name that does not exist proves nothing by taking ours. Refusals have
  // been dealt with before, as they do mean something.
  if (tried.some(({ name, outcome }) => name === NO_SUCH_NAME && outcome === 'taken'))
    return sight(null, `it also takes "${NO_SUCH_NAME}"`);
  return known.length > 0 ? sight(true, `all ${known.length}`) : NOT_SEEN;
}

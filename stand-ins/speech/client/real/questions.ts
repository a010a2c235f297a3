// What only a real service can tell, and what we assume until then.
import { FINISHES_WITHIN_MS, NOTICES_WITHIN_MS } from '../../../../desktop/ui/session/hearing/assumptions.ts';
import { ASKED_SILENCE_MS } from '../dialogues.ts';
import type { SpeechServiceId } from '../services.ts';
import { brokenOff, sentAnew } from './fluent-speech.ts';
import {
  afterSilence,
  answers,
  anyAnswer,
  appendedTexts,
  confirmedVoice,
  equalTimes,
  errors,
  existing,
  finish,
  firstSound,
  firstWord,
  growingTexts,
  hearsOverMusic,
  inSilence,
  japaneseReadings,
  lateness,
  linkedSources,
  lumps,
  newEvents,
  readableUsage,
  runningTotal,
  sourceFirst,
  speechEdges,
  turnDetection,
  voiceEnds,
  type Evidence,
  type Sight,
} from './observations.ts';
import { CHOSEN_VOICE, silence } from './speech.ts';

/**
 * One line of the report. `answersOf` picks the questions by `of`, calls `see` with the evidence
 * of that service, and copies the three texts into its answer.
 */
export interface Question {
  /**
   * Printed as it stands, and one text may be asked of several services, so the service is named
   * in a column of its own.
   */
  readonly question: string;
  /**
   * Only for the reader. `see` does not compare with this text but with limits of its own, so a
   * changed assumption has to be changed in both.
   */
  readonly assumed: string;
  /** Where we assume it, from the repository's root. */
  readonly file: string;
  /**
   * Services that are not named here are not asked, and the question does not appear among their
   * answers.
   */
  readonly of: readonly SpeechServiceId[];
  /**
   * Gets the evidence of one service and its id. Functions that treat all services alike simply
   * take no second parameter.
   */
  see(evidence: Evidence, id: SpeechServiceId): Sight;
}

/**
 * Kept as literals by `as const`, so that the ids still fit `SpeechServiceId` when they are used
 * in `of`.
 */
const translations = ['qwenTranslation', 'volcengineAst'] as const;
/**
 * The services that are asked how soon sound follows a text. The translation services are asked
 * about sound from the start of a sentence instead.
 */
const voices = ['qwenTts', 'seedTts'] as const;
/**
 * For questions that make sense whatever the service does: errors, unknown events and the pace of
 * sound.
 */
const all = [...translations, ...voices];

/**
 * These paths are only printed beside an answer that differs, and nothing here opens them. A file
 * that moves does not break anything visibly, so its path has to be changed here by hand.
 */
const HEARING = 'desktop/ui/session/hearing';
const SENTENCES = 'desktop/ui/session/sentences';
const EVENTS = 'desktop/ui/session/provider-events';
/**
 * Both questions about silence name this file.
 */
const RECOVERY = 'desktop/ui/session/connection/connection-recovery.ts';
/**
 * The two questions about `usage` share it, though they stand under different costs: one asks
 * whether it can be read, the other how it counts.
 */
const USAGE = 'desktop/src/membership/platform-route/usage.ts';
/**
 * Named for the voices and models of `qwenTts`; the voices of `seedTts` are listed elsewhere.
 */
const CONFIGS = 'desktop/src/shared/providers/provider-configs.ts';
const OUR_PACE = 'stand-ins/speech/answering/voice.ts';
/**
 * `each` makes a separate question of every entry, so that an answer that differs names the file
 * of the service concerned.
 */
const OUR_ANSWERS = {
  qwenTranslation: 'stand-ins/speech/qwen/qwen-translation.ts',
  volcengineAst: 'stand-ins/speech/volcengine/volcengine-ast.ts',
} as const;
/** The first is what every sale begins with, and the second what helps when that hears nobody. */
const DETECTORS = ['server_vad', 'speaker_detection'] as const;

/**
 * The keys also decide who is asked: `each` sets `of` from them. A service without an entry here
 * is not asked whether we find its translations.
 */
const PARSERS = {
  qwenTranslation: `${EVENTS}/qwen-event-parser.ts`,
  volcengineAst: `${EVENTS}/volcengine-event-parser.ts`,
} as const;

/**
 * The second path is used once more below, for the question about Japanese.
 */
const VOICE_LISTS = {
  qwenTts: CONFIGS,
  seedTts: 'desktop/src/shared/providers/provider-languages.ts',
} as const;

/** One question to several services, about which we assume something in a file for each. */
const each = (files: Partial<Record<SpeechServiceId, string>>, question: Omit<Question, 'file' | 'of'>) =>
  Object.entries(files).map(([id, file]): Question => ({ ...question, file, of: [id as SpeechServiceId] }));

/** By what it means for the sales when a service answers otherwise, the worst first. */
export const QUESTIONS = {
  'loses speech over music': DETECTORS.map((detector) => ({
    question: `Does \`${detector}\` hear speech over music?`,
    assumed: 'yes',
    file: `${EVENTS}/session-update.ts`,
    of: ['qwenTranslation'],
    // Binds the detector of this round, so the two questions read two different conversations of
    // `overMusic`.
    see: (evidence) => hearsOverMusic(evidence, detector),
  })),
  'stops every sale': [
    {
      question: 'Where does it confirm `server_vad`?',
      assumed: 'in `audio.input`, or at the top',
      file: `${EVENTS}/session-update.ts`,
      of: ['qwenTranslation'],
      see: turnDetection,
    },
    ...each(PARSERS, { question: 'Do we find a translation in what it says?', assumed: 'yes', see: anyAnswer }),
  ],
  'stops platform sales': [
    {
      question: 'Can the platform route read the tokens that are charged in `usage`?',
      assumed: 'yes',
      file: USAGE,
      of: ['qwenTranslation'],
      see: readableUsage,
    },
  ],
  'costs something': [
    {
      // If it counts each answer by itself, a platform session pays only for the longest one.
      question: 'Is `usage` the running total of the connection?',
      assumed: 'yes',
      file: USAGE,
      of: ['qwenTranslation'],
      see: runningTotal,
    },
    {
      question: 'Does it answer each sentence with words?',
      assumed: 'yes',
      file: `${HEARING}/untranslated-sentences.ts`,
      of: translations,
      see: answers,
    },
    {
      question: 'Does it translate what is said after two minutes of silence?',
      assumed: 'yes',
      file: `${HEARING}/assumptions.ts`,
      of: translations,
      see: afterSilence,
    },
    {
      question: 'Does it report errors?',
      assumed: 'none',
      file: `${EVENTS}/provider-error.ts`,
      of: all,
      see: errors,
    },
    ...each(VOICE_LISTS, {
      question: 'Does each of our voices exist?',
      assumed: 'yes',
      // Judges only the names that were tried as voices. Models are looked at in questions of
      // their own.
      see: (evidence) => existing(evidence, 'voice'),
    }),
    {
      question: 'Which voice does it confirm, and where?',
      assumed: `${CHOSEN_VOICE}, as we ask for it`,
      file: 'desktop/src/providers/qwen/qwen-protocol.ts',
      of: ['qwenTranslation'],
      see: confirmedVoice,
    },
    {
      question: 'Does each of our models exist?',
      assumed: 'yes',
      file: CONFIGS,
      of: ['qwenTts'],
      // The same function as for voices, told to look at models. Who is asked depends on `of`
      // alone.
      see: (evidence) => existing(evidence, 'model'),
    },
    {
      question: 'Do answers go on when the next sentence begins?',
      assumed: 'yes',
      file: `${EVENTS}/session-update.ts`,
      of: ['qwenTranslation'],
      see: brokenOff,
    },
    {
      question: 'Are answers that were broken off sent anew?',
      assumed: 'no',
      file: `${SENTENCES}/pairing/source-translation-relation-map.ts`,
      of: ['qwenTranslation'],
      see: sentAnew,
    },
    {
      question: 'Does it read Japanese with an English name in it?',
      assumed: 'yes, told `ja`',
      file: VOICE_LISTS.seedTts,
      of: ['seedTts'],
      see: japaneseReadings,
    },
    {
      question: 'Does it hear the first 0.3 s?',
      assumed: 'yes',
      file: 'desktop/ui/session/connection/audio-upload.ts',
      of: translations,
      see: firstWord,
    },
    {
      question: 'Does it say when speech begins and ends?',
      assumed: 'yes, for each sentence',
      file: `${HEARING}/speech-timeline.ts`,
      of: ['qwenTranslation'],
      see: speechEdges,
    },
    {
      question: 'How late is `speech_started`?',
      assumed: `up to ${NOTICES_WITHIN_MS / 1000} s`,
      file: `${HEARING}/assumptions.ts`,
      of: ['qwenTranslation'],
      // Measured from the start of a sentence. The limit is the constant that `assumed` prints, so
      // the two stay equal.
      see: (evidence) => lateness(evidence, 'startMs', NOTICES_WITHIN_MS, 'speech_started'),
    },
    {
      question: `How late is \`speech_stopped\`? (We ask for ${ASKED_SILENCE_MS / 1000} s of silence.)`,
      assumed: 'up to 1.8 s',
      file: `${HEARING}/speech-timeline.ts`,
      of: ['qwenTranslation'],
      // Measured from the end of a sentence, so the silence that we ask for passes first and one
      // second is allowed on top. The text in `assumed` is fixed and fits 800 ms: 800 + 1000 =
      // 1800. If `ASKED_SILENCE_MS` changes, it has to change with it.
      see: (evidence) => lateness(evidence, 'endMs', ASKED_SILENCE_MS + 1000, 'speech_stopped'),
    },
    ...each(OUR_ANSWERS, {
      question: 'How late is the first text, from the first sound of a sentence?',
      assumed: 'up to 5 s',
      // Whichever comes first counts. A service that sends no growing texts is therefore measured
      // by its whole sentences, and not passed over.
      see: (evidence) => lateness(evidence, 'startMs', 5000, 'translation_partial', 'translation_final'),
    }),
    ...each(OUR_ANSWERS, {
      question: 'How late is the first sound?',
      assumed: 'up to 5 s',
      // Has the same start and limit as the question about text, so the two answers can be
      // compared directly.
      see: (evidence) => lateness(evidence, 'startMs', 5000, 'audio'),
    }),
    {
      question: 'How late is the first sound, from the text?',
      assumed: 'up to 1 s',
      file: OUR_PACE,
      of: voices,
      see: firstSound,
    },
    {
      question: 'What happens in a minute of silence?',
      assumed: 'nothing that we use',
      file: RECOVERY,
      of: translations,
      // Counts from the start of the silence. `inSilence` itself leaves out the first 15 s, apart
      // from a connection that closes.
      see: (evidence) => inSilence(evidence, 0, 60_000),
    },
    {
      question: 'What happens in the second minute of silence?',
      assumed: 'nothing that we use',
      file: RECOVERY,
      of: translations,
      // Begins exactly where the first minute ends, so no event is counted twice. The end follows
      // the length of the recorded silence and not a number written here.
      see: (evidence) => inSilence(evidence, 60_000, silence.endMs - silence.startMs),
    },
    {
      question: 'What happens at `session.finish`?',
      assumed: `it answers within ${FINISHES_WITHIN_MS / 1000} s, we close`,
      file: `${HEARING}/assumptions.ts`,
      of: ['qwenTranslation'],
      // Here we are the ones who should close. If the service closes by itself after its answer,
      // the verdict is "DIFFERENT", however quick it was.
      see: (evidence) => finish(evidence, false),
    },
    {
      question: 'What happens when we finish the session?',
      assumed: `it answers within ${FINISHES_WITHIN_MS / 1000} s, and closes`,
      file: `${HEARING}/assumptions.ts`,
      of: ['volcengineAst'],
      // The opposite of the question before: the service should close, and one that leaves it to
      // us differs.
      see: (evidence) => finish(evidence, true),
    },
    {
      question: 'Does `previous_item_id` name the source of a translation?',
      assumed: 'always, or never',
      file: `${SENTENCES}/pairing/source-translation-relation-map.ts`,
      of: ['qwenTranslation'],
      see: linkedSources,
    },
    {
      question: 'Do the pieces of a growing text add up to the sentence?',
      assumed: 'yes',
      file: `${EVENTS}/volcengine-event-parser.ts`,
      of: ['volcengineAst'],
      see: appendedTexts,
    },
    {
      // If it is the last piece, every sentence is cut off.
      question: 'Is there sound in the event that is the end of a voice?',
      assumed: 'no',
      file: 'desktop/src/providers/gateway/relays/volcengine-events.ts',
      of: ['volcengineAst'],
      see: voiceEnds,
    },
    {
      // It may have come in place of one that we wait for.
      question: 'Does it send events that our stand-in does not?',
      assumed: 'none',
      file: 'stand-ins/speech',
      of: all,
      see: newEvents,
    },
  ],
  harmless: [
    {
      question: 'Do a sentence and its translation carry equal times?',
      assumed: 'yes',
      file: `${SENTENCES}/volcengine/timed-finals.ts`,
      of: ['volcengineAst'],
      see: equalTimes,
    },
    {
      question: 'Does the Chinese come before its translation?',
      assumed: 'yes',
      file: 'stand-ins/speech/qwen/qwen-turn.ts',
      of: ['qwenTranslation'],
      see: sourceFirst,
    },
    {
      question: 'Do growing texts come as `.delta` or as `.text`?',
      assumed: '.delta',
      file: 'stand-ins/speech/qwen/qwen-turn.ts',
      of: ['qwenTranslation'],
      see: growingTexts,
    },
    {
      question: "Does a sentence's sound come bit by bit, or in a lump?",
      assumed: 'bit by bit',
      file: OUR_PACE,
      of: all,
      see: lumps,
    },
    {
      question: 'Does each of our models exist, also the old ones?',
      assumed: 'yes',
      file: 'desktop/src/providers/qwen/qwen38-migration.ts',
      of: ['qwenTranslation'],
      // Asks the same as the question for `qwenTts`, but stands under "harmless". `see` knows
      // nothing of the cost; the place in this table alone decides it.
      see: (evidence) => existing(evidence, 'model'),
    },
  ],
} satisfies Record<string, readonly Question[]>;

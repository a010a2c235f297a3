// What only a real service can tell, and what we assume until then.
import { FINISHES_WITHIN_MS, NOTICES_WITHIN_MS } from '../../../../desktop/ui/session/hearing/assumptions.ts';
import { ASKED_SILENCE_MS } from '../dialogues.ts';
import type { SpeechServiceId } from '../services.ts';
import {
  afterSilence,
  answers,
  appendedTexts,
  equalTimes,
  errors,
  existing,
  finish,
  firstSound,
  firstWord,
  growingTexts,
  inSilence,
  lateness,
  linkedSources,
  lumps,
  newEvents,
  readableUsage,
  runningTotal,
  speechEdges,
  turnDetection,
  type Evidence,
  type Sight,
} from './observations.ts';
import { silence } from './speech.ts';

export interface Question {
  readonly question: string;
  readonly assumed: string;
  readonly of: readonly SpeechServiceId[];
  see(evidence: Evidence, id: SpeechServiceId): Sight;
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
    assumed: `up to ${NOTICES_WITHIN_MS / 1000} s`,
    of: ['qwenTranslation'],
    see: (evidence) => lateness(evidence, 'startMs', NOTICES_WITHIN_MS, 'speech_started'),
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
  { question: 'How late is the first sound, from the text?', assumed: 'up to 1 s', of: voices, see: firstSound },
  { question: "Does a sentence's sound come bit by bit, or in a lump?", assumed: 'bit by bit', of: all, see: lumps },
  {
    question: 'What happens in a minute of silence?',
    assumed: 'nothing',
    of: translations,
    see: (evidence) => inSilence(evidence, 0, 60_000),
  },
  {
    question: 'What happens in the second minute of silence?',
    assumed: 'nothing',
    of: translations,
    see: (evidence) => inSilence(evidence, 60_000, silence.endMs - silence.startMs),
  },
  { question: 'Does it translate what is said after that?', assumed: 'yes', of: translations, see: afterSilence },
  {
    question: 'What happens at `session.finish`?',
    assumed: `it answers within ${FINISHES_WITHIN_MS / 1000} s, we close`,
    of: ['qwenTranslation'],
    see: (evidence) => finish(evidence, false),
  },
  {
    question: 'What happens when we finish the session?',
    assumed: `it answers within ${FINISHES_WITHIN_MS / 1000} s, and closes`,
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

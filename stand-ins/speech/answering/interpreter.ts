// What both translation services do with the audio they hear, and when; each service only puts it into its own frames.
import { SerialQueue } from '../../../desktop/src/shared/async.ts';
import type { Sentence } from '../script.ts';
import type { Call } from '../server.ts';
import { createLevelGate, type Utterance } from './level-gate.ts';
import { atRate } from './sound.ts';
import { speak, type Mouth } from './voice.ts';

/** Partial texts grow in steps of this much speech; the translation is one step behind the source. */
const STEP_MS = 400;
const CHARACTERS_PER_STEP = 2;
const WORDS_PER_STEP = 1;
/** After the pause that ended the utterance, and again between the two finals. */
const FINAL_MS = 80;
/** After the utterance began, but never before its texts are final. */
const VOICE_MS = 3000;

export interface Span {
  readonly startMs: number;
  readonly endMs: number;
}

export interface TextWriter {
  partial(piece: string, before: string): void;
  final(span: Span): void;
}

/** One service's frames for one utterance. */
export interface Turn {
  started?(startMs: number): void;
  stopped?(endMs: number): void;
  readonly source: TextWriter;
  readonly translation: TextWriter;
  /** Absent when only text was asked for. */
  readonly voice?: Mouth & { readonly sampleRate: number; started?(): void };
  done?(span: Span): void;
}

/** Tells a text piece by piece. */
function reveal(pieces: readonly string[], writer: TextWriter) {
  let told = 0;
  function upTo(count: number): void {
    const next = Math.min(count, pieces.length);
    if (next <= told) return;
    writer.partial(pieces.slice(told, next).join(''), pieces.slice(0, told).join(''));
    told = next;
  }
  function finish(span: Span): void {
    upTo(pieces.length);
    writer.final(span);
  }
  return { upTo, finish };
}

export function createInterpreter(
  call: Pick<Call, 'line' | 'nextSentence'>,
  silenceMs: number,
  newTurn: (sentence: Sentence) => Turn,
  isQuiet?: (ms: number) => void,
) {
  const { line } = call;
  // The texts of the next sentence already flow while the voice of this one is still speaking.
  const writing = new SerialQueue();
  const saying = new SerialQueue();

  function answer(startMs: number): Utterance {
    const sentence = call.nextSentence();
    const turn = newTurn(sentence);
    const source = reveal(sentence.source.split(/(?:)/u), turn.source);
    const translation = reveal(sentence.translation.split(/(?= )/), turn.translation);
    void writing.run(() => turn.started?.(startMs));

    function writePartials(steps: number): void {
      source.upTo(steps * CHARACTERS_PER_STEP);
      translation.upTo((steps - 1) * WORDS_PER_STEP);
    }

    async function writeFinals(span: Span): Promise<void> {
      turn.stopped?.(span.endMs);
      for (const text of line.suffers('out-of-order') ? [translation, source] : [source, translation]) {
        await line.wait(FINAL_MS);
        text.finish(span);
      }
    }

    async function sayTranslation(due: Promise<unknown>, span: Span): Promise<void> {
      await due;
      if (turn.voice) {
        turn.voice.started?.();
        await speak(line, atRate(sentence.sound, turn.voice.sampleRate), turn.voice);
      }
      turn.done?.(span);
    }

    return {
      lasted(ms) {
        if (ms % STEP_MS === 0) void writing.run(() => writePartials(ms / STEP_MS));
      },
      ended(endMs, lastedMs) {
        const span = { startMs, endMs };
        const due = Promise.all([
          writing.run(() => writeFinals(span)),
          line.wait(turn.voice ? VOICE_MS - lastedMs : 0),
        ]);
        void saying.run(() => sayTranslation(due, span));
      },
    };
  }

  const gate = createLevelGate(silenceMs, answer, isQuiet);
  return {
    hear: gate.hear,
    /** Answers what is still open, then calls `finished`. */
    finish(finished: () => void): void {
      gate.flush();
      void saying.run(finished);
    },
  };
}

export type Interpreter = ReturnType<typeof createInterpreter>;

// What both translation services do with the audio they hear: each utterance gets its answer, one after the other. The
// text of the next one already flows while the voice of the last one is still speaking.
import { SerialQueue } from '../../../desktop/src/shared/async.ts';
import { createLevelGate, type GateOptions } from './level-gate.ts';

/** One service's answer to one utterance. */
export interface Turn {
  began(startMs: number): void;
  /** Somebody speaks on: this comes with every `stepMs` of speech. */
  grew(): void | Promise<void>;
  ended(endMs: number): void | Promise<void>;
}

export interface InterpreterOptions extends GateOptions {
  readonly stepMs: number;
}

/** Runs what is said aloud, and what has to follow it, in order. */
export type Say = (job: () => void | Promise<void>) => void;

export function createInterpreter({ stepMs, ...options }: InterpreterOptions, newTurn: (say: Say) => Turn) {
  const writing = new SerialQueue();
  const speaking = new SerialQueue();
  const say: Say = (job) => void speaking.run(job);

  const gate = createLevelGate(options, (startMs) => {
    const turn = newTurn(say);
    void writing.run(() => turn.began(startMs));
    return {
      lasted(ms) {
        if (ms % stepMs === 0) void writing.run(turn.grew);
      },
      ended: (endMs) => void writing.run(() => turn.ended(endMs)),
    };
  });

  return {
    hear: gate.hear,
    /** Answers what is still open, then calls `finished`. */
    finish(finished: () => void): void {
      gate.flush();
      void writing.run(() => say(finished));
    },
  };
}

export type Interpreter = ReturnType<typeof createInterpreter>;

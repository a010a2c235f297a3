// The guard around a recognition or an extraction: one at a time in the whole process, each with a time limit.
import type { Timers } from '../../shared/timers.ts';
import { asFailure, failure, type FailureKind } from './failures.ts';
import type { LocalAiManifest } from './manifest.ts';

/** What both operations are built around. */
export interface LocalAiContext {
  readonly manifest: LocalAiManifest;
  readonly timers: Timers;
}

type Phase = 'verifying-runtime' | 'ocr' | 'model-loading' | 'extracting';

export interface LocalAiOptions {
  readonly runtimeDir?: string;
  readonly signal?: AbortSignal;
  readonly onProgress?: (progress: { phase: Phase; completed: number; total: number }) => void;
}

export interface RunningOperation {
  /** Fires when the caller cancels or the time is up. Its reason is the operation's failure. */
  readonly signal: AbortSignal;
  readonly report: (phase: Phase, completed: number, total: number) => void;
}

interface OperationRules {
  readonly limitMs: number;
  readonly timers: Timers;
  /** For an error that has no code of the local AI. */
  readonly otherFailure: FailureKind;
}

let busy = false;

/** `work` must obey its signal, and must stop its program before it settles: the guard is held until then. */
export async function operation<Result>(
  { signal, onProgress }: LocalAiOptions,
  { limitMs, timers, otherFailure }: OperationRules,
  work: (running: RunningOperation) => Promise<Result>,
): Promise<Result> {
  if (busy) throw failure('BUSY');
  if (signal !== undefined && !(signal instanceof AbortSignal)) throw failure('INPUT_INVALID');
  if (signal?.aborted) throw failure('ABORTED');

  function report(phase: Phase, completed: number, total: number): void {
    try {
      onProgress?.({ phase, completed, total });
    } catch {
      // Showing progress is no reason to lose minutes of work.
    }
  }

  busy = true;
  const own = new AbortController();
  const cancel = () => own.abort(failure('ABORTED'));
  signal?.addEventListener('abort', cancel);
  const timer = timers.setTimer(() => own.abort(failure('TIMEOUT')), limitMs);
  try {
    return await work({ signal: own.signal, report });
  } catch (error) {
    // A killed program or an ended request is only the consequence of the cancellation.
    own.signal.throwIfAborted();
    throw asFailure(error, otherFailure);
  } finally {
    timers.clearTimer(timer);
    signal?.removeEventListener('abort', cancel);
    busy = false;
  }
}

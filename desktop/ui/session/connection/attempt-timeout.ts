// Gives each attempt to connect its time limit.
import { unlessAborted } from '../../../src/shared/async.ts';
import { systemTimers } from '../../../src/shared/timers.ts';
import { START_CANCELLED } from '../session-context.ts';

export const TRANSLATION_ATTEMPT_TIMEOUT_MS = 20_000;
export const ATTEMPT_TIMED_OUT = 'translation-attempt-timeout';

const abortFailure = ({ reason }: AbortSignal) => (reason instanceof Error ? reason : new Error(START_CANCELLED));

/** Runs one connection attempt, and fails as soon as the controller is aborted: by its owner, or by the time limit. */
export async function withAttemptTimeout<Result>(
  run: (signal: AbortSignal) => Promise<Result>,
  controller: AbortController,
  timers = systemTimers,
): Promise<Result> {
  const { signal } = controller;
  const timer = timers.setTimer(() => controller.abort(new Error(ATTEMPT_TIMED_OUT)), TRANSLATION_ATTEMPT_TIMEOUT_MS);
  async function attempt(): Promise<Result> {
    // Starts one microtask later, so that an owner who aborts at once never opens a socket.
    await Promise.resolve();
    signal.throwIfAborted();
    return run(signal);
  }
  try {
    return await unlessAborted(attempt, signal);
  } catch (error) {
    throw signal.aborted ? abortFailure(signal) : error;
  } finally {
    timers.clearTimer(timer);
  }
}

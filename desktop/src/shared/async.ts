// The ways of waiting that host and pages share: joining a running call, taking turns, and giving up in time.
import { codedError } from './errors.ts';
import { systemTimers, type Timers } from './timers.ts';

type Awaitable<Result> = Result | PromiseLike<Result>;

/** Calls `work` at once; what it throws becomes a rejection. */
const start = <Result>(work: () => Awaitable<Result>) => new Promise<Result>((resolve) => resolve(work()));

/** At most one call at a time: whoever comes while it runs gets the same promise. */
export class SingleFlight<Result> {
  #running: Promise<Result> | null = null;

  /** Set before the work begins, and null again before any caller resumes. */
  get running(): Promise<Result> | null {
    return this.#running;
  }

  /** Calls `work` at once, or joins the running call and never calls it. */
  run(work: () => Awaitable<Result>): Promise<Result> {
    if (this.#running) return this.#running;
    const { promise, resolve, reject } = Promise.withResolvers<Result>();
    this.#running = promise;
    start(work)
      .finally(() => (this.#running = null))
      .then(resolve, reject);
    return promise;
  }
}

/** Jobs that run one after another. A job must not wait for its own queue: it would wait for itself. */
export class SerialQueue {
  #idle: Promise<void> = Promise.resolve();

  /** A job never starts inside this call. Its failure goes to its own caller and holds up no later job. */
  run<Result>(job: () => Awaitable<Result>): Promise<Result> {
    const { promise: ended, resolve: end } = Promise.withResolvers<void>();
    const result = this.#idle.then(() => job()).finally(end);
    this.#idle = ended;
    return result;
  }

  /** Resolves when every job added so far has ended. Never fails. */
  idle(): Promise<void> {
    return this.#idle;
  }
}

/** Fails with the signal's reason as soon as it is aborted, also if `work` goes on. Once aborted, `work` is not called. */
export async function unlessAborted<Result>(work: () => Awaitable<Result>, signal: AbortSignal): Promise<Result> {
  signal.throwIfAborted();
  const aborted = Promise.withResolvers<never>();
  const onAbort = () => aborted.reject(signal.reason);
  signal.addEventListener('abort', onAbort);
  try {
    return await Promise.race([aborted.promise, start(work)]);
  } finally {
    signal.removeEventListener('abort', onAbort);
  }
}

/** The code of the error with which a deadline fails unless it is given another. */
export const TIMED_OUT = 'TIMED_OUT';

export interface Deadline {
  readonly timeoutMs: number;
  readonly timers?: Timers;
  /** The caller's way to give up earlier; the call then fails with the signal's reason. */
  readonly signal?: AbortSignal;
  readonly timeoutError?: () => Error;
}

/** Fails when the time is up or the caller gives up. Either also aborts the signal that `work` gets, so that it can stop. */
export async function withDeadline<Result>(
  work: (signal: AbortSignal) => Awaitable<Result>,
  { timeoutMs, timers = systemTimers, signal, timeoutError = () => codedError(TIMED_OUT) }: Deadline,
): Promise<Result> {
  signal?.throwIfAborted();
  const limit = new AbortController();
  const giveUp = () => limit.abort(signal?.reason);
  signal?.addEventListener('abort', giveUp);
  const timer = timers.setTimer(() => limit.abort(timeoutError()), timeoutMs);
  try {
    return await unlessAborted(() => work(limit.signal), limit.signal);
  } finally {
    timers.clearTimer(timer);
    signal?.removeEventListener('abort', giveUp);
  }
}

/** For a wait whose end is no failure: gives undefined when the time is up first. */
export async function waitAtMost<Result>(
  pending: Awaitable<Result>,
  timeoutMs: number,
  timers = systemTimers,
): Promise<Result | undefined> {
  const timeUp = Promise.withResolvers<undefined>();
  const timer = timers.setTimer(() => timeUp.resolve(undefined), timeoutMs);
  try {
    return await Promise.race([pending, timeUp.promise]);
  } finally {
    timers.clearTimer(timer);
  }
}

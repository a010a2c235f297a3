// The Qwen end of a relay: it keeps the page's messages while the socket opens, and retries a failed opening once.
import type { WebSocket } from 'ws';
import type { Log } from '../../../base/log.ts';
import type { EndpointPurpose } from '../../../shared/providers/provider-types.ts';
import { systemTimers, type Timer } from '../../../shared/timers.ts';
import { watchLine } from '../../line-watch.ts';
import { isOpen, monotonicMs, type Timing } from '../../provider-socket.ts';
import { explainRefusal } from '../../refusal.ts';
import { closeSocket, guarded, type Close } from '../sockets.ts';
import { totalLength } from './page-brake.ts';
import { createProviderSender } from './provider-sender.ts';
import {
  openingFailureCategoryOf,
  queuedQwenOpeningReplayUnsafe,
  shouldRetryQwenTranslationOpening,
} from './qwen-opening-retry.ts';

/**
 * The pause lies between the first socket's failure and the second dial. Texts from the page are
 * still accepted during it, but each must pass `requireReplayable` before it joins the queue.
 */
const RETRY_DELAY_MS = 200;

export interface QwenUpstreamOptions extends Timing {
  readonly kind: EndpointPurpose;
  /** Returns undefined if the page has disconnected. */
  readonly dial: () => WebSocket | undefined;
  readonly mayRetry: boolean;
  readonly log: Log;
  /** If it throws, the relay fails. */
  readonly onMessage: (data: Buffer, isBinary: boolean) => void;
  /** A text has left the socket's buffer. */
  readonly onSent: () => void;
  readonly onClose: (code: number, reason: Buffer) => void;
  readonly onFailure: (error: unknown) => void;
}

/**
 * One dial and what has come of it. `opened` and `answered` go into the retry decision, and the
 * object's identity tells whether an event still belongs to the socket in use.
 */
interface Attempt {
  readonly number: 1 | 2;
  readonly socket: WebSocket;
  readonly startedAt: number;
  readonly stopWatching: () => void;
  opened: boolean;
  answered: boolean;
}

export function createQwenUpstream(options: QwenUpstreamOptions) {
  const { log, onFailure, timers = systemTimers, now = monotonicMs } = options;
  // Texts in the order the page sent them, held until a socket opens. The queue outlives a failed
  // first attempt, which is how the second socket gets the same texts.
  const queue: string[] = [];
  /** Undefined between two attempts and after the end. Events of any other socket are ignored. */
  let current: Attempt | undefined;
  let retryTimer: Timer | undefined;
  // The sender asks for the socket through a function, so one sender serves both attempts and gets
  // none in the pause between them.
  const sender = createProviderSender(() => current?.socket, options.onSent);

  function dial(number: Attempt['number']): WebSocket | undefined {
    // Read before dialling, so the elapsed time in the retry log includes the dial itself.
    const startedAt = now();
    const socket = options.dial();
    if (!socket) return undefined;
    explainRefusal(socket, timers);
    const stopWatching = watchLine(socket, timers, now);
    const attempt = { number, socket, startedAt, stopWatching, opened: false, answered: false };
    // The comparison happens when the event fires, not when the listener is added. A late "close"
    // of the abandoned first socket is therefore dropped. Without that it would reach `onClose`
    // and end the relay while the retry waits. What a listener throws goes to `onFailure`.
    const whileCurrent = <Values extends unknown[]>(listener: (attempt: Attempt, ...values: Values) => void) =>
      guarded((...values: Values) => attempt === current && listener(attempt, ...values), onFailure);
    current = attempt;
    return socket
      .on('open', whileCurrent(handleOpen))
      .on('message', whileCurrent(handleMessage))
      .on('error', whileCurrent(handleError))
      .on('close', whileCurrent(handleClose));
  }

  function handleOpen(attempt: Attempt): void {
    attempt.opened = true;
    // `splice(0)` empties the queue before the first text is sent, so `waitingBytes` does not
    // count a text both here and in the sender. All of it runs inside the "open" event, so no
    // later text can overtake a queued one.
    queue.splice(0).forEach(sender.send);
    const openedAfterRetry = attempt.number > 1;
    log('connected', {
      outcome: 'connected',
      attempt: attempt.number,
      openedAfterRetry,
      providerResponseObserved: false,
    });
    if (openedAfterRetry) log('connect_retry_opened', { attempt: attempt.number });
  }

  function handleMessage(attempt: Attempt, data: Buffer, isBinary: boolean): void {
    // Must come before `answered` is set, so that only the first frame of the second socket is
    // logged.
    if (attempt.number > 1 && !attempt.answered) log('connect_retry_provider_response', { attempt: attempt.number });
    attempt.answered = true;
    options.onMessage(data, isBinary);
  }

  function handleClose(_attempt: Attempt, code: number, reason: Buffer): void {
    options.onClose(code, reason);
  }

  function handleError(attempt: Attempt, error: Error): void {
    // The whole queue is judged here, because texts that arrive during the first attempt are
    // queued without a check.
    const worthRetrying = shouldRetryQwenTranslationOpening({
      error,
      attempt: attempt.number,
      upstreamOpened: attempt.opened,
      providerResponseObserved: attempt.answered,
      queuedMessages: queue,
    });
    if (options.mayRetry && worthRetrying) scheduleRetry(attempt, error);
    else onFailure(error);
  }

  function scheduleRetry({ socket, startedAt }: Attempt, error: Error): void {
    const failedAt = now();
    // Cleared before `terminate`, so that `whileCurrent` ignores the events which ending the
    // socket still causes.
    current = undefined;
    // A dial at 1000 ms that fails at 1350 ms gives an `openingElapsedMs` of 350, and the second
    // dial follows at about 1550 ms.
    log('connect_retry_scheduled', {
      kind: options.kind,
      failedAttempt: 1,
      nextAttempt: 2,
      delayMs: RETRY_DELAY_MS,
      queuedMessageCount: queue.length,
      replayQueueSafe: true,
      providerResponseObserved: false,
      failureCategory: openingFailureCategoryOf(error),
      attemptStartedAtMonoMs: startedAt,
      attemptFailedAtMonoMs: failedAt,
      openingElapsedMs: failedAt - startedAt,
    });
    socket.terminate();
    retryTimer = timers.setTimer(guarded(retry, onFailure), RETRY_DELAY_MS);
  }

  function retry(): void {
    // Marks the pause as over. From here `send` recognises the retry by attempt number 2 instead
    // of by the timer.
    retryTimer = undefined;
    // When the page has gone, `dial` returns undefined. Then there is no second attempt, and none
    // is logged.
    if (dial(2))
      log('connect_retry_attempted', { attempt: 2, queuedMessageCount: queue.length, replayQueueSafe: true });
  }

  /** The queue was safe to replay when the retry began. This check keeps it safe until the second socket is open. */
  function requireReplayable(text: string): void {
    if (!queuedQwenOpeningReplayUnsafe([text])) return;
    // Without a current attempt the pause is still running. With one, the second socket is
    // connecting.
    const reason = current ? 'unsafe-message-during-attempt2-connecting' : 'unsafe-message-during-retry-backoff';
    // The refused text is not in the queue yet, hence the 1 added to the count.
    log('connect_retry_cancelled', { reason, queuedMessageCount: queue.length + 1 });
    throw new Error('千问连接重试等待期间收到不可安全重放的业务消息，本次会话已停止');
  }

  /** Throws for a text that a retry could not send again. */
  function send(text: string): void {
    if (current && isOpen(current.socket)) return sender.send(text);
    // In the first attempt neither condition holds and the text is queued unchecked. `handleError`
    // has already judged the queue by the time a retry waits, so a text that comes later must be
    // checked by itself.
    if (retryTimer !== undefined || (current?.number === 2 && !current.opened)) requireReplayable(text);
    queue.push(text);
  }

  function close(how: Close): void {
    const attempt = current;
    // Cleared first, so that the "close" event of a socket ended here is not reported through
    // `onClose` as the provider's doing.
    current = undefined;
    // Otherwise a relay that ends during the pause could still dial a second time.
    timers.clearTimer(retryTimer);
    attempt?.stopWatching();
    closeSocket(attempt?.socket, ...how);
  }

  // Covers both places where a text can wait: the queue before the opening and the sender after
  // it.
  const waitingBytes = () => totalLength(queue) + sender.waitingBytes();

  return Object.freeze({ open: () => dial(1), send, waitingBytes, close });
}

// The client of the gateway's voice socket: one request at a time, with time limits and a bounded reconnect.
import { errorMessage } from '../../../src/shared/errors.ts';
import { isSha256Hex } from '../../../src/shared/sha256.ts';
import { systemTimers, type Timer } from '../../../src/shared/timers.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import { guardCallbacks, type Notify } from '../playback/guarded-callbacks.ts';
import { TtsConnection, ttsCloses, type TtsClose } from './connection.ts';
import { QwenTtsRealtimeProtocol, type TtsSessionConfig, type TtsVoiceConfig } from './protocol.ts';
import { afterResponseEvent, awaitingResponse, responseViolation, type ResponseProgress } from './response-order.ts';
import type { TtsResponseEvent, TtsServerEvent } from './server-events.ts';
import {
  defaultLimits,
  SHORTEST_SILENCE_MS,
  type RealtimeTtsCallbacks,
  type RealtimeTtsOptions,
  type TtsConfigUpdate,
  type TtsStatus,
} from './session-options.ts';

/**
 * The one request whose response is awaited or arriving. It is dropped before its end or
 * interruption is told, so a listener finds the session without it.
 */
interface ActiveTtsRequest {
  readonly id: string;
  readonly submittedAtMs: number;
  /** Its text, if nothing had been said for long before it: the service may have ended the connection meanwhile. */
  readonly textAfterSilence: string | null;
  /**
   * Replaced as a whole after each valid event, and started afresh when the text is repeated on
   * another connection.
   */
  progress: ResponseProgress;
}

/**
 * The end of a connection takes one of three ways. A silent one is replaced at once by `#renew`,
 * an unexpected loss goes through `#closed` to a delayed and counted reconnect, and `#fail` or
 * `abort` stop until the owner calls `connect` again. In each case the old connection is abandoned
 * before another is opened, so events reach the session from one connection at a time.
 */
export class RealtimeTtsSession {
  readonly #options: Required<Omit<RealtimeTtsOptions, 'callbacks'>>;
  readonly #notify: Notify<RealtimeTtsCallbacks>;
  #config: TtsSessionConfig;
  /**
   * A changed configuration that waits for the next connection, because `#config` must keep
   * describing the present one.
   */
  #deferredConfig: TtsSessionConfig | null = null;
  #url = '';
  #status: TtsStatus = 'idle';
  #connection: TtsConnection | null = null;
  /**
   * Settles the promise of `connect`. It is kept after that, since settling a promise again has no
   * effect.
   */
  #connecting: { resolve(): void; reject(error: Error): void } | null = null;
  #request: ActiveTtsRequest | null = null;
  #refusedRequestId: string | undefined;
  /** What follows the end of the current connection. */
  #afterClose: 'reconnect' | 'restart' | 'end' = 'reconnect';
  /**
   * Set back by `connect` and by a completed response, but not by a handshake.
   */
  #reconnectAttempts = 0;
  #reconnectTimer: Timer | null = null;
  /**
   * Stays set for the life of this object, so a reconnect does not allow a second response of this
   * kind.
   */
  #serverResponseRegistered = false;
  /** When the present connection was ready, or has last ended a response. */
  #silentSinceMs = Infinity;
  /** A new connection is made in place of a silent one. */
  #isRenewal = false;
  /** Nobody is told of that, until it fails or takes long. */
  #isUnnoticed = false;

  constructor({ callbacks = {}, ...options }: RealtimeTtsOptions) {
    const { protocol = new QwenTtsRealtimeProtocol(), now = Date.now, timers = systemTimers } = options;
    // The resolved `protocol`, `now` and `timers` come last, because an option given as undefined
    // would otherwise overwrite its default.
    this.#options = { ...defaultLimits, ...options, protocol, now, timers };
    this.#config = protocol.validateConfig(options.config);
    this.#notify = guardCallbacks(callbacks, (_name, error) => callbacks.onError?.(errorMessage(error)));
  }

  /**
   * Can differ from the last status told through `onStatus`: while a silent connection is replaced
   * unnoticed, this returns `connecting` or `configuring`.
   */
  getStatus(): TtsStatus {
    return this.#status;
  }

  /** The last request whose text the service refused. */
  get refusedRequestId(): string | undefined {
    return this.#refusedRequestId;
  }

  /** Resolves when the session is first ready. */
  async connect(url: string): Promise<void> {
    if (!url) throw new Error('TTS WebSocket URL cannot be empty');
    if (!isOneOf(this.#status, ['idle', 'closed', 'failed'])) {
      throw new Error(`Cannot connect TTS session while ${this.#status}`);
    }
    this.#url = url;
    this.#reconnectAttempts = 0;
    // The promise is settled by `#receiveReady`, `#fail` or `abort`. Its function runs at once, so
    // `#connecting` is set before anything can fail, and an exception from `#open` rejects the
    // promise.
    return new Promise((resolve, reject) => {
      this.#connecting = { resolve, reject };
      this.#open('connecting');
    });
  }

  /**
   * `submittedAtMs` can be given so that a repeated text keeps its first time and the latency
   * includes the lost attempt.
   */
  synthesize(requestId: string, text: string, submittedAtMs = this.#options.now()): void {
    const connection = this.#readyConnection();
    if (!connection) throw new Error(`TTS session is not ready: ${this.#status}`);
    if (this.#request) throw new Error(`TTS request ${this.#request.id} is still active`);
    connection.send(this.#options.protocol.appendText(text));
    connection.send(this.#options.protocol.commitText());
    // The text is kept just after a long silence, since that is the one case in which it may be
    // sent again.
    this.#awaitResponse(connection, {
      id: requestId,
      submittedAtMs,
      textAfterSilence: this.#wasSilent ? text : null,
    });
  }

  /** Registers the one response that a platform's server speaks without being sent a text. */
  expectServerSynthesis(requestId: string, textSha256: string, submittedAtMs = this.#options.now()): void {
    // The request holds no text, so it cannot be repeated: a connection lost during it interrupts
    // it.
    const connection = this.#readyConnection();
    if (!connection || this.#request || this.#serverResponseRegistered || !requestId || !isSha256Hex(textSha256)) {
      throw new Error('Hosted opening response is not expected');
    }
    this.#serverResponseRegistered = true;
    this.#awaitResponse(connection, { id: requestId, submittedAtMs, textAfterSilence: null });
  }

  /** A server accepts one configuration per connection, so a change needs a new connection. */
  updateConfig(change: Partial<TtsVoiceConfig>): TtsConfigUpdate {
    const config = this.#options.protocol.validateConfig({ ...this.#config, ...change });
    // Both sides have been validated, so differences that validation removes, such as a trailing
    // blank in the voice, do not cost a connection.
    if (JSON.stringify(config) === JSON.stringify(this.#config)) return 'unchanged';
    this.#deferredConfig = config;
    // `#receiveResponse` sees the waiting configuration when the response is done and starts the
    // restart then.
    if (this.#request) return 'deferred_reconnect';
    this.#finishThen('restart');
    return 'requires_reconnect';
  }

  finish(): void {
    this.#finishThen('end');
  }

  abort(reason: string = ttsCloses.unwanted.reason): void {
    // Comes first, so that no event of the old connection and no reconnect timer can act on a
    // session that is being closed.
    this.#disconnect({ ...ttsCloses.unwanted, reason });
    this.#connecting?.reject(new Error(`TTS connection aborted: ${reason}`));
    this.#interrupt(reason);
    this.#setStatus('closed');
  }

  #open(status: 'connecting' | 'reconnecting', isRenewal = false): void {
    const { socketFactory, timers, protocol, connectTimeoutMs, unnoticedRenewalMs } = this.#options;
    // Also clears a waiting reconnect timer, which could otherwise open a second socket later.
    this.#disconnect(ttsCloses.unwanted);
    this.#isRenewal = this.#isUnnoticed = isRenewal;
    this.#afterClose = 'reconnect';
    // The type is written out because the callbacks refer to `connection` inside its own
    // initializer, where TypeScript cannot infer it.
    const connection: TtsConnection = new TtsConnection(socketFactory(this.#url), timers, {
      onMessage: (data) => this.#receive(connection, protocol.parseServerMessage(data)),
      onError: () => {
        // The close follows.
        if (!this.#endsSilence) this.#notify('onError', 'TTS connection failed');
      },
      onClose: (code, reason) => this.#closed(`connection_closed:${code}:${reason}`),
    });
    // Covers the whole way to `session_ready`, not just the opening of the socket, since
    // `#receiveReady` is what clears it.
    connection.setDeadline('handshake', connectTimeoutMs, () => {
      this.#giveUp('TTS connection timed out', ttsCloses.connectionTimeout);
    });
    // Telling the owner does not end the attempt. The status also ends the secrecy, so later
    // statuses are told, while `#isRenewal` stays and the text is still repeated.
    if (isRenewal) connection.setDeadline('renewal', unnoticedRenewalMs, () => this.#setStatus('reconnecting'));
    // Set before the status is told, so a listener that aborts on hearing it finds the connection
    // to abandon.
    this.#connection = connection;
    this.#setStatus(status);
  }

  #readyConnection(): TtsConnection | null {
    return this.#status === 'ready' && this.#connection?.isOpen ? this.#connection : null;
  }

  get #wasSilent(): boolean {
    // Before the first readiness the start is Infinity, which makes the difference negative
    // infinity and the answer false.
    return this.#options.now() - this.#silentSinceMs >= SHORTEST_SILENCE_MS;
  }

  /** What ends now is a silent connection. A text may have come too late for it, and nothing of that was heard yet. */
  get #endsSilence(): boolean {
    // A replacement that ends before it is ready is an ordinary loss, which keeps replacements
    // from chaining. An end that the owner asked for is no silence either.
    if (this.#isRenewal || this.#afterClose !== 'reconnect') return false;
    if (!this.#request) return this.#status === 'ready' && this.#wasSilent;
    return this.#request.textAfterSilence !== null && this.#request.progress.audioDeltaCount === 0;
  }

  #awaitResponse(connection: TtsConnection, request: Omit<ActiveTtsRequest, 'progress'>): void {
    this.#request = { ...request, progress: awaitingResponse };
    // Runs from the request to `response_done`. Audio does not extend it, so a response that
    // trickles on still ends.
    connection.setDeadline('synthesis', this.#options.synthesisTimeoutMs, () => {
      // `close` leaves the connection in place, so its close event still reaches `#closed`, which
      // then reconnects. `abandon` in `#disconnect` is for connections that must not be heard
      // again.
      connection.close(ttsCloses.synthesisTimeout);
      this.#interrupt('synthesis_timeout');
      this.#notify('onError', `TTS synthesis timed out for ${request.id}`);
    });
    this.#setStatus('synthesizing');
  }

  #receive(connection: TtsConnection, event: TtsServerEvent): void {
    // `#failOnViolation` can set this status while the connection is still held, so later frames
    // are dropped here.
    if (this.#status === 'failed') return;
    switch (event.type) {
      case 'ignored':
        return;
      case 'session_created':
        connection.send(this.#options.protocol.sessionUpdate(this.#config));
        return this.#setStatus('configuring');
      case 'session_ready':
        return this.#receiveReady(connection);
      case 'session_finished':
        return this.#receiveFinish(connection);
      case 'error':
        return this.#receiveError(event);
      case 'response_protocol_error':
        return this.#failOnViolation(connection, event.message);
      default:
        return this.#receiveResponse(connection, event);
    }
  }

  #receiveReady(connection: TtsConnection): void {
    connection.clearDeadline('handshake');
    connection.clearDeadline('renewal');
    this.#connecting?.resolve();
    this.#silentSinceMs = this.#options.now();
    // Must come before the repeat, because `synthesize` accepts a text just in this status.
    this.#setStatus('ready');
    if (this.#isRenewal) this.#repeatRequest();
    // Cleared after the repeat, so its `synthesizing` is not told a second time.
    this.#isRenewal = this.#isUnnoticed = false;
    this.#notify('onReady');
  }

  #repeatRequest(): void {
    const request = this.#request;
    this.#request = null;
    // The request was cleared above, or `synthesize` would refuse the text as a second one. The
    // silence has just been counted anew, so the repeated request keeps no text and is not
    // repeated again.
    if (request?.textAfterSilence) this.synthesize(request.id, request.textAfterSilence, request.submittedAtMs);
  }

  #receiveError({ message, refuses }: Extract<TtsServerEvent, { type: 'error' }>): void {
    // While a silent connection is replaced, the new one has not got the text yet.
    const refusesText = refuses === 'text' && this.#request !== null && !this.#isRenewal;
    // With no text under way, even an error that does not blame the connection leads to a
    // replacement if the silence was long enough. A refused account or text does not.
    if (refuses !== 'account' && !refusesText && this.#endsSilence) return this.#renew();
    if (refusesText) this.#refusedRequestId = this.#request?.id;
    this.#notify('onError', message);
    // The session fails now, but a later `connect` then starts with the changed configuration.
    this.#adoptDeferredConfig();
    this.#fail(message, ttsCloses.providerError);
  }

  #receiveResponse(connection: TtsConnection, event: TtsResponseEvent): void {
    const { completedIds } = connection;
    const rules = { ...this.#options.protocol.responseProtocolCapabilities(this.#url), completedIds };
    const violation = responseViolation(event, this.#request?.progress, rules);
    if (violation) {
      // An answer may also end as failed, or without a sound.
      if (event.type === 'response_done') this.#refusedRequestId = this.#request?.id;
      return this.#failOnViolation(connection, violation);
    }
    // Without a request `responseViolation` has reported a fault, so there is one here.
    const request = this.#request!;
    const requestId = request.id;
    // Updated before the callbacks, so a count of 1 marks the first audio.
    request.progress = afterResponseEvent(request.progress, event);
    if (event.type === 'audio') {
      if (request.progress.audioDeltaCount === 1) {
        // Kept at zero or above, because the clock may have been set back since the text was sent.
        const latencyMs = Math.max(0, Math.round(this.#options.now() - request.submittedAtMs));
        this.#notify('onFirstAudio', { requestId, latencyMs });
      }
      this.#notify('onAudio', { requestId, base64: event.base64 });
    } else if (event.type === 'response_done') {
      connection.clearDeadline('synthesis');
      // The set belongs to the connection, so another connection may use the same id again.
      completedIds.add(event.responseId!);
      this.#reconnectAttempts = 0;
      // Cleared before the callbacks, so the owner can send the next text from within
      // `onResponseDone`.
      this.#request = null;
      this.#silentSinceMs = this.#options.now();
      if (this.#deferredConfig) this.#finishThen('restart');
      else this.#setStatus('ready');
      this.#notify('onResponseDone', requestId);
    }
  }

  #receiveFinish(connection: TtsConnection): void {
    // Asked before the request is looked at, since a text may have crossed with the service's own
    // finish. It is then repeated and not reported as a violation.
    if (this.#endsSilence) return this.#renew();
    if (this.#request) return this.#failOnViolation(connection, 'session.finished arrived before response.done');
    if (this.#afterClose === 'reconnect') {
      return this.#failOnViolation(connection, 'session.finished arrived before the client finished the session');
    }
    this.#disconnect(ttsCloses.finished);
    this.#ended();
  }

  /** The close that follows is an unexpected one, so the session reconnects. */
  #failOnViolation(connection: TtsConnection, detail: string): void {
    // With a request running, a frame that breaks the rules is reported even after a silence,
    // because it may belong to the answer.
    if (!this.#request && this.#endsSilence) return this.#renew();
    const message = `TTS response protocol violation: ${detail}`;
    // Read before closing. An open connection brings a close event and with it the reconnect; one
    // that was not open is not waited for, and the session fails.
    const wasOpen = connection.isOpen;
    connection.close(ttsCloses.violation);
    this.#notify('onError', message);
    this.#interrupt(message);
    if (!wasOpen) this.#setStatus('failed');
  }

  #finishThen(afterClose: 'restart' | 'end'): void {
    this.#afterClose = afterClose;
    // With no open connection there is no server to confirm the finish, so what follows is done at
    // once.
    if (!this.#connection?.isOpen) return this.#ended();
    this.#connection.send(this.#options.protocol.finishSession());
    // Reuses the name `handshake`, as the wait for `session.finished` has the same length as the
    // one for readiness.
    this.#connection.setDeadline('handshake', this.#options.connectTimeoutMs, () => {
      this.#deferredConfig = null;
      this.#giveUp('TTS session finish timed out', ttsCloses.finishTimeout);
    });
    this.#setStatus('finishing');
  }

  #closed(reason: string): void {
    if (this.#endsSilence) return this.#renew();
    // Remembered before the interruption is told, because the owner may abort or connect again
    // inside that callback.
    const connection = this.#connection;
    this.#interrupt(reason, true);
    if (this.#connection !== connection) return; // The owner aborted on hearing of the interruption.
    if (this.#afterClose !== 'reconnect') return this.#ended();
    const { maxReconnectAttempts, reconnectDelayMs, timers } = this.#options;
    // With a limit of 2, the first and second loss start a timer and the third gives up.
    if (this.#reconnectAttempts >= maxReconnectAttempts) {
      return this.#giveUp(`TTS reconnect failed after ${this.#reconnectAttempts} attempts`, ttsCloses.unwanted);
    }
    this.#reconnectAttempts++;
    this.#reconnectTimer = timers.setTimer(() => this.#open('reconnecting'), reconnectDelayMs);
    this.#setStatus('reconnecting');
  }

  /** The running request is repeated on the new connection. */
  #renew(): void {
    // Opens at once and leaves `#reconnectAttempts` alone, since the end of an idle connection is
    // no failure.
    this.#open('connecting', true);
  }

  /** Handles a close that the owner asked for. */
  #ended(): void {
    if (this.#afterClose === 'end') return this.abort();
    this.#adoptDeferredConfig();
    // Before the first `connect` there is no URL, so a changed configuration is just adopted.
    if (this.#url) this.#open('reconnecting');
  }

  #adoptDeferredConfig(): void {
    this.#config = this.#deferredConfig ?? this.#config;
    this.#deferredConfig = null;
  }

  #giveUp(message: string, close: TtsClose): void {
    this.#fail(message, close);
    this.#notify('onError', message);
  }

  #fail(message: string, close: TtsClose): void {
    // Before the status changes, so that the close of this connection cannot start a reconnect.
    this.#disconnect(close);
    this.#connecting?.reject(new Error(message));
    this.#setStatus('failed');
    this.#interrupt(message);
  }

  #disconnect(close: TtsClose): void {
    this.#options.timers.clearTimer(this.#reconnectTimer);
    this.#connection?.abandon(close);
    this.#connection = null;
  }

  #interrupt(reason: string, connectionLost = false): void {
    const request = this.#request;
    // Cleared before the callback, so a request is interrupted at most once, also when the owner
    // aborts inside it.
    this.#request = null;
    if (request) this.#notify('onInterrupted', { requestId: request.id, reason, connectionLost });
  }

  #setStatus(status: TtsStatus): void {
    if (status === this.#status) return;
    this.#status = status;
    // These three statuses end the secrecy before the check below, so they are told even during a
    // quiet replacement.
    if (isOneOf(status, ['reconnecting', 'failed', 'closed'])) this.#isUnnoticed = false;
    if (!this.#isUnnoticed) this.#notify('onStatus', status);
  }
}

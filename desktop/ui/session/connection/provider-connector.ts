// Opens translation connections and listens to them: the first, each reconnect, and a replacement that takes over without a gap.
import type { PhraseMap } from '../../../src/shared/memory/term-phrases.ts';
import type { SocketClose } from '../../audio/text-socket.ts';
import type { ProviderHearing } from '../hearing/provider-hearing.ts';
import type { OutputGate } from '../output/output-gate.ts';
import { realtimeTranslationUrl } from '../routes/session-addresses.ts';
import type { MessageRouter } from '../sentences/message-router.ts';
import { START_CANCELLED, type SessionContext } from '../session-context.ts';
import type { SessionReadiness } from '../start/session-readiness.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import { ConnectionHandshake, type HandshakeEndReason } from './connection-handshake.ts';
import type { OnConnectionFault } from './fault-notices.ts';
import type { ProviderLink, ReadyConnection } from './provider-link.ts';
import { finishAndCloseReplacedSocket } from './retire-socket.ts';
import { TranslationSocket } from './translation-socket.ts';

/**
 * Applies only after a failed replacement. It bounds the wait for the new socket to close before
 * the failure is passed on.
 */
const REPLACEMENT_CLOSE_WAIT_MS = 2500;
/** The new connection must not hear the last syllable again. The next sentence cannot begin so soon. */
const SENTENCE_END_ERROR_MS = 200;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly ending: SessionEnding;
  readonly gate: OutputGate;
  readonly hearing: ProviderHearing;
  readonly link: ProviderLink;
  readonly onConnectionFault: OnConnectionFault;
  readonly readiness: SessionReadiness;
  readonly router: MessageRouter;
}

export interface Replacement {
  readonly phrases: PhraseMap;
  readonly handoffReason: 'correction' | 'proactive-rollover';
}

/**
 * A socket's frames go to its handshake until `#activate` makes it the link's own, and to the
 * router from then on. A first connection belongs to the link before it is ready; a replacement
 * does so only when it takes over.
 */
export class ProviderConnector {
  readonly #parts: Neighbours;
  #attempt: ConnectionHandshake | null = null;
  /**
   * Set only while `replace` is waiting, so that a pending replacement can be ended from outside.
   */
  #replacement: { readonly handshake: ConnectionHandshake; readonly termination: Promise<void> } | null = null;

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  /** For a session without a connection. Fails with a `ProviderHandshakeFailure` unless the session is stopping. */
  async connect(signal?: AbortSignal): Promise<void> {
    const { link } = this.#parts;
    signal?.throwIfAborted();
    const socket = this.#open();
    // The link holds the socket before it is ready, so a close during the handshake is recorded
    // too. Its generation is not accepted yet, so its output does not count.
    link.beginAttempt(socket);
    this.#attempt = new ConnectionHandshake(this.#parts, socket, {
      phase: 'initial-handshake',
      phrases: link.phrases,
      signal,
      commit: (connection, latencyMs) => this.#activate(connection, latencyMs, null),
    });
    this.#listen(socket, this.#attempt);
    await this.#attempt.completion;
  }

  /** The present connection goes on until the new one is ready, and also when that fails. */
  async replace({ phrases, handoffReason }: Replacement, isStillSafe: () => boolean): Promise<void> {
    const { ctx, ending, link } = this.#parts;
    // Remembered before the handshake, because the link may lose or change its socket while the
    // new one gets ready.
    const previous = link.socket;
    const socket = this.#open();
    const handshake = new ConnectionHandshake(this.#parts, socket, {
      phase: 'replacement-handshake',
      phrases,
      // A function, so that it judges the state at the time of asking. An old socket that is
      // closed, or is no longer the link's, cannot hand over, whatever `isStillSafe` says.
      refusal: () => {
        if (!previous?.isOpen || previous !== link.socket) return 'previous_session_unavailable';
        return isStillSafe() ? null : 'handoff_checkpoint_invalidated';
      },
      commit: (connection, latencyMs) => {
        // The takeover comes first. If it throws, the lines below are not reached and the old
        // socket is not retired. Retiring it is not awaited, so the new connection can work
        // meanwhile.
        const noteSound = this.#takeOver(connection, latencyMs, handoffReason);
        if (previous)
          void finishAndCloseReplacedSocket(ctx, previous, handoffReason, ending.signal).then(
            (isSound) => isSound && noteSound(),
          );
      },
    });
    // A failed handshake becomes a wait for the close, so this promise does not carry the failure.
    // After a success it resolves without waiting.
    const termination = handshake.completion.catch(async () => {
      if (await socket.waitForClose(REPLACEMENT_CLOSE_WAIT_MS)) return;
      ctx.events.record('provider.replacement_close_unconfirmed', { handoffReason });
    });
    this.#replacement = { handshake, termination };
    this.#listen(socket, handshake);
    await termination;
    this.#replacement = null;
    // Awaited a second time so that the caller gets the handshake's failure, by now with the
    // socket closed or waited for and the pending entry cleared.
    await handshake.completion;
  }

  abortActiveConnection(): void {
    this.#attempt?.end('session_stop');
  }

  /** `termination` resolves when the replacement's socket is closed, or was waited for long enough. */
  abortPendingReplacementConnection(
    reason: HandshakeEndReason,
  ): { aborted: boolean; termination: Promise<void> } | null {
    // Null means that no replacement is pending. While a failed one waits for its socket to close,
    // `aborted` is false, but `termination` can still be awaited.
    const pending = this.#replacement;
    return pending && { aborted: pending.handshake.end(reason), termination: pending.termination };
  }

  #open(): TranslationSocket {
    const { ctx, gate, link } = this.#parts;
    // Checked before a generation is issued, so a stopping session opens no socket.
    if (gate.stopping) throw new Error(START_CANCELLED);
    const generation = link.issueGeneration();
    const url = realtimeTranslationUrl(
      ctx.settings,
      generation,
      ctx.apiConnectionPlan.translation,
      ctx.socketTargets(),
    );
    return new TranslationSocket(ctx, url, generation);
  }

  #listen(own: TranslationSocket, handshake: ConnectionHandshake): void {
    const { gate, hearing, link, onConnectionFault, router } = this.#parts;
    // Asked anew at each event. In a first handshake the socket matches but its generation is not
    // accepted; after a takeover the old socket no longer matches.
    const isActive = () => link.socket === own && link.accepts(own.generation);
    own.socket.addEventListener('open', () => handshake.sendSessionUpdate());
    own.socket.addEventListener('message', ({ data }) => {
      if (gate.stopping || typeof data !== 'string') return;
      if (isActive()) router.handleProviderMessage(data, own.generation);
      else handshake.receive(data);
    });
    own.socket.addEventListener('error', () => {
      // While the handshake is pending, its failure reaches whoever awaits it, and reporting a
      // fault as well would announce the same loss twice.
      if (!handshake.end('socket_error') && isActive()) onConnectionFault();
    });
    own.socket.addEventListener('close', (close) => {
      // Recorded before the fault is reported, since the response to it may detach the socket and
      // this comparison would then fail. A replacement that closes before taking over is not
      // counted.
      if (link.socket === own) this.#recordClose(own, close);
      if (handshake.end('socket_closed_before_ready') || !isActive()) return;
      hearing.noteEnd();
      onConnectionFault();
    });
  }

  #recordClose({ generation }: TranslationSocket, { code, wasClean, reason }: SocketClose): void {
    const { ctx, link } = this.#parts;
    const record = link.lifecycle.recordActiveClose(ctx.now());
    ctx.events.record('provider.translation_socket_closed', {
      connectionGeneration: generation,
      closeCode: code,
      wasClean,
      reasonLength: reason.length,
      sessionAgeMs: record.sessionAgeMs,
      rapidCloseCount: record.rapidCloseCount,
    });
  }

  /** Returns what to call when the old connection turns out to have been sound. */
  #takeOver(connection: ReadyConnection, latencyMs: number, handoffReason: string): () => void {
    const { hearing, link, router } = this.#parts;
    const { speech } = link.lifecycle;
    // Taken before anything changes. If a later step throws, the previous connection is activated
    // again when its socket is still open, and otherwise the link is left without one.
    const restorePrevious = link.checkpoint();
    try {
      speech.close();
      speech.settleTranslated();
      // `settledMs` is read only after the speech is closed and settled. At 4000 the hearing is
      // confirmed up to 4200; at 0 nothing is confirmed.
      if (speech.settledMs > 0) hearing.confirm(speech.settledMs + SENTENCE_END_ERROR_MS);
      router.resetTranslationStream({ connectionLost: false });
      // Must precede `#activate`, which tells the hearing about the new connection.
      const noteSound = hearing.handOver();
      this.#activate(connection, latencyMs, handoffReason);
      return noteSound;
    } catch (error) {
      // The fence takes an older generation back: after 2 was issued, 1 can still be activated.
      restorePrevious();
      throw error;
    }
  }

  #activate(connection: ReadyConnection, latencyMs: number, handoffReason: string | null): void {
    const { ctx, hearing, link, readiness } = this.#parts;
    const { events, settings, window, requestedSilenceMs: requestedMs } = ctx;
    const connectionGeneration = connection.socket.generation;
    // From here on the socket's frames go to the router, and its errors and close count as faults
    // of the session.
    link.activate(connection);
    hearing.noteConnected(connection);
    window.noteMaterialsSubmitted(ctx.memoryContext);
    if (ctx.provider === 'qwen') {
      const actualMs = connection.qwenSilenceDurationMs;
      // With 500 requested, an actual 500 is confirmed, while 800 or null is not.
      const confirmed = actualMs === requestedMs;
      events.record('qwen.server_vad_silence_confirmation', { connectionGeneration, requestedMs, actualMs, confirmed });
    }
    window.showMetric('metricSession', `${latencyMs} ms`);
    events.record('provider.session_ready', {
      connectionGeneration,
      latencyMs,
      outputMode: settings.outputMode,
      automaticCorrectionHandoff: handoffReason === 'correction',
      handoffReason,
      phraseCount: Object.keys(connection.phrases).length,
    });
    if (ctx.provider === 'qwen' && settings.prewarmConnection) {
      const profile = settings.latencyStrategyProfile;
      events.record('qwen.prewarm.live_translate_ready', {
        latencyMs,
        profile,
        ttsDualSessionReady: ctx.splitTtsEnabled,
      });
    }
    readiness.render();
  }
}

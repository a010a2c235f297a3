// Ends a session: the input is sealed at once, what was said is finished or dropped, and everything is released.
import { isCutOffReason } from '../../messages/session-stop.ts';
import type { ProviderConnector } from '../connection/provider-connector.ts';
import type { TranslationHealth } from '../diagnostics/translation-health.ts';
import type { TranslationProgress } from '../diagnostics/translation-progress.ts';
import type { MicrophoneTailSnapshot } from '../input/capture-branch.ts';
import type { ChunkHandler } from '../input/chunk-handler.ts';
import type { InputStopLifecycle } from '../input/input-stop-lifecycle.ts';
import type { MicrophoneRecovery } from '../input/microphone-recovery.ts';
import type { AudioOutput } from '../output/audio-output.ts';
import { drainTranslationOnStop, type DrainedParts } from './drain-translation.ts';
import type { SessionEnding } from './session-ending.ts';
import { stopReport, type ReportedParts } from './stop-report.ts';

/**
 * The longest that `#closeSocket` waits for the socket to confirm its close. After that the stop
 * goes on and records the close as unconfirmed.
 */
const SOCKET_CLOSE_WAIT_MS = 1200;

/** "wallet": nothing more is translated, but what has been paid for is still played. */
type StopMode = 'drain' | 'discard' | 'wallet';

/**
 * Covers what `drainTranslationOnStop` and `stopReport` need as well, so that `#parts` can be
 * handed to both whole.
 */
interface Neighbours extends DrainedParts, ReportedParts {
  readonly chunks: ChunkHandler;
  readonly connector: ProviderConnector;
  readonly ending: SessionEnding;
  readonly health: TranslationHealth;
  readonly input: InputStopLifecycle;
  readonly microphoneRecovery: MicrophoneRecovery;
  readonly output: AudioOutput;
  readonly progress: TranslationProgress;
}

/**
 * What `#sealInput` hands on to `#finish`. The tail may be a value or a promise, as `#finish`
 * awaits it either way.
 */
interface SealedInput {
  readonly tail: MicrophoneTailSnapshot | Promise<MicrophoneTailSnapshot>;
  /** The host's reply to the record of the stop. It pairs that with the close only if it sees them in this order. */
  readonly stopRecorded: Promise<unknown>;
  /**
   * Undefined when no replacement connection was pending. Awaiting it then holds nothing up.
   */
  readonly replacementEnded?: Promise<void>;
}

/**
 * A cut-off reason wins even over `discard`, so audio already paid for is not dropped by that
 * flag. Of the rest, "rehearsal_" reasons discard, and a plain "user" without the flag drains.
 */
function modeOf(reason: string, discard: boolean): StopMode {
  if (isCutOffReason(reason)) return 'wallet';
  return discard || reason.startsWith('rehearsal_') ? 'discard' : 'drain';
}

export class SessionStop {
  readonly #parts: Neighbours;
  /**
   * Set when the input is sealed and not reset afterwards. It lets a later stop cut the audio that
   * a wallet stop left playing.
   */
  #playingPaidAudio = false;

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  /**
   * The first call decides the mode for the whole stop. A later one can only shorten it: it ends
   * an active drain and, unless its own reason is a cut-off too, silences the paid audio. Its
   * reason goes into the joined event, not into the final report.
   */
  stop(reason: string, { discard = false } = {}): Promise<void> {
    const { ctx, input } = this.#parts;
    const mode = modeOf(reason, discard);
    if (input.stopping) {
      this.finishStopImmediately();
      if (mode !== 'wallet') this.interruptWalletAudioDrain();
      ctx.events.record('session.renderer_stop_joined', { reason });
    }
    return input.stop(
      () => this.#sealInput(mode),
      (sealed, generation) => this.#finish(reason, mode, sealed, generation),
    );
  }

  /**
   * Does nothing without an active drain, so a discarding or wallet stop is left as it is.
   * Otherwise the drain resolves with "user_immediate", and `#finish` goes on from its wait to
   * release the rest.
   */
  finishStopImmediately(): void {
    const { drain } = this.#parts.ending;
    if (!drain?.active) return;
    drain.immediately();
    this.#sealOutput();
    this.#stopVoices();
    this.#parts.link.socket?.close();
  }

  interruptWalletAudioDrain(): void {
    if (this.#playingPaidAudio) this.#stopVoices();
  }

  #sealInput(mode: StopMode): SealedInput {
    const {
      ctx,
      analysis,
      connector,
      ending,
      health,
      hearing,
      link,
      microphone,
      microphoneRecovery,
      progress,
      recovery,
      upload,
    } = this.#parts;
    // Asked before anything is closed, so that the record of the stop comes ahead of the close.
    // `allSettled` keeps a failed request from failing the stop, and at generation 0 there is
    // nothing to ask, so it settles at once.
    const request = { connectionGeneration: link.generation, requestedAtMonotonicMs: Math.round(ctx.now()) };
    const stopRecorded = Promise.allSettled([
      link.generation > 0 && ctx.events.ask('session.renderer_stop_requested', request),
    ]);
    ending.begin();
    this.#playingPaidAudio = mode === 'wallet';
    health.stopSampling();
    progress.stop();
    if (mode === 'drain') {
      // The drain's time limit starts here, not in `#finish`, so waiting for the microphone's tail
      // counts towards it. The figures are functions because the drain reads them again later,
      // when its limits run out or it ends.
      const drain = ending.beginDrain(ctx, {
        owesSpeech: () => hearing.owesVoice,
        delivered: () => progress.delivered,
        unheard: () => progress.unheard,
      });
      ctx.events.record('provider.stop_drain_started', { reconnecting: link.reconnecting });
      if (!link.everReady || recovery.paused) drain.notConnected();
    }
    // Without a drain, or with one that `notConnected` has just ended, nothing more is awaited
    // from the provider. An active drain needs the output open until `#finish` has its result.
    if (!ending.drain?.active) this.#sealOutput();
    upload.stopTimers();
    microphoneRecovery.cancel();
    const replacementEnded = connector.abortPendingReplacementConnection('session_stop')?.termination;
    analysis.endBurst('session_stop');
    return {
      tail: mode === 'drain' ? microphone.sealAndTakeTail() : microphone.discard(),
      stopRecorded,
      replacementEnded,
    };
  }

  /** From here on no provider message counts, no recovery starts, and queued speech and subtitles are dropped. */
  #sealOutput(): void {
    // Can run twice in one stop, for instance here after `notConnected` and again in `#finish`, so
    // each of these calls has to bear repetition.
    const { connector, gate, recovery, router, upload } = this.#parts;
    gate.seal();
    recovery.pause();
    connector.abortActiveConnection();
    upload.close();
    router.stream.end();
  }

  async #finish(reason: string, mode: StopMode, sealed: SealedInput, sealedInputGeneration: number): Promise<void> {
    const { ctx, ending, link, output, providerVoice, router, separateVoice, subtitles } = this.#parts;
    const voices = mode === 'wallet' ? [separateVoice.player, providerVoice.player] : [];
    // Asked for before the first `await`, but awaited only after the socket is closed, so the paid
    // audio plays on while the connection goes. A missing player adds nothing to the list, and in
    // the other modes the list is empty.
    const paidAudioPlayed = Promise.all(voices.flatMap((player) => player?.drainCurrentReceivedAudio() ?? []));
    const tail = await sealed.tail;
    // The tail has to go out before the drain is worked through, or the last words would come
    // behind the provider's finish.
    const failedInputTailChunks = this.#sendTail(tail, sealedInputGeneration);
    // Tests that there is a drain, not that it is active: one that ended while sealing still has
    // its result recorded.
    if (ending.drain) {
      const result = await drainTranslationOnStop(this.#parts, ending.drain);
      this.#sealOutput();
      ctx.events.record('provider.stop_drain_finished', result);
    }
    if (mode !== 'wallet') this.#stopVoices();
    void router.closeHistory();
    await sealed.replacementEnded;
    await this.#closeSocket(sealed.stopRecorded);
    // Voices stop and the output closes after this wait, since either would cut the paid audio.
    await paidAudioPlayed;
    this.#stopVoices();
    await output.close();

    link.detach();
    subtitles.clearOverlay();
    ctx.window.showMicrophoneLevel(0);
    ctx.window.showMicrophoneStatus('已停止', '没有活动收音设备');
    const facts = {
      reason,
      discarded: mode !== 'drain',
      sealedInputGeneration,
      flushedInputChunks: tail.chunks.length,
      failedInputTailChunks,
    };
    ctx.events.record('session.renderer_stopped', stopReport(this.#parts, facts));
  }

  /** Returns the number of chunks that failed. */
  #sendTail({ chunks: tail, finalPartialChunkPadded }: MicrophoneTailSnapshot, sealedInputGeneration: number): number {
    const { ctx, chunks } = this.#parts;
    if (tail.length === 0) return 0;
    let drainFailedChunks = 0;
    for (const { pcm, capturedAtMs } of tail) {
      // A chunk that fails does not hold back those after it. Of 10 chunks with one failure, 10
      // count as flushed, 9 as processed and 1 as failed.
      try {
        chunks.handlePcmChunk(pcm, capturedAtMs);
      } catch {
        drainFailedChunks++;
        ctx.events.record('audio.input_tail_chunk_dropped');
      }
    }
    const counts = { flushedChunks: tail.length, processedChunks: tail.length - drainFailedChunks, drainFailedChunks };
    ctx.events.record('audio.input_tail_flushed', { ...counts, finalPartialChunkPadded, sealedInputGeneration });
    return drainFailedChunks;
  }

  /** Qwen does not close after its "session.finished", so the page always does. */
  async #closeSocket(stopRecorded: Promise<unknown>): Promise<void> {
    const { ctx, link } = this.#parts;
    const { socket, generation: connectionGeneration } = link;
    if (!socket) return;
    await stopRecorded;
    // The wait begins before `close` is called, so a close that comes at once is not missed. The
    // recording of the request below uses up part of the same 1200 ms.
    const closed = socket.waitForClose(SOCKET_CLOSE_WAIT_MS);
    if (!socket.isClosed && connectionGeneration > 0) await socket.recordCloseRequested();
    socket.close();
    if (!(await closed)) ctx.events.record('provider.translation_socket_close_unconfirmed', { connectionGeneration });
  }

  #stopVoices(): void {
    this.#parts.separateVoice.stop();
    this.#parts.providerVoice.stop();
  }
}

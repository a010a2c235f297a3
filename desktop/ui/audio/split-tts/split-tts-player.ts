// Speaks the translation with a separate voice, sentence by sentence, and shows each cue while its voice plays.
import { collapseWhitespace } from '../../../src/shared/text.ts';
import { sleep, systemTimers, type Timers } from '../../../src/shared/timers.ts';
import type { TtsVoiceConfig } from '../realtime-tts/protocol.ts';
import type { TtsConfigUpdate } from '../realtime-tts/session-options.ts';
import type { SpeechItem } from '../speech-core/speech-item.ts';
import type { AdmissionResult } from './admission.ts';
import { Drains } from './drains.ts';
import type {
  SplitTtsCallbacks,
  SplitTtsPlayerConfig,
  SplitTtsSnapshot,
  SpokenCue,
  SubtitleFallbackCue,
} from './player-options.ts';
import { VoicePipeline } from './voice-pipeline.ts';

const POLL_INTERVAL_MS = 50;
const STOP_REASON = 'player_stopped';

export class SplitTtsPlayer {
  readonly #pipeline: VoicePipeline;
  readonly #drains: Drains;
  readonly #timers: Timers;
  #stopped = false;

  constructor(callbacks: SplitTtsCallbacks, config: SplitTtsPlayerConfig = {}) {
    this.#timers = config.timers ?? systemTimers;
    this.#pipeline = new VoicePipeline(callbacks, config, () => {
      this.#drains.settleIfPlayedOut();
      this.#pipeline.notify('onSnapshot', this.#snapshot());
    });
    this.#drains = new Drains(this.#pipeline, this.#timers);
  }

  /** The length of the audio at hand, or the time from the next cue's release to the newest one's if that is longer. */
  unheardMs(newestReleasedAtMs: number): number {
    const { ledger, line } = this.#pipeline;
    const next = ledger.cues.find(({ id }) => id !== ledger.playing?.id);
    return Math.max(line.queuedAudioMs, next ? newestReleasedAtMs - next.createdAtMs : 0);
  }

  /** Resolves when the voice is ready. Sentences may be queued before. */
  connect(url: string): Promise<void> {
    return this.#pipeline.connect(url);
  }

  enqueue(text: string, sourceText = ''): SpeechItem | null {
    return this.enqueueBatch([{ text, sourceText }])?.[0] ?? null;
  }

  /** Never waits. Null when the sentence was refused, and also when it was deferred and will still be spoken. */
  enqueueBatch(cues: readonly SpokenCue[], structuralKey?: string): SpeechItem[] | null {
    const items = this.#pipeline.admission.offer({ cues, structuralKey });
    return items?.length ? this.#advanceAndReturn(items) : null;
  }

  /** For what `drainUnplayedForSubtitleFallback` of another player has returned. It is never refused. */
  readmitBatch(cues: readonly SpokenCue[], structuralKey?: string): void {
    this.#advanceAndReturn(this.#pipeline.admission.readmit({ cues, structuralKey }));
  }

  /** Waits while both the queue and the list of deferred sentences are full. */
  enqueueBatchWhenCapacityAvailable(
    cues: readonly SpokenCue[],
    stillValid = () => true,
    structuralKey?: string,
  ): Promise<AdmissionResult> {
    return this.#advanceAndReturn(this.#pipeline.admission.offerWhenPossible({ cues, structuralKey }, stillValid));
  }

  /** Refuses every waiting caller. Returns the number of deferred sentences that it discarded. */
  cancelPendingAdmissions({ discardDeferred = false } = {}): number {
    return this.#advanceAndReturn(this.#drains.cancelAdmissions(discardDeferred));
  }

  /** For a source sentence that arrives after its translation; it fills only cues that have none. */
  bindSourceText(structuralKey: string, rawSourceText: string): void {
    const sourceText = collapseWhitespace(rawSourceText);
    if (!structuralKey || !sourceText) return;
    this.#pipeline.admission.bindSourceText(structuralKey, sourceText);
    this.#pipeline.ledger.bindSourceText(structuralKey, sourceText);
  }

  cancelUnplayedBySource(structuralKey: string, reason = 'provider_source_relation_conflict') {
    return this.#advanceAndReturn(this.#drains.cancelBySource(structuralKey, reason));
  }

  /** For a lost connection, on whose successor these sentences come again whole. Even one that is being heard ends. */
  withdrawUnfinished(structuralKeys: readonly string[]): void {
    this.#advanceAndReturn(this.#drains.withdraw(structuralKeys));
  }

  flushPendingForAcousticRecovery(reason = 'acoustic_recovery') {
    return this.#advanceAndReturn(this.#drains.flush(reason));
  }

  drainCurrentReceivedAudio(): Promise<void> {
    return this.#advanceAndReturn(this.#drains.playReceivedAudio(() => this.stop()));
  }

  drainUnplayedForSubtitleFallback(reason = 'tts_terminal_failure'): SubtitleFallbackCue[] {
    return this.#advanceAndReturn(this.#drains.takeUnplayed(reason));
  }

  requestSubtitleOnlyAfterCurrent(reason = 'severe_backlog') {
    return this.#advanceAndReturn(this.#drains.subtitleOnlyAfterCurrent(reason));
  }

  requestSubtitleOnlyAfterExistingQueue() {
    return this.#advanceAndReturn(this.#drains.subtitleOnlyAfterExistingQueue());
  }

  updateSynthesisConfig(change: Partial<TtsVoiceConfig>): TtsConfigUpdate {
    const { client, pump } = this.#pipeline;
    if (!client) throw new Error('独立发声尚未连接');
    pump.forgetPace();
    return client.updateConfig(change);
  }

  /** Resolves to false on a time-out. With a time-out of 0 it reports the current state. */
  waitForIdle(timeoutMs = 10_000): Promise<boolean> {
    const { ledger, pump } = this.#pipeline;
    // Deferred sentences need no separate check: they move into the ledger as soon as there is room.
    return this.#poll(timeoutMs, () => (ledger.cues.length === 0 && !pump.currentCue) || undefined);
  }

  waitForPlaybackIdle(timeoutMs?: number): Promise<boolean> {
    return this.waitForIdle(timeoutMs);
  }

  waitForServerOpeningPlayed(timeoutMs = 45_000): Promise<boolean> {
    const { opening, admission, ledger } = this.#pipeline;
    return this.#poll(timeoutMs, () => {
      if (!opening || opening.state === 'failed' || !admission.accepting) return false;
      if (opening.state === 'completed') return this.#pipeline.isOutputRunning || undefined;
      return ledger.has(opening.itemId) ? undefined : false;
    });
  }

  /** A stopped player cannot be restarted: the owner creates a new one. */
  stop(): void {
    if (this.#stopped) return;
    this.#stopped = true;
    const pipeline = this.#pipeline;
    pipeline.admission.close();
    pipeline.admission.discardDeferred();
    pipeline.ledger.clear(STOP_REASON);
    pipeline.line.cancelAll();
    pipeline.abortClient(STOP_REASON);
    pipeline.closeOutput();
    pipeline.advance();
  }

  #advanceAndReturn<Result>(result: Result): Result {
    this.#pipeline.advance();
    return result;
  }

  /** Calls `check` until it returns a boolean. Resolves to false on a time-out. */
  async #poll(timeoutMs: number, check: () => boolean | undefined): Promise<boolean> {
    const { now } = this.#pipeline;
    const deadline = now() + timeoutMs;
    for (;;) {
      const answer = check();
      if (answer !== undefined || now() >= deadline) return answer ?? false;
      await sleep(POLL_INTERVAL_MS, this.#timers);
    }
  }

  #snapshot(): SplitTtsSnapshot {
    const { ledger, line, pump, pendingBatches, now } = this.#pipeline;
    const { playing, cues } = ledger;
    return {
      pendingItems: pendingBatches,
      queuedAudioMs: line.queuedAudioMs,
      oldestPendingAgeMs: cues[0] ? Math.round(now() - cues[0].createdAtMs) : 0,
      droppedItems: this.#drains.droppedParentBatches,
      currentText: (playing ?? pump.currentCue)?.text ?? '',
      activePlayback: playing !== undefined,
      scheduledSourceCount: line.scheduledSourceCount,
      pendingChunkCount: line.pendingChunkCount,
      protectedParentBatches: ledger.protectedBatchCount,
      subtitleOnlyReady: this.#drains.isSubtitleOnlyReady,
    };
  }
}

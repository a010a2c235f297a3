// Keeps the separate voice connected. Its sentences wait for its return; when it stays away, they become subtitles.
import { errorMessage } from '../../../../src/shared/errors.ts';
import type { TtsStatus } from '../../../audio/realtime-tts/session-options.ts';
import type { SplitTtsSnapshot, SpokenCue, SubtitleFallbackCue } from '../../../audio/split-tts/player-options.ts';
import { SplitTtsPlayer } from '../../../audio/split-tts/split-tts-player.ts';
import { LIVE_NOTICES } from '../../../messages/live-notices.ts';
import type { ProviderLink } from '../../connection/provider-link.ts';
import type { FirstLatencies } from '../../diagnostics/first-latencies.ts';
import type { TranslationProgress } from '../../diagnostics/translation-progress.ts';
import { elapsedMs } from '../../events/rounding.ts';
import { ExpeditableWait } from '../../expeditable-wait.ts';
import type { EchoGuard } from '../../input/echo-guard.ts';
import { isOwnKeyRefusal } from '../../provider-events/provider-error.ts';
import { ttsStreamUrl } from '../../routes/session-addresses.ts';
import { START_CANCELLED, type SessionContext } from '../../session-context.ts';
import { delayForAttempt, SPLIT_TTS_RECOVERY_DELAYS_MS } from '../../session-policy.ts';
import type { SessionEnding } from '../../stop/session-ending.ts';
import type { AudioOutput } from '../audio-output.ts';
import type { OutputGate } from '../output-gate.ts';
import type { SubtitleOutput } from '../subtitle-output.ts';
import { MAX_CUES, reportingCallbacks, separateVoiceConfig } from './separate-voice-setup.ts';

const PLAYBACK_END_WAIT_MS = 30_000;
const TERMINAL_FAILURE = 'tts_terminal_failure';
const EMPTY_QUEUE = { pendingItems: 0, pendingChunkCount: 0, scheduledSourceCount: 0, activePlayback: false };

/** How many failures in a row its sentences wait out, while the translation's line is up. */
const MOST_FAILURES = 2;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly echo: EchoGuard;
  readonly ending: SessionEnding;
  readonly gate: OutputGate;
  readonly latencies: FirstLatencies;
  readonly link: ProviderLink;
  readonly onReadinessChanged: () => void;
  readonly output: AudioOutput;
  readonly progress: TranslationProgress;
  readonly subtitles: SubtitleOutput;
}

/** In as few batches as possible, because the voice's queue holds only so many. */
function sentencesOf(cues: readonly SubtitleFallbackCue[]) {
  const sentences: [structuralKey: string | undefined, cues: SpokenCue[]][] = [];
  for (const { structuralKey, ...cue } of cues) {
    const last = sentences.at(-1);
    if (last && last[0] === structuralKey && last[1].length < MAX_CUES) last[1].push(cue);
    else sentences.push([structuralKey, [cue]]);
  }
  return sentences;
}

export class SeparateVoice {
  readonly #parts: Neighbours;
  #player: SplitTtsPlayer | null = null;
  #connected = false;
  #unavailable = false;
  #keyRefused = false;
  #queue = EMPTY_QUEUE;
  #reportedDrops = 0;
  /** It only plays to its end. */
  #lostPlayer: SplitTtsPlayer | null = null;
  /** Set while the sentences wait for the voice. */
  #returning: PromiseWithResolvers<void> | null = null;
  /** What was left of its queue when it failed. */
  #unsaid: readonly SubtitleFallbackCue[] = [];
  /** Since it last spoke. A voice that has never connected has no such patience. */
  #failures = MOST_FAILURES;
  #recoveryAttempt = 0;
  /** Set from the moment that a recovery is scheduled until it has ended. */
  #recovering = false;
  readonly #recoveryWait: ExpeditableWait;

  constructor(parts: Neighbours) {
    this.#parts = parts;
    this.#recoveryWait = new ExpeditableWait(parts.ctx.timers);
  }

  get player(): SplitTtsPlayer | null {
    return this.#player;
  }

  get ready(): boolean {
    return this.#connected && !this.#unavailable;
  }

  /** The connection has failed for good, and no new one is ready yet. */
  get unavailable(): boolean {
    return this.#unavailable;
  }

  /** The provider refused the seller's key at the last attempt to connect. */
  get keyRefused(): boolean {
    return this.#keyRefused;
  }

  /** Its sentences wait for it. */
  get returning(): boolean {
    return this.#returning !== null;
  }

  /** Resolves when the voice can take a sentence, or will not for now. */
  async whenSettled(): Promise<void> {
    await this.#returning?.promise;
  }

  async isIdle(): Promise<boolean> {
    return !this.returning && ((await this.#player?.waitForPlaybackIdle(0)) ?? true);
  }

  get queue(): Readonly<typeof EMPTY_QUEUE> {
    return this.#queue;
  }

  /** Resolves to false when the connection failed; the recovery is then under way. */
  async connect(): Promise<boolean> {
    const { ctx, gate } = this.#parts;
    const { events, voiceProvider } = ctx;
    if (gate.stopping) throw new Error(START_CANCELLED);
    const startedAtMs = ctx.now();
    const config = separateVoiceConfig(ctx, this.#parts.output);
    const reports = reportingCallbacks(this.#parts);
    const player: SplitTtsPlayer = new SplitTtsPlayer(
      {
        ...reports,
        // A player clears its subtitle when it stops. After a failure that would wipe the subtitle shown in its place.
        onSubtitle: (text, item) => {
          if (item) this.#failures = 0;
          if (player === this.#player || gate.stopping) reports.onSubtitle(text, item);
        },
        onSubtitleFallback: (cues, reason) => {
          if (reason === 'audio_output_unavailable') reports.onSubtitleFallback?.(cues, reason);
          else this.#onLost(player, cues);
        },
        onStatus: (status) => this.#onStatus(player, status),
        onSnapshot: (snapshot) => player === this.#player && this.#onSnapshot(snapshot),
        onPlaybackSourceCount: (scheduledSourceCount) => (this.#queue = { ...this.#queue, scheduledSourceCount }),
      },
      config,
    );
    this.#player = player;
    const url = () => ttsStreamUrl(ctx.settings, ctx.apiConnectionPlan.voice, ctx.socketTargets());
    const failure = await Promise.try(() => player.connect(url())).then(() => null, errorMessage);
    if (gate.stopping) throw new Error(START_CANCELLED);
    this.#keyRefused = failure !== null && isOwnKeyRefusal(ctx.settings, failure);
    if (failure !== null) {
      this.#onStatus(player, 'failed');
      events.recordVoice(voiceProvider, '.prewarm.independent_tts_unavailable', { errorLength: failure.length });
      return false;
    }
    const latencyMs = elapsedMs(startedAtMs, ctx.now());
    events.recordVoice(voiceProvider, '.prewarm.independent_tts_ready', {
      latencyMs,
      voice: config.voice,
      speechRate: config.speechRate,
    });
    return true;
  }

  /** The translation is back after a lost connection, which has probably taken the voice with it. */
  noteLineRestored(): void {
    if (!this.#recovering) return;
    this.#failures = this.#recoveryAttempt = 0;
    this.#awaitReturn();
    this.#recoveryWait.expedite(0);
  }

  retryNow(): void {
    this.#recoveryWait.expedite(0);
  }

  stop(): void {
    this.#recoveryWait.cancel();
    this.#endReturn();
    this.#dropPlayer();
  }

  #dropPlayer(): void {
    const player = this.#player;
    this.#player = null;
    player?.stop();
  }

  #onStatus(player: SplitTtsPlayer, status: TtsStatus): void {
    const { gate, onReadinessChanged } = this.#parts;
    if (player !== this.#player || player === this.#lostPlayer || gate.stopping) return;
    const wasReady = this.ready;
    this.#connected = status === 'ready' || status === 'synthesizing';
    if (!this.#connected) onReadinessChanged();
    // The voice reports "ready" after every sentence; the texts of other parts must not be overwritten each time.
    if (status === 'ready' && !wasReady) this.#onReady(player);
    if (status === 'failed') this.#onLost(player);
    if (status === 'reconnecting') this.#showReconnecting();
  }

  #showReconnecting(): void {
    const { ctx } = this.#parts;
    ctx.window.setRuntimeState('running', '直播继续 · 译音重连中');
    ctx.window.showSessionStatus(
      '独立译音正在限定次数内重连',
      '平台直播继续；未播放队列保持原顺序，不重播已经中断的旧语音。',
    );
    ctx.window.showWorkbenchMessage(LIVE_NOTICES.voiceReconnecting, 'error');
  }

  #onReady(player: SplitTtsPlayer): void {
    const { ctx, onReadinessChanged } = this.#parts;
    const wasUnavailable = this.#unavailable;
    if (!wasUnavailable && !this.#returning) this.#failures = 0;
    this.#unavailable = false;
    this.#recoveryAttempt = 0;
    for (const [structuralKey, cues] of sentencesOf(this.#takeUnsaid())) player.enqueueBatch(cues, structuralKey);
    this.#endReturn();
    onReadinessChanged();
    ctx.window.showSessionStatus('独立译音连接已就绪', '字幕与声音继续使用同一 FIFO 队列。');
    if (wasUnavailable)
      ctx.window.showWorkbenchMessage('独立译音连接已恢复；从下一句继续字幕与声音同队列输出。', 'success');
  }

  /** `interrupted` are the cues that it had begun to ask for. */
  #onLost(player: SplitTtsPlayer, interrupted: readonly SubtitleFallbackCue[] = []): void {
    const { link, onReadinessChanged } = this.#parts;
    this.#lostPlayer = player;
    this.#connected = false;
    onReadinessChanged();
    const left = player.drainUnplayedForSubtitleFallback(TERMINAL_FAILURE);
    this.#unsaid = [...interrupted, ...left, ...this.#unsaid];
    if (!link.lost) this.#failures++;
    if (this.#failures > MOST_FAILURES || this.#unavailable) this.#giveWayToSubtitles(player);
    else this.#awaitReturn();
    this.#scheduleRecovery();
  }

  #awaitReturn(): void {
    this.#unavailable = false;
    this.#returning ??= Promise.withResolvers();
    this.#showReconnecting();
  }

  #endReturn(): void {
    this.#returning?.resolve();
    this.#returning = null;
  }

  #takeUnsaid(): readonly SubtitleFallbackCue[] {
    const unsaid = this.#unsaid;
    this.#unsaid = [];
    return unsaid;
  }

  #giveWayToSubtitles(player: SplitTtsPlayer): void {
    const { ctx, gate, subtitles } = this.#parts;
    const { window } = ctx;
    const isFirstFailure = !this.#unavailable;
    this.#unavailable = true;
    const cues = this.#takeUnsaid();
    // The subtitles wait for the cue that is being heard.
    void gate.queueDisplay(() => this.#waitForPlaybackEnd(player));
    subtitles.queueTtsSubtitleFallback(cues, TERMINAL_FAILURE);
    this.#endReturn();
    window.setRuntimeState('running', '直播继续 · 译音暂不可用');
    window.showSessionStatus(
      '独立译音暂不可用，字幕继续',
      '限定重连已经结束；未播放内容按原顺序转为字幕，平台直播不受影响。',
    );
    window.showWorkbenchMessage(LIVE_NOTICES.voiceUnavailable, 'error');
    const detail = { status: 'failed', fallbackSubtitleCues: cues.length };
    if (isFirstFailure) ctx.events.recordVoice(ctx.voiceProvider, '.tts.output_temporarily_unavailable', detail);
  }

  async #waitForPlaybackEnd(player: SplitTtsPlayer): Promise<void> {
    const { ctx, gate } = this.#parts;
    if ((await player.waitForPlaybackIdle(PLAYBACK_END_WAIT_MS)) || gate.stopping) return;
    ctx.events.recordVoice(ctx.voiceProvider, '.tts.playback_boundary_timeout', { reason: TERMINAL_FAILURE });
  }

  #scheduleRecovery(): void {
    const { ctx, ending, gate } = this.#parts;
    if (gate.stopping || this.#recovering) return;
    this.#recovering = true;
    const attempt = ++this.#recoveryAttempt;
    // A stop waits only some seconds for it.
    const delayMs = delayForAttempt(SPLIT_TTS_RECOVERY_DELAYS_MS, ending.begun ? 1 : attempt);
    void this.#recover(attempt, delayMs);
    ctx.events.recordVoice(ctx.voiceProvider, '.tts.background_recovery_scheduled', { attempt, delayMs });
  }

  async #recover(attempt: number, delayMs: number): Promise<void> {
    const { ctx, gate } = this.#parts;
    const { events, voiceProvider } = ctx;
    try {
      await this.#recoveryWait.wait(delayMs);
      // The cue that is being heard is never cut for a reconnect.
      const idle = await this.#player?.waitForPlaybackIdle(PLAYBACK_END_WAIT_MS);
      if (gate.stopping) return;
      if (!idle)
        return events.recordVoice(voiceProvider, '.tts.background_recovery_waiting_for_playback_boundary', undefined);
      this.#dropPlayer();
      const connected = await this.connect();
      events.recordVoice(voiceProvider, '.tts.background_recovery_completed', { connected, attempt });
    } catch (error) {
      const detail = { attempt, errorLength: errorMessage(error).length };
      if (!gate.stopping) events.recordVoice(voiceProvider, '.tts.background_recovery_failed', detail);
    } finally {
      this.#recovering = false;
      if (this.#player === this.#lostPlayer) this.#scheduleRecovery();
    }
  }

  #onSnapshot(snapshot: SplitTtsSnapshot): void {
    const { events, provider, settings, window } = this.#parts.ctx;
    const totalDropped = snapshot.droppedItems;
    const newlyDropped = totalDropped - this.#reportedDrops;
    this.#queue = snapshot;
    if (!settings.queueProtectionEnabled || newlyDropped <= 0) return;
    this.#reportedDrops = totalDropped;
    window.showWorkbenchMessage(
      `译音积压，已跳过 ${newlyDropped} 句（本场共 ${totalDropped} 句），观众没听到这几句。`,
      'error',
    );
    events.recordVoice(provider, '.queue.sentences_explicitly_dropped', { newlyDropped, totalDropped });
  }
}

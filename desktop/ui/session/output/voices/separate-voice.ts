// Keeps the separate voice connected. While it is away its sentences become subtitles, and it returns by itself.
import { errorMessage } from '../../../../src/shared/errors.ts';
import type { Timer } from '../../../../src/shared/timers.ts';
import type { TtsStatus } from '../../../audio/realtime-tts/session-options.ts';
import type { SplitTtsSnapshot } from '../../../audio/split-tts/player-options.ts';
import { SplitTtsPlayer } from '../../../audio/split-tts/split-tts-player.ts';
import { LIVE_NOTICES } from '../../../messages/live-notices.ts';
import { elapsedMs } from '../../events/rounding.ts';
import { isOwnKeyRefusal } from '../../provider-events/provider-error.ts';
import { ttsStreamUrl } from '../../routes/session-addresses.ts';
import { START_CANCELLED } from '../../session-context.ts';
import type { Parts } from '../../session-parts.ts';
import { delayForAttempt, SPLIT_TTS_RECOVERY_DELAYS_MS } from '../../session-policy.ts';
import { reportingCallbacks, separateVoiceConfig } from './separate-voice-setup.ts';

const PLAYBACK_END_WAIT_MS = 30_000;
const TERMINAL_FAILURE = 'tts_terminal_failure';
const EMPTY_QUEUE = { pendingItems: 0, pendingChunkCount: 0, scheduledSourceCount: 0, activePlayback: false };

type Neighbours = Parts<'echo' | 'gate' | 'health' | 'latencies' | 'output' | 'readiness' | 'subtitles'>;

export class SeparateVoice {
  readonly #parts: Neighbours;
  #player: SplitTtsPlayer | null = null;
  #connected = false;
  #unavailable = false;
  #keyRefused = false;
  #queue = EMPTY_QUEUE;
  #reportedDrops = 0;
  #recoveryAttempt = 0;
  /** Set from the moment that a recovery is scheduled until it has ended. */
  #recoveryTimer: Timer | null = null;

  constructor(parts: Neighbours) {
    this.#parts = parts;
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

  get queue(): Readonly<typeof EMPTY_QUEUE> {
    return this.#queue;
  }

  /** Resolves to false when the connection failed; the recovery is then under way. */
  async connect(): Promise<boolean> {
    const { ctx, gate } = this.#parts;
    const { events, voiceProvider } = ctx;
    if (gate.stopping) throw new Error(START_CANCELLED);
    const startedAtMs = ctx.now();
    const config = separateVoiceConfig(this.#parts);
    const reports = reportingCallbacks(this.#parts);
    const player: SplitTtsPlayer = new SplitTtsPlayer(
      {
        ...reports,
        // A player clears its subtitle when it stops. After a failure that would wipe the subtitle shown in its place.
        onSubtitle: (text, item) => (player === this.#player || gate.stopping) && reports.onSubtitle(text, item),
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

  stop(): void {
    this.#parts.ctx.timers.clearTimer(this.#recoveryTimer);
    this.#dropPlayer();
  }

  #dropPlayer(): void {
    const player = this.#player;
    this.#player = null;
    player?.stop();
  }

  #onStatus(player: SplitTtsPlayer, status: TtsStatus): void {
    const { ctx, gate, readiness } = this.#parts;
    if (player !== this.#player || gate.stopping) return;
    const wasReady = this.ready;
    this.#connected = status === 'ready' || status === 'synthesizing';
    if (!this.#connected) readiness.render();
    // The voice reports "ready" after every sentence; the texts of other parts must not be overwritten each time.
    if (status === 'ready' && !wasReady) this.#onReady();
    if (status === 'failed') this.#onFailed(player);
    if (status !== 'reconnecting') return;
    ctx.window.setRuntimeState('running', '直播继续 · 译音重连中');
    ctx.window.showSessionStatus(
      '独立译音正在限定次数内重连',
      '平台直播继续；未播放队列保持原顺序，不重播已经中断的旧语音。',
    );
    ctx.window.showWorkbenchMessage(LIVE_NOTICES.voiceReconnecting, 'error');
  }

  #onReady(): void {
    const { ctx, readiness } = this.#parts;
    const wasUnavailable = this.#unavailable;
    this.#unavailable = false;
    this.#recoveryAttempt = 0;
    readiness.render();
    ctx.window.showSessionStatus('独立译音连接已就绪', '字幕与声音继续使用同一 FIFO 队列。');
    if (wasUnavailable)
      ctx.window.showWorkbenchMessage('独立译音连接已恢复；从下一句继续字幕与声音同队列输出。', 'success');
  }

  #onFailed(player: SplitTtsPlayer): void {
    const { ctx, gate, subtitles } = this.#parts;
    const { window } = ctx;
    const isFirstFailure = !this.#unavailable;
    this.#unavailable = true;
    const cues = player.drainUnplayedForSubtitleFallback(TERMINAL_FAILURE);
    // The subtitles wait for the cue that is being heard.
    void gate.queueDisplay(() => this.#waitForPlaybackEnd(player));
    subtitles.queueTtsSubtitleFallback(cues, TERMINAL_FAILURE);
    this.#scheduleRecovery();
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
    const { ctx, gate } = this.#parts;
    if (gate.stopping || this.#recoveryTimer) return;
    const attempt = ++this.#recoveryAttempt;
    const delayMs = delayForAttempt(SPLIT_TTS_RECOVERY_DELAYS_MS, attempt);
    this.#recoveryTimer = ctx.timers.setTimer(() => void this.#recover(attempt), delayMs);
    ctx.events.recordVoice(ctx.voiceProvider, '.tts.background_recovery_scheduled', { attempt, delayMs });
  }

  async #recover(attempt: number): Promise<void> {
    const { ctx, gate } = this.#parts;
    const { events, voiceProvider } = ctx;
    try {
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
      this.#recoveryTimer = null;
      if (this.#unavailable) this.#scheduleRecovery();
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

// The separate voice: its connection, and the player that speaks the cues in their order.
import { errorMessage } from '../../../../src/shared/errors.ts';
import { accountRefusalIn, type AccountRefusal } from '../../../../src/shared/providers/account-refusal.ts';
import { SHORTEST_SILENCE_MS, type TtsStatus } from '../../../audio/realtime-tts/session-options.ts';
import type { SplitTtsSnapshot } from '../../../audio/split-tts/player-options.ts';
import { SplitTtsPlayer } from '../../../audio/split-tts/split-tts-player.ts';
import { sentencesSkipped } from '../../../messages/live-notices.ts';
import { CAUGHT_UP_BELOW_MS } from '../../audience-lag.ts';
import type { ProviderLink } from '../../connection/provider-link.ts';
import type { FirstLatencies } from '../../diagnostics/first-latencies.ts';
import type { TranslationProgress } from '../../diagnostics/translation-progress.ts';
import { elapsedMs } from '../../events/rounding.ts';
import type { EchoGuard } from '../../input/echo-guard.ts';
import { ownAccountRefusal } from '../../provider-events/provider-error.ts';
import { ttsStreamUrl } from '../../routes/session-addresses.ts';
import { START_CANCELLED, type SessionContext } from '../../session-context.ts';
import type { SessionEnding } from '../../stop/session-ending.ts';
import type { AudioOutput } from '../audio-output.ts';
import type { OutputGate } from '../output-gate.ts';
import type { SubtitleOutput } from '../subtitle-output.ts';
import { reportingCallbacks, separateVoiceConfig } from './separate-voice-setup.ts';
import { PLAYBACK_END_WAIT_MS, showReconnecting, UnsaidSentences } from './unsaid-sentences.ts';
import { VoiceRecovery } from './voice-recovery.ts';

/** With the one that is heard. It lasts until that is the only one. */
const BACKLOG_CLAUSES = 3;
const EMPTY_QUEUE = { pendingItems: 0, pendingChunkCount: 0, scheduledSourceCount: 0, activePlayback: false };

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

export class SeparateVoice {
  readonly #parts: Neighbours;
  #player: SplitTtsPlayer | null = null;
  #connected = false;
  #refusal: AccountRefusal | null = null;
  #queue = EMPTY_QUEUE;
  /** What was said in an outage is translated at once: much waits, and yet no clause came long after the other. */
  #hasBacklog = false;
  #reportedDrops = 0;
  #newestReleasedAtMs = 0;
  /** Since when the present player is ready, until it begins to speak. */
  #silentSinceMs = Infinity;
  /** The voice had been given up before the present player, which has yet to speak. */
  #isBack = false;
  /** It was back, and failed again before it said a word: at once, or when it was given a sentence. */
  #wasUseless = false;
  /** From then on, each loss is told, and so is each return. */
  #hasBeenReady = false;
  /** It only plays to its end. */
  #lostPlayer: SplitTtsPlayer | null = null;
  readonly #unsaid: UnsaidSentences;
  readonly #recovery: VoiceRecovery;

  constructor(parts: Neighbours) {
    this.#parts = parts;
    this.#unsaid = new UnsaidSentences(parts);
    this.#recovery = new VoiceRecovery(parts, {
      hasPlayedOut: () => this.#player?.waitForPlaybackIdle(PLAYBACK_END_WAIT_MS),
      reconnect: () => {
        this.#dropPlayer();
        return this.connect();
      },
      isLost: () => this.#player === this.#lostPlayer,
    });
  }

  get player(): SplitTtsPlayer | null {
    return this.#player;
  }

  get ready(): boolean {
    return this.#connected && !this.unavailable;
  }

  /** How much is translated and still unheard; null while there is no voice to say it, or nothing tells how long it is. */
  get behindMs(): number | null {
    if (!this.ready || !this.#player) return null;
    const unheardMs = this.#player.unheardMs(this.#newestReleasedAtMs);
    return this.#hasBacklog && unheardMs < CAUGHT_UP_BELOW_MS ? null : unheardMs;
  }

  /** A clause is on its way to the voice. Returns the time. */
  noteReleased(): number {
    return (this.#newestReleasedAtMs = this.#parts.ctx.now());
  }

  /** The connection has failed for good, and no new one is ready yet. */
  get unavailable(): boolean {
    return this.#unsaid.givenUp;
  }

  /** Why the provider refused the seller's account, until it speaks again: Volcengine connects an unpaid one as well. */
  get refusal(): AccountRefusal | null {
    return this.#refusal;
  }

  /** Why the audience hears no voice. */
  get fault(): AccountRefusal | 'other' | null {
    if (this.unavailable) return this.#refusal ?? 'other';
    return this.#isBack ? this.#refusal : null;
  }

  /** Its sentences wait for it. */
  get returning(): boolean {
    return this.#unsaid.waiting;
  }

  /** Resolves when the voice can take a sentence, or will not for now. */
  whenSettled(): Promise<void> {
    return this.#unsaid.whenSettled();
  }

  async isIdle(): Promise<boolean> {
    return !this.#unsaid.remains && ((await this.#player?.waitForPlaybackIdle(0)) ?? true);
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
          if (item) this.#noteSpeaking();
          if (player === this.#player || gate.stopping) reports.onSubtitle(text, item);
        },
        onSubtitleFallback: (cues, reason) => {
          if (reason === 'audio_output_unavailable') reports.onSubtitleFallback?.(cues, reason);
          else this.#onLost(player);
        },
        onCutShort: () => this.#onLost(player),
        onError: (message) => {
          this.#refusal = ownAccountRefusal(ctx.settings, accountRefusalIn(message));
          reports.onError?.(message);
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
    if (failure !== null) {
      this.#refusal = ownAccountRefusal(ctx.settings, accountRefusalIn(failure));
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
    if (!this.#recovery.underWay) return;
    this.#recovery.forgetAttempts();
    this.#unsaid.waitAfterOutage();
    this.#recovery.retryNow();
  }

  retryNow(): void {
    this.#recovery.retryNow();
  }

  stop(): void {
    this.#recovery.cancel();
    this.#unsaid.endWait();
    this.#dropPlayer();
  }

  #dropPlayer(): void {
    const player = this.#player;
    this.#player = null;
    player?.stop();
  }

  #onStatus(player: SplitTtsPlayer, status: TtsStatus): void {
    const { ctx, gate, onReadinessChanged } = this.#parts;
    if (player !== this.#player || player === this.#lostPlayer || gate.stopping) return;
    const wasReady = this.ready;
    this.#connected = status === 'ready' || status === 'synthesizing';
    if (!this.#connected) onReadinessChanged();
    // The voice reports "ready" after every sentence; the texts of other parts must not be overwritten each time.
    if (status === 'ready' && wasReady) this.#unsaid.noteCueSpoken();
    else if (status === 'ready') this.#onReady(player);
    if (status === 'failed') this.#onLost(player);
    if (status === 'reconnecting') showReconnecting(ctx);
  }

  #noteSpeaking(): void {
    this.#refusal = null;
    this.#isBack = false;
    this.#silentSinceMs = Infinity;
    this.#recovery.forgetAttempts();
    this.#unsaid.noteSpeaking();
  }

  #onReady(player: SplitTtsPlayer): void {
    const { ctx, onReadinessChanged } = this.#parts;
    // Ahead of the sentences that waited: when they are a backlog, that is the news.
    if (this.#hasBeenReady || this.unavailable || this.returning)
      ctx.window.showWorkbenchMessage('独立译音连接已恢复；从下一句继续字幕与声音同队列输出。', 'success');
    this.#hasBeenReady = true;
    const wasUnavailable = this.#unsaid.giveTo(player);
    // A player that has reconnected by itself is ready once more, and has still said nothing.
    if (this.#silentSinceMs === Infinity) {
      // An unpaid voice, or one in trouble, may take every connection and never say a word.
      if (!wasUnavailable || !this.#wasUseless) this.#recovery.forgetAttempts();
      this.#silentSinceMs = ctx.now();
      this.#isBack = wasUnavailable;
    }
    onReadinessChanged();
    ctx.window.showSessionStatus('独立译音连接已就绪', '字幕与声音继续使用同一 FIFO 队列。');
  }

  #onLost(player: SplitTtsPlayer): void {
    if (player !== this.#lostPlayer) {
      const silentMs = this.#parts.ctx.now() - this.#silentSinceMs;
      const wasAsked = this.#newestReleasedAtMs > this.#silentSinceMs;
      this.#wasUseless = this.#isBack && silentMs >= 0 && (wasAsked || silentMs < SHORTEST_SILENCE_MS);
      this.#silentSinceMs = Infinity;
    }
    this.#lostPlayer = player;
    this.#connected = false;
    this.#parts.onReadinessChanged();
    this.#unsaid.takeFrom(player);
    this.#recovery.schedule();
  }

  #onSnapshot(snapshot: SplitTtsSnapshot): void {
    const { events, provider, settings, window } = this.#parts.ctx;
    const totalDropped = snapshot.droppedItems;
    const newlyDropped = totalDropped - this.#reportedDrops;
    this.#queue = snapshot;
    this.#hasBacklog = snapshot.pendingItems >= (this.#hasBacklog ? 2 : BACKLOG_CLAUSES);
    // What a lost voice drops is said by the next one.
    if (!settings.queueProtectionEnabled || newlyDropped <= 0 || this.#player === this.#lostPlayer) return;
    this.#reportedDrops = totalDropped;
    window.showWorkbenchMessage(sentencesSkipped(newlyDropped, totalDropped), 'error');
    events.recordVoice(provider, '.queue.sentences_explicitly_dropped', { newlyDropped, totalDropped });
  }
}

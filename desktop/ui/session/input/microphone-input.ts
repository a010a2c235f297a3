// Opens and closes the session's microphone, and passes on the chunks of the current opening only.
import { rmsDbfs } from '../../audio/microphone/chunk-health.ts';
import { releaseStream, type MicrophoneCapture } from '../../audio/microphone/microphone-capture.ts';
import type { InputStream, InputTrack } from '../../audio/playback/audio-graph.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import { isBareCable } from '../devices/bare-cable.ts';
import { openFixedGainMicrophone, type OpenedMicrophone } from '../devices/fixed-gain-microphone.ts';
import { isMonitor } from '../devices/output-names.ts';
import { StandstillWatch } from '../devices/standstill-watch.ts';
import type { AudioOutput, OutputStages } from '../output/audio-output.ts';
import { START_CANCELLED, type SessionContext } from '../session-context.ts';
import { audioIngressPolicy, speechDetectorPolicy } from '../session-policy.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import { CaptureBranch, NO_TAIL, type MicrophoneTailSnapshot } from './capture-branch.ts';
import type { ChunkHandler } from './chunk-handler.ts';
import type { EchoGuard } from './echo-guard.ts';
import type { InputAnalysis } from './input-analysis.ts';
import { appliedProcessing } from './input-reports.ts';
import type { InputStopLifecycle } from './input-stop-lifecycle.ts';
import { PageDelay } from './page-delay.ts';

interface Neighbours {
  readonly ctx: SessionContext;
  readonly analysis: InputAnalysis;
  readonly chunks: ChunkHandler;
  readonly echo: EchoGuard;
  readonly ending: SessionEnding;
  readonly input: InputStopLifecycle;
  readonly onMicrophoneFault: () => void;
  readonly output: AudioOutput;
}

const TRACK_LOSSES = [
  ['ended', 'microphone.track_ended'],
  ['mute', 'microphone.track_muted'],
] as const;

/** A refusal that takes longer would hold up a lost microphone each time. A quick one may be only a loose plug. */
const QUICK_REFUSAL_MS = 3000;

/** Waiting for the rest of a microphone's sound takes longer than this when none comes. */
const LATE_SOUND_MS = 500;

/** Loudspeakers that return the seller's own voice can howl. Neither clipped speech nor music is as loud for as long. */
const HOWL_DB = -4;
const HOWL_CHUNKS = 20;

/** While the translated voice plays, the browser's echo canceller fills a muted microphone's silence with noise as faint as this. */
const COMFORT_NOISE_PEAK = 3;

type Microphone = OpenedMicrophone<InputStream>;

interface Opening extends Microphone {
  readonly track: InputTrack;
  readonly capture: MicrophoneCapture;
  readonly generation: number;
}

type DeviceFigures = ReturnType<typeof appliedProcessing> & Pick<Opening, 'captureConstraintProfile'>;

export class MicrophoneInput {
  readonly #parts: Neighbours;
  #branch: CaptureBranch | null = null;
  /**
   * A second stream of the microphone, which is not heard yet. The canceller needs a minute to learn that a cable, headphones or
   * a mute monitor return no echo, and until then mutes much of what is said over the voice. So it works only here, until the
   * voice is heard.
   */
  #withoutEcho: Microphone | null = null;
  #mayLeaveEcho: boolean;
  readonly #watch: StandstillWatch;
  #track: InputTrack | null = null;
  #isSilent = false;
  #soundsHeard = 0;
  #loudChunks = 0;
  readonly #pageDelay: PageDelay;
  readonly #late = { lateInputCallbacksAfterStop: 0, lateInputChunksAfterStop: 0 };

  constructor(parts: Neighbours) {
    const { ctx, echo, ending, input } = parts;
    const output = ctx.window.usedOutputLabel();
    this.#parts = parts;
    // In a live mix, the canceller would take the seller's own voice on the output for an echo, and cut pieces out of it.
    this.#mayLeaveEcho =
      ctx.settings.liveMixEnabled || echo.throughHeadphones || isMonitor(output) || isBareCable(output);
    this.#pageDelay = new PageDelay(ctx);
    this.#watch = new StandstillWatch({
      timers: ctx.timers,
      progress: () => this.#soundsHeard,
      expectsProgress: () => input.isOpen && !ending.begun && ctx.window.facts().liveRunning,
      onStandstill: () => this.#onStandstill(),
    });
  }

  /** The microphone should be open, but nothing comes from it, not even silence. */
  get captureStopped(): boolean {
    return this.#watch.standsStill;
  }

  /** A muted microphone opens like any other one, so opening it again does not help. Some that say so still deliver sound. */
  get isMuted(): boolean {
    return this.#isSilent && this.#track?.muted === true;
  }

  /** How long what comes for this page has had to wait of late: long only on a busy computer. */
  get delayMs(): number {
    return this.#pageDelay.longestMs;
  }

  get lateInput() {
    return { ...this.#late };
  }

  /**
   * On a busy page, the news that a microphone is muted overtakes what was said into it before. Null when all has been heard. Of
   * one that was unplugged, the browser keeps nothing.
   */
  hearRest(): Promise<void> | null {
    const mayWait = this.delayMs > LATE_SOUND_MS && !this.captureStopped;
    return mayWait && this.#branch ? this.#branch.flush(this.#parts.ctx.timers) : null;
  }

  /** Closes the microphone that is open, inside this call, and opens the chosen one. A later call makes this one fail. */
  async start(): Promise<void> {
    const { ctx, ending, input } = this.#parts;
    const { microphoneId } = ctx.window.facts();
    ending.assertStartAllowed();
    const generation = input.open();
    this.#close();
    const microphone = await openFixedGainMicrophone(ctx.media, microphoneId);
    // In this order: beside a stream that leaves the echo in, the browser gives no other one a canceller.
    const withEcho = this.#mayLeaveEcho ? await this.#openWithEcho(microphoneId) : null;
    await (withEcho ? this.#hear(withEcho, generation, microphone) : this.#hear(microphone, generation));
    ctx.events.record('audio.input_preflight_completed');
    ctx.window.showMicrophoneStatus(
      ctx.translates ? '正在连接翻译服务' : '收音已连接',
      `${microphone.stream.getAudioTracks()[0]?.label || '系统默认麦克风'} · 本地收音已连接，环境检测在后台持续运行`,
    );
  }

  /** Null if the driver gives no second stream. Some never answer, and a lost microphone must not wait for that again. */
  async #openWithEcho(microphoneId: string): Promise<Microphone | null> {
    const { media, now } = this.#parts.ctx;
    const askedAtMs = now();
    try {
      return await openFixedGainMicrophone(media, microphoneId, false);
    } catch {
      if (now() - askedAtMs > QUICK_REFUSAL_MS) this.#mayLeaveEcho = false;
      return null;
    }
  }

  discard(): MicrophoneTailSnapshot {
    this.#stopChecks();
    this.#close();
    return NO_TAIL;
  }

  async sealAndTakeTail(): Promise<MicrophoneTailSnapshot> {
    const { ctx, ending } = this.#parts;
    const branch = this.#branch;
    this.#stopChecks();
    this.#branch = null;
    this.#close();
    try {
      return (await branch?.takeTail(ctx, () => ending.drain?.active === true)) ?? NO_TAIL;
    } catch {
      ctx.events.record('audio.input_tail_flush_failed');
      return NO_TAIL;
    }
  }

  #close(): void {
    this.#branch?.close();
    this.#branch = null;
    if (this.#withoutEcho) releaseStream(this.#withoutEcho.stream);
    this.#withoutEcho = null;
  }

  #assertCurrent(generation: number): void {
    if (!this.#parts.input.accepts(generation)) throw new Error(START_CANCELLED);
  }

  /**
   * A stream that is heard already is heard until this one delivers. Some drivers open a second stream and send nothing on
   * it; then `withoutEcho` is heard.
   */
  async #hear(microphone: Microphone, generation: number, withoutEcho: Microphone | null = null): Promise<void> {
    const { ctx, input } = this.#parts;
    const { media, now, timers } = ctx;
    const askedAtMs = now();
    let capture: MicrophoneCapture | undefined;
    try {
      this.#assertCurrent(generation);
      const [track] = microphone.stream.getAudioTracks();
      if (!track) throw new Error('麦克风没有可用的音频轨道');
      const flushed = this.#branch?.flush(timers);
      capture = await media.captureMicrophone(microphone.stream, speechDetectorPolicy.inputHighPassHz);
      await flushed;
      this.#assertCurrent(generation);
      this.#listenTo({ ...microphone, track, capture, generation });
      this.#withoutEcho = withoutEcho;
    } catch (error) {
      releaseStream(microphone.stream);
      capture?.close();
      if (!withoutEcho) throw error;
      if (input.accepts(generation) && now() - askedAtMs > QUICK_REFUSAL_MS) this.#mayLeaveEcho = false;
      await this.#hear(withoutEcho, generation);
    }
  }

  /** Only in a live mix, and only until the canceller is heard. No translated voice is found under a howl. */
  #howls(chunk: Int16Array): boolean {
    if (!this.#withoutEcho || !this.#parts.ctx.settings.liveMixEnabled) return false;
    this.#loudChunks = rmsDbfs(chunk) > HOWL_DB ? this.#loudChunks + 1 : 0;
    return this.#loudChunks >= HOWL_CHUNKS;
  }

  /** The cable is also played aloud, or the sound comes so late that the canceller, too, takes it for speech. */
  #onVoiceHeard(): void {
    // Again with every chunk: as long as it lasts, hardly any other message may take its place.
    const { ctx, echo } = this.#parts;
    const notice = echo.throughHeadphones ? 'voicePastHeadphones' : 'voiceInMicrophone';
    ctx.window.showWorkbenchMessage(LIVE_NOTICES[notice], 'error');
    if (this.#withoutEcho) void this.#cancelEcho(this.#withoutEcho);
  }

  async #cancelEcho(microphone: Microphone): Promise<void> {
    const { ctx, input, onMicrophoneFault } = this.#parts;
    const { generation } = input;
    this.#mayLeaveEcho = false;
    this.#withoutEcho = null;
    ctx.events.record('audio.input_background_retry_requested', { reasonCode: 'voice-in-microphone' });
    try {
      await this.#hear(microphone, generation);
    } catch {
      if (input.accepts(generation)) onMicrophoneFault();
    }
  }

  #listenTo({ stream, track, capture, captureConstraintProfile, generation }: Opening): void {
    const { ctx, analysis, echo, input, onMicrophoneFault, output } = this.#parts;
    if (!output.stages) throw new Error('声音输出尚未准备完成，已拒绝启动麦克风');
    this.#track = track;
    track.contentHint = 'speech';
    echo.noteMicrophone(track.label);
    const processing = appliedProcessing(track.getSettings());
    analysis.noteMicrophone(processing, captureConstraintProfile);
    for (const [trackEvent, type] of TRACK_LOSSES) {
      const onLoss = () => {
        if (!input.accepts(generation)) return;
        ctx.events.record(type);
        onMicrophoneFault();
      };
      track.addEventListener(trackEvent, onLoss, { once: true });
    }
    const onChunks = (chunks: Int16Array[], ageMs: number): void => {
      this.#pageDelay.note(ageMs);
      this.#passOn(chunks, ctx.now() - ageMs, generation);
    };
    this.#branch = new CaptureBranch(stream, capture, output.stages, onChunks, this.#branch);
    input.noteOpened();
    this.#watch.start();
    this.#pageDelay.start();
    this.#reportStarted(track, this.#branch, output.stages, { ...processing, captureConstraintProfile });
  }

  #stopChecks(): void {
    this.#watch.stop();
    this.#pageDelay.stop();
  }

  #onStandstill(): void {
    const { ctx, analysis, onMicrophoneFault } = this.#parts;
    if (!analysis.faultPending)
      ctx.events.record('audio.input_background_retry_requested', { reasonCode: 'capture-standstill' });
    onMicrophoneFault();
  }

  #passOn(pcmChunks: readonly Int16Array[], capturedAtMs: number, generation: number): void {
    const { chunks, echo, input } = this.#parts;
    if (input.accepts(generation)) this.#soundsHeard++;
    else this.#late.lateInputCallbacksAfterStop++;
    for (const chunk of pcmChunks) {
      // The chunk before may have begun a recovery or a stop.
      if (!input.accepts(generation)) {
        this.#late.lateInputChunksAfterStop++;
        continue;
      }
      this.#isSilent = chunk.every((sample) => Math.abs(sample) <= COMFORT_NOISE_PEAK);
      echo.isEchoLeftIn = this.#withoutEcho !== null;
      chunks.handlePcmChunk(chunk, capturedAtMs);
      const hearsStream = echo.hearsStream(chunk, capturedAtMs);
      if (echo.hearsRoom(chunk, capturedAtMs) || this.#howls(chunk)) this.#onVoiceHeard();
      else if (hearsStream) this.#parts.ctx.window.showWorkbenchMessage(LIVE_NOTICES.streamInMicrophone, 'error');
    }
  }

  #reportStarted(track: InputTrack, { resampler }: CaptureBranch, { plan }: OutputStages, device: DeviceFigures): void {
    const { events, settings } = this.#parts.ctx;
    const { sampleRate = resampler.inputRate, channelCount = null } = track.getSettings();
    events.record('microphone.started', {
      selectedDevice: settings.microphoneId !== '',
      sampleRate,
      audioContextSampleRate: resampler.inputRate,
      resamplerPolicyVersion: audioIngressPolicy.version,
      resamplerPassbandHz: resampler.passbandHz,
      resamplerStopbandHz: resampler.stopbandHz,
      resamplerFilterTaps: resampler.filterTaps,
      channelCount,
      ...device,
      inputHighPassHz: speechDetectorPolicy.inputHighPassHz,
      routedToLiveMix: plan.routeSourceToOutput,
    });
  }
}

// Opens and closes the session's microphone, and passes on the chunks of the current opening only.
import type { MicrophoneCapture } from '../../audio/microphone/microphone-capture.ts';
import type { InputStream, InputTrack } from '../../audio/playback/audio-graph.ts';
import { openFixedGainMicrophone, type CaptureConstraintProfile } from '../devices/fixed-gain-microphone.ts';
import type { OutputStages } from '../output/audio-output.ts';
import { START_CANCELLED } from '../session-context.ts';
import type { Parts } from '../session-parts.ts';
import { audioIngressPolicy, speechDetectorPolicy } from '../session-policy.ts';
import { CaptureBranch, NO_TAIL, releaseStream, type MicrophoneTailSnapshot } from './capture-branch.ts';

type Neighbours = Parts<'chunks' | 'ending' | 'inputStop' | 'microphoneRecovery' | 'output'>;

const TRACK_LOSSES = [
  ['ended', 'microphone.track_ended'],
  ['mute', 'microphone.track_muted'],
] as const;

const reported = (setting: unknown) => (typeof setting === 'boolean' ? setting : null);

/** What the device says it does to the signal; null where it does not say. */
const appliedProcessing = (settings: MediaTrackSettings) => ({
  echoCancellationApplied: reported(settings.echoCancellation),
  noiseSuppressionApplied: reported(settings.noiseSuppression),
  autoGainControlApplied: reported(settings.autoGainControl),
});

export class MicrophoneInput {
  readonly #parts: Neighbours;
  #branch: CaptureBranch | null = null;
  #generation = 0;
  #accepted = false;
  #processing = appliedProcessing({});
  #profile: CaptureConstraintProfile | 'unknown' = 'unknown';
  readonly #late = { lateInputCallbacksAfterStop: 0, lateInputChunksAfterStop: 0 };

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  /** The microphone is open and its audio may be uploaded. This stays true for the tail after a stop. */
  get accepted(): boolean {
    return this.#accepted;
  }

  get generation(): number {
    return this.#generation;
  }

  get processing() {
    return this.#processing;
  }

  get captureConstraintProfile(): string {
    return this.#profile;
  }

  get lateInput() {
    return { ...this.#late };
  }

  /** Closes the microphone that is open, inside this call, and opens the chosen one. A later call makes this one fail. */
  async start(): Promise<void> {
    const { ctx, ending, inputStop, output } = this.#parts;
    ending.assertStartAllowed();
    const generation = (this.#generation = inputStop.open());
    this.#accepted = false;
    this.discard();
    const { stream, captureConstraintProfile } = await openFixedGainMicrophone(
      ctx.media,
      ctx.settings.microphoneId,
      // No microphone hears a virtual cable.
      !output.stages?.plan.outputLooksVirtual,
    );
    let capture: MicrophoneCapture | undefined;
    try {
      this.#assertCurrent(generation);
      this.#profile = captureConstraintProfile;
      const [track] = stream.getAudioTracks();
      if (!track) throw new Error('麦克风没有可用的音频轨道');
      capture = await ctx.media.captureMicrophone(stream, speechDetectorPolicy.inputHighPassHz);
      this.#assertCurrent(generation);
      this.#listenTo(stream, track, capture);
    } catch (error) {
      releaseStream(stream);
      capture?.close();
      throw error;
    }
  }

  discard(): MicrophoneTailSnapshot {
    this.#branch?.close();
    this.#branch = null;
    return NO_TAIL;
  }

  async sealAndTakeTail(): Promise<MicrophoneTailSnapshot> {
    const { events, timers } = this.#parts.ctx;
    const branch = this.#branch;
    this.#branch = null;
    try {
      return (await branch?.takeTail(timers)) ?? NO_TAIL;
    } catch {
      events.record('audio.input_tail_flush_failed');
      return NO_TAIL;
    }
  }

  #assertCurrent(generation: number): void {
    if (!this.#parts.inputStop.accepts(generation)) throw new Error(START_CANCELLED);
  }

  #listenTo(stream: InputStream, track: InputTrack, capture: MicrophoneCapture): void {
    const { ctx, inputStop, microphoneRecovery, output } = this.#parts;
    if (!output.stages) throw new Error('声音输出尚未准备完成，已拒绝启动麦克风');
    const generation = this.#generation;
    track.contentHint = 'speech';
    this.#processing = appliedProcessing(track.getSettings());
    for (const [trackEvent, type] of TRACK_LOSSES) {
      const onLoss = () => {
        if (!inputStop.accepts(generation)) return;
        ctx.events.record(type);
        void microphoneRecovery.begin();
      };
      track.addEventListener(trackEvent, onLoss, { once: true });
    }
    const onChunks = (chunks: Int16Array[], ageMs: number) => this.#passOn(chunks, ctx.now() - ageMs, generation);
    this.#branch = new CaptureBranch(stream, capture, output.stages, onChunks);
    this.#accepted = true;
    microphoneRecovery.watchCapture();
    this.#reportStarted(track, this.#branch, output.stages);
  }

  #passOn(pcmChunks: readonly Int16Array[], capturedAtMs: number, generation: number): void {
    const { chunks, inputStop, microphoneRecovery } = this.#parts;
    if (inputStop.accepts(generation)) microphoneRecovery.noteCapture();
    else this.#late.lateInputCallbacksAfterStop++;
    for (const chunk of pcmChunks) {
      // The chunk before may have begun a recovery or a stop.
      if (inputStop.accepts(generation)) chunks.handlePcmChunk(chunk, capturedAtMs);
      else this.#late.lateInputChunksAfterStop++;
    }
  }

  #reportStarted(track: InputTrack, { resampler }: CaptureBranch, { plan }: OutputStages): void {
    const { events, settings, window, translates } = this.#parts.ctx;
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
      ...this.#processing,
      captureConstraintProfile: this.#profile,
      inputHighPassHz: speechDetectorPolicy.inputHighPassHz,
      routedToLiveMix: plan.routeSourceToOutput,
    });
    events.record('audio.input_preflight_completed');
    window.showMicrophoneStatus(
      translates ? '正在连接翻译服务' : '收音已连接',
      `${track.label || '系统默认麦克风'} · 本地收音已连接，环境检测在后台持续运行`,
    );
  }
}

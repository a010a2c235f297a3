// The session's audio graph on the chosen output device. There is no fallback to another device: the audience would hear nothing.
import { errorMessage } from '../../../src/shared/errors.ts';
import type { Timer } from '../../../src/shared/timers.ts';
import type { AudioSink, AudioStage, LiveAudioGraph } from '../../audio/playback/audio-graph.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import { liveMixPlan, type LiveMixPlan } from '../devices/live-mix-plan.ts';
import type { Parts } from '../session-parts.ts';

const LIMITER = { threshold: -3, knee: 0, ratio: 20, attack: 0.003, release: 0.12 } as const;
/** For at least five seconds the browser would reuse its old stream, which Linux may have moved to the speakers. */
const FIRST_DEVICE_RETRY_MS = 7000;
const DEVICE_RETRY_MS = 2000;

export interface OutputStages {
  readonly graph: LiveAudioGraph;
  readonly plan: LiveMixPlan;
  /** Everything that the audience hears goes through it. */
  readonly mixLimiter: AudioStage;
  /** The volume of the provider's own voice. */
  readonly playbackGain: AudioStage;
}

function buildStages(graph: LiveAudioGraph, plan: LiveMixPlan): OutputStages {
  const mixLimiter = graph.createDynamicsCompressor();
  for (const name of ['threshold', 'knee', 'ratio', 'attack', 'release'] as const)
    mixLimiter[name].value = LIMITER[name];
  mixLimiter.connect(graph.destination);
  const playbackGain = graph.createGain();
  playbackGain.gain.value = plan.translatedGain;
  playbackGain.connect(mixLimiter);
  return { graph, plan, mixLimiter, playbackGain };
}

const playsSound = (plan: LiveMixPlan) => plan.routeSourceToOutput || plan.routeTranslationToOutput;

/** Returns whether the graph now runs there. A device that is missing leaves it where it was. */
async function moveTo(graph: LiveAudioGraph, sink: AudioSink): Promise<boolean> {
  try {
    await graph.setSinkId?.(sink);
    await graph.resume();
    return graph.state === 'running';
  } catch {
    return false;
  }
}

export class AudioOutput {
  readonly #parts: Parts<'stopper'>;
  #graph: LiveAudioGraph | null = null;
  #stages: OutputStages | null = null;
  #deviceLost = false;
  #deviceRetry: Timer | null = null;

  constructor(parts: Parts<'stopper'>) {
    this.#parts = parts;
  }

  get stages(): OutputStages | null {
    return this.#stages;
  }

  /** The audience should hear something, but the graph runs without its device. */
  get unheard(): boolean {
    return this.#deviceLost && this.#stages !== null && playsSound(this.#stages.plan);
  }

  async prepare(): Promise<void> {
    const { ctx, stopper } = this.#parts;
    const graph = (this.#graph = ctx.media.createAudioGraph());
    try {
      const plan = await this.#route(graph);
      stopper.assertStartAllowed();
      this.#stages = buildStages(graph, plan);
      await this.#resume(graph);
      this.#report(graph, plan);
      graph.addEventListener('statechange', () => graph.state !== 'running' && void this.surviveDeviceLoss());
    } catch (error) {
      await this.close();
      stopper.assertStartAllowed();
      throw error;
    }
  }

  async close(): Promise<void> {
    const graph = this.#graph;
    this.#parts.ctx.timers.clearTimer(this.#deviceRetry);
    this.#stages?.playbackGain.disconnect();
    this.#stages?.mixLimiter.disconnect();
    this.#graph = this.#stages = null;
    // A graph that cannot be closed is closed already.
    await graph?.close().catch(() => {});
  }

  async #route(graph: LiveAudioGraph): Promise<LiveMixPlan> {
    const { settings, window } = this.#parts.ctx;
    const sinkSelectionSupported = graph.setSinkId !== undefined;
    const plan = liveMixPlan({ ...settings, outputDeviceLabel: window.selectedOutputLabel(), sinkSelectionSupported });
    if (plan.errors[0]) throw new Error(plan.errors[0]);
    if (!settings.outputDeviceId || !playsSound(plan)) return plan;
    if (!graph.setSinkId) throw new Error('当前运行环境无法把同传声音定向到所选设备；同传未启动，平台直播不受影响');
    await graph.setSinkId(settings.outputDeviceId).catch((cause: unknown) => {
      throw new Error(LIVE_NOTICES.outputCannotOpen, { cause });
    });
    return plan;
  }

  async #resume(graph: LiveAudioGraph): Promise<void> {
    const { ctx, stopper } = this.#parts;
    const failure = await graph.resume().then(() => null, errorMessage);
    stopper.assertStartAllowed();
    if (failure === null && graph.state === 'running') return;
    ctx.events.record('audio.context_resume_failed', { state: graph.state, errorDetailLength: failure?.length ?? 0 });
    throw new Error(failure === null ? LIVE_NOTICES.outputSuspended : LIVE_NOTICES.outputCannotStart);
  }

  /**
   * The browser suspends a graph whose device is gone, which also stops the capture and with it the subtitles. Or the
   * system moves its sound to the speakers, and leaves it there.
   */
  async surviveDeviceLoss(): Promise<void> {
    const { ctx, stopper } = this.#parts;
    const graph = this.#stages?.graph;
    if (!graph || stopper.begun || this.#deviceLost) return;
    this.#deviceLost = true;
    ctx.events.record('audio.context_resume_failed', { state: graph.state, errorDetailLength: 0 });
    const runs = await moveTo(graph, { type: 'none' });
    if (stopper.begun) return;
    if (!runs) ctx.window.showWorkbenchMessage(LIVE_NOTICES.outputSuspended, 'error');
    if (this.unheard || !runs) this.#waitForDevice(graph, FIRST_DEVICE_RETRY_MS);
    else this.#deviceLost = false;
  }

  #waitForDevice(graph: LiveAudioGraph, delayMs: number): void {
    const { ctx, stopper } = this.#parts;
    const tryDevice = async () => {
      const runs = await moveTo(graph, ctx.settings.outputDeviceId);
      if (stopper.begun) return;
      if (!runs) return this.#waitForDevice(graph, DEVICE_RETRY_MS);
      this.#deviceLost = false;
      ctx.window.showWorkbenchMessage(LIVE_NOTICES.outputBack, 'error');
    };
    this.#deviceRetry = ctx.timers.setTimer(() => void tryDevice(), delayMs);
  }

  #report(graph: LiveAudioGraph, plan: LiveMixPlan): void {
    const { events, settings } = this.#parts.ctx;
    events.record('audio.context_ready', { state: graph.state });
    events.record('audio.routing_prepared', {
      liveMixEnabled: plan.liveMixEnabled,
      outputMode: settings.outputMode,
      outputDeviceSelected: settings.outputDeviceId !== '',
      sourceVolume: plan.sourceGain,
      translatedVolume: plan.translatedGain,
    });
  }
}

// The session's voice on the chosen output device. There is no fallback to another device: the audience would hear nothing.
import { withDeadline } from '../../../src/shared/async.ts';
import { errorMessage } from '../../../src/shared/errors.ts';
import { sleep, type Timer } from '../../../src/shared/timers.ts';
import { asRecord } from '../../../src/shared/values.ts';
import type { AudioGraph, AudioSink, AudioStage, LiveAudioGraph } from '../../audio/playback/audio-graph.ts';
import { MovableGraph } from '../../audio/playback/movable-graph.ts';
import { closeGraph, openOutputDevice } from '../../audio/playback/output-device.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { readStringField } from '../../messages/user-message.ts';
import { liveMixPlan, type LiveMixPlan } from '../devices/live-mix-plan.ts';
import { StandstillWatch } from '../devices/standstill-watch.ts';
import { ExpeditableWait } from '../expeditable-wait.ts';
import type { SessionContext } from '../session-context.ts';
import type { SessionEnding } from '../stop/session-ending.ts';

const LIMITER = { threshold: -3, knee: 0, ratio: 20, attack: 0.003, release: 0.12 } as const;
const NO_DEVICE: AudioSink = { type: 'none' };
/** A device that is just going away can leave the browser without an answer for ever. */
const OPENING_LIMIT_MS = 5000;
const DEVICE_RETRY_MS = 1000;
/** How long the voice waits for its device, so that a loose plug costs no word. */
const VOICE_WAIT_MS = 3000;
/**
 * For at least five seconds the browser reuses its stream of a lost graph, which Linux may have moved to the speakers. It
 * does so only for a graph of the same latency, so each new one gets the next of these.
 */
const LATENCIES = ['interactive', 0.02, 0.04, 0.06, 0.08, 0.1] as const;
const CLOCK_CHECK_MS = 50;
/** A device that takes no sound still takes what it queues, and the clock moves by so much: more than any of the latencies. */
const LONGEST_QUEUE_SECONDS = 0.3;
const LONGEST_TAIL_MS = 500;
const SILENCED_CHECK_MS = 1000;
/** Less than the shortest standstill that silences a graph. */
const SILENCING_STANDSTILL_MS = 3000;

export interface OutputStages {
  readonly graph: MovableGraph;
  readonly plan: LiveMixPlan;
  /** Everything that the audience hears goes through it. */
  readonly mixLimiter: AudioStage;
  /** The volume of the provider's own voice. */
  readonly playbackGain: AudioStage;
}

interface Neighbours {
  readonly ctx: SessionContext;
  readonly ending: SessionEnding;
}

function createLimiter(graph: LiveAudioGraph): AudioStage {
  const limiter = graph.createDynamicsCompressor();
  for (const name of ['threshold', 'knee', 'ratio', 'attack', 'release'] as const) limiter[name].value = LIMITER[name];
  return limiter;
}

function buildStages(graph: MovableGraph, plan: LiveMixPlan): OutputStages {
  const mixLimiter = graph.createStage(createLimiter);
  mixLimiter.connect(graph.destination);
  const playbackGain = graph.createGain();
  playbackGain.gain.value = plan.translatedGain;
  playbackGain.connect(mixLimiter);
  return { graph, plan, mixLimiter, playbackGain };
}

const playsSound = (plan: LiveMixPlan) => plan.routeSourceToOutput || plan.routeTranslationToOutput;

export class AudioOutput {
  readonly #parts: Neighbours;
  readonly #closing = new AbortController();
  readonly #startWait: ExpeditableWait;
  readonly #watch: StandstillWatch;
  #stages: OutputStages | null = null;
  #deviceLost = false;
  #deviceRetry: Timer | null = null;
  #silencedChecks: Timer | null = null;
  #checkedAtMs = 0;
  #moves = 0;

  constructor(parts: Neighbours) {
    this.#parts = parts;
    this.#startWait = new ExpeditableWait(parts.ctx.timers);
    // Not every browser tells that a device is gone: the graph may count as running, while its clock stands still.
    this.#watch = new StandstillWatch({
      timers: parts.ctx.timers,
      progress: () => this.#stages?.graph.currentTime ?? 0,
      expectsProgress: () => !this.#deviceLost,
      onStandstill: () => this.surviveDeviceLoss(),
    });
  }

  get stages(): OutputStages | null {
    return this.#stages;
  }

  /** The audience should hear something, but the device is gone. */
  get deviceLost(): boolean {
    return this.#deviceLost;
  }

  async prepare(waitsUntilMs = this.#parts.ctx.now() + VOICE_WAIT_MS): Promise<void> {
    const { ctx, ending } = this.#parts;
    const graph = ctx.media.createAudioGraph();
    try {
      const plan = this.#plan(graph);
      // A graph that plays nothing needs no device, and so cannot lose one.
      await this.#run(graph, playsSound(plan) ? ctx.window.facts().outputDeviceId : NO_DEVICE);
      this.#stages = buildStages(new MovableGraph(graph, () => this.surviveDeviceLoss()), plan);
      this.#watch.start();
      this.#checkedAtMs = ctx.now();
      this.#silencedChecks = ctx.timers.setRepeatingTimer(() => void this.#replaceSilencedGraph(), SILENCED_CHECK_MS);
      this.#report(graph, plan);
    } catch (error) {
      void closeGraph(graph);
      ending.assertStartAllowed();
      // A headset changes its mode once the home screen has let go of its microphone, and is gone until it has.
      const isMissing = readStringField(asRecord(error).cause, 'name') === 'NotFoundError';
      if (!isMissing || ctx.now() >= waitsUntilMs) throw error;
      await this.#startWait.wait(DEVICE_RETRY_MS);
      ending.assertStartAllowed();
      await this.prepare(waitsUntilMs);
    }
  }

  async close(): Promise<void> {
    const stages = this.#stages;
    this.#stages = null;
    this.#closing.abort();
    this.#startWait.cancel();
    this.#watch.stop();
    for (const timer of [this.#deviceRetry, this.#silencedChecks]) this.#parts.ctx.timers.clearTimer(timer);
    if (!stages) return;
    // Wireless speakers play up to a quarter of a second behind, and would lose the end of the last word.
    const unplayedMs = Math.min(1000 * stages.graph.outputLatency, LONGEST_TAIL_MS);
    if (unplayedMs > 0) await sleep(unplayedMs, this.#parts.ctx.timers);
    stages.playbackGain.disconnect();
    stages.mixLimiter.disconnect();
    await closeGraph(stages.graph);
  }

  #plan({ setSinkId }: LiveAudioGraph): LiveMixPlan {
    const { settings, window } = this.#parts.ctx;
    const sinkSelectionSupported = setSinkId !== undefined;
    const plan = liveMixPlan({ ...settings, outputDeviceLabel: window.selectedOutputLabel(), sinkSelectionSupported });
    if (plan.errors[0]) throw new Error(plan.errors[0]);
    if (settings.outputDeviceId && playsSound(plan) && !sinkSelectionSupported)
      throw new Error('当前运行环境无法把同传声音定向到所选设备；同传未启动，平台直播不受影响');
    return plan;
  }

  /** Fails with a text for the seller. */
  async #run(graph: LiveAudioGraph, sink: AudioSink): Promise<void> {
    const { ctx } = this.#parts;
    const limit = { timeoutMs: OPENING_LIMIT_MS, timers: ctx.timers, signal: this.#closing.signal };
    await withDeadline(() => openOutputDevice(graph, sink), limit).catch((cause: unknown) => {
      const givenUp = this.#deviceLost || this.#closing.signal.aborted;
      if (!givenUp) this.#reportStandstill(graph, errorMessage(cause).length);
      throw new Error(SESSION_REFUSALS.outputCannotOpen, { cause });
    });
    const failure = await withDeadline(() => graph.resume(), limit).then(() => null, errorMessage);
    if (failure === null && graph.state === 'running') return;
    // Each further attempt would only fill the log.
    if (!this.#deviceLost) this.#reportStandstill(graph, failure?.length);
    throw new Error(failure === null ? LIVE_NOTICES.outputSuspended.running : SESSION_REFUSALS.outputCannotStart);
  }

  /** The voice first waits for its device. Then it plays on unheard, and the subtitles that follow it are shown. */
  surviveDeviceLoss(): void {
    const stages = this.#stages;
    if (!stages || !playsSound(stages.plan) || this.#deviceLost) return;
    this.#reportStandstill(stages.graph);
    this.#deviceLost = true;
    stages.graph.suspend();
    this.#waitForDevice(this.#parts.ctx.now() + VOICE_WAIT_MS);
  }

  /**
   * While the whole page stands still, as on a computer that is short of memory, the device still asks its graph for sound.
   * Once more has been asked for than the browser can queue, it takes every later block for a late one: such a graph runs on,
   * and is never heard again.
   */
  async #replaceSilencedGraph(): Promise<void> {
    const { now, window } = this.#parts.ctx;
    const { graph, plan } = this.#stages!;
    const stoodStill = now() - this.#checkedAtMs >= SILENCING_STANDSTILL_MS;
    // Kept for when the device is back: the graph that was just being opened for it is silenced as well.
    if (stoodStill && this.#deviceLost) return;
    this.#checkedAtMs = now();
    if (!stoodStill || !playsSound(plan)) return;
    // Support would otherwise look for a lost device.
    this.#reportStandstill(graph, 0, 'RESOURCE_BUSY');
    // The old graph may still be heard, so a slow computer does not count as a lost device.
    if (!(await this.#moveTo(window.facts().outputDeviceId))) this.#checkedAtMs = -Infinity;
  }

  #waitForDevice(voiceWaitsUntilMs: number): void {
    if (!this.#stages) return;
    const { now, timers, window } = this.#parts.ctx;
    const tryDevice = async () => {
      if (await this.#moveTo(window.facts().outputDeviceId)) {
        this.#deviceLost = false;
        return window.showWorkbenchMessage(LIVE_NOTICES.outputBack, 'error');
      }
      if (now() < voiceWaitsUntilMs) return this.#waitForDevice(voiceWaitsUntilMs);
      const runs = await this.#moveTo(NO_DEVICE);
      if (!runs && this.#stages) window.showWorkbenchMessage(LIVE_NOTICES.outputSuspended, 'error');
      this.#waitForDevice(Infinity);
    };
    this.#deviceRetry = timers.setTimer(() => void tryDevice(), DEVICE_RETRY_MS);
  }

  /** Always to a new graph, and only once that runs: a graph that was refused a device stays suspended. */
  async #moveTo(sink: AudioSink): Promise<boolean> {
    const graph = this.#parts.ctx.media.createAudioGraph(LATENCIES[++this.#moves % LATENCIES.length]);
    try {
      await this.#run(graph, sink);
      await this.#waitForClock(graph);
      this.#stages!.graph.moveTo(graph);
      return true;
    } catch {
      void closeGraph(graph);
      return false;
    }
  }

  /** A device can open and then take no sound. The voice would wait for it again and again, and no subtitle would follow. */
  async #waitForClock(graph: AudioGraph): Promise<void> {
    const { now, timers } = this.#parts.ctx;
    const { currentTime } = graph;
    const limitMs = now() + OPENING_LIMIT_MS;
    do {
      if (now() > limitMs) throw new Error('The audio graph stands still');
      await sleep(CLOCK_CHECK_MS, timers);
      this.#closing.signal.throwIfAborted();
    } while (graph.currentTime - currentTime < LONGEST_QUEUE_SECONDS);
  }

  #reportStandstill({ state }: AudioGraph, errorDetailLength = 0, code?: 'RESOURCE_BUSY'): void {
    this.#parts.ctx.events.record('audio.context_resume_failed', { state, errorDetailLength, ...(code && { code }) });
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

// Opens the microphone again after it was unplugged, muted or went dead, or when no sound comes any more for whatever
// reason. The session goes on whether or not that works.
import { SingleFlight, withDeadline } from '../../../src/shared/async.ts';
import { CHUNK_MS } from '../../audio/microphone/pcm-chunker.ts';
import { MICROPHONE_SAMPLE_RATE } from '../../audio/pcm16.ts';
import type { StandingFault } from '../../messages/live-notices.ts';
import { readStringField } from '../../messages/user-message.ts';
import type { AudioUpload } from '../connection/audio-upload.ts';
import { ExpeditableWait } from '../expeditable-wait.ts';
import type { SessionContext } from '../session-context.ts';
import type { SessionReadiness } from '../start/session-readiness.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import type { InputAnalysis } from './input-analysis.ts';
import type { InputStopLifecycle } from './input-stop-lifecycle.ts';
import type { MicrophoneInput } from './microphone-input.ts';

/** So soon, because a loose plug should cost no more speech than it must. */
const RETRY_DELAY_MS = 1000;
/** The log counts only these, and the time from one to the next: all of them would only fill it. */
const RECORDED_ATTEMPTS = [1, 2, 5];
const ATTEMPT_LIMIT_MS = 10_000;
const SILENT_CHUNK = new Int16Array((CHUNK_MS * MICROPHONE_SAMPLE_RATE) / 1000);
const SILENCE_INTERVAL_MS = 1000;
/** A loose plug is back by then, and more silence would split the sentence. */
const LOOSE_PLUG_MS = 1500;
/** A pause that is just long enough may be missed. */
const PAUSE_MARGIN_MS = 500;

/** For each of them the seller must do something else. */
function faultOf(error: unknown): StandingFault {
  const name = readStringField(error, 'name');
  if (name === 'NotAllowedError') return 'microphoneForbidden';
  if (name === 'NotReadableError') return 'microphoneTaken';
  // The browser has its own names for a missing device. An error of ours means that it was opened, and sent nothing.
  return name === 'Error' ? 'captureStopped' : 'microphoneLost';
}

interface Neighbours {
  readonly ctx: SessionContext;
  readonly analysis: InputAnalysis;
  readonly ending: SessionEnding;
  readonly input: InputStopLifecycle;
  readonly microphone: MicrophoneInput;
  readonly readiness: SessionReadiness;
  readonly upload: AudioUpload;
}

export class MicrophoneRecovery {
  readonly #parts: Neighbours;
  readonly #flight = new SingleFlight<void>();
  readonly #wait: ExpeditableWait;
  #fault: StandingFault | null = null;

  constructor(parts: Neighbours) {
    this.#parts = parts;
    this.#wait = new ExpeditableWait(parts.ctx.timers);
  }

  /** Why the last attempt could not open the microphone. */
  get fault(): StandingFault | null {
    return this.#fault;
  }

  /** The first attempt closes the microphone inside this call, unless the page is busy. */
  begin(): Promise<void> {
    const { now, timers } = this.#parts.ctx;
    return this.#flight.run(() => {
      const lostAtMs = now();
      const silence = timers.setRepeatingTimer(() => this.#keepConnection(now() - lostAtMs), SILENCE_INTERVAL_MS);
      return this.#reopen().finally(() => timers.clearTimer(silence));
    });
  }

  cancel(): void {
    this.#wait.cancel();
  }

  get #unwanted(): boolean {
    const { ctx, ending } = this.#parts;
    return ending.begun || !ctx.window.facts().liveRunning;
  }

  async #reopen(): Promise<void> {
    const { ctx, analysis, ending, microphone } = this.#parts;
    const limit = { timeoutMs: ATTEMPT_LIMIT_MS, timers: ctx.timers, signal: ending.signal };
    if (this.#unwanted) return;
    const rest = microphone.hearRest();
    if (rest) await rest;
    for (let attempt = 1; ; attempt++) {
      if (attempt > 1) await this.#wait.wait(RETRY_DELAY_MS);
      if (this.#unwanted) return;
      analysis.restart();
      const fault = await withDeadline(() => microphone.start(), limit).then(() => null, faultOf);
      // A stop ends the attempt, and no microphone is missing for that.
      if (this.#unwanted) return;
      this.#fault = fault;
      if (!fault) return this.#reportReacquired(attempt);
      // No chunk comes that would.
      analysis.remindOfSilence(false, ctx.now());
      if (attempt === 2) this.#endSentence();
      if (RECORDED_ATTEMPTS.includes(attempt)) this.#reportFailed(attempt);
    }
  }

  /**
   * The provider waits for a pause to end the last sentence, and no sound comes any more that could hold one. Not at once: a
   * loose plug would split the sentence.
   */
  #endSentence(): void {
    this.#sendSilence(this.#parts.ctx.requestedSilenceMs + PAUSE_MARGIN_MS);
  }

  /**
   * A provider may end each session that gets no sound, and the seller would read that the service is away. In an outage, more
   * silence would only push out what was said. While the rest of the microphone's sound is heard, it would cut into a word.
   */
  #keepConnection(lostMs: number): void {
    const { ctx, input, upload } = this.#parts;
    if (input.isOpen || !upload.allSent) return;
    // Volcengine wants the pace of real time. Qwen gets little, because one that is behind has to hear all of it first.
    const isInRealTime = ctx.provider === 'volcengine' && lostMs > LOOSE_PLUG_MS;
    this.#sendSilence(isInRealTime ? SILENCE_INTERVAL_MS : CHUNK_MS);
  }

  #sendSilence(durationMs: number): void {
    const { ctx, input, upload } = this.#parts;
    if (!ctx.translates) return;
    input.uploadWhileLost(() => {
      for (let sentMs = 0; sentMs < durationMs; sentMs += CHUNK_MS)
        upload.send(SILENT_CHUNK, 'suppressed_silence', true);
    });
  }

  #reportFailed(attempt: number): void {
    const { events, window } = this.#parts.ctx;
    const number = RECORDED_ATTEMPTS.indexOf(attempt) + 1;
    const next = RECORDED_ATTEMPTS[number];
    const nextRetryDelayMs = next ? (next - attempt) * RETRY_DELAY_MS : null;
    const maxAttempts = RECORDED_ATTEMPTS.length;
    events.record('audio.input_recovery_failed', { attempt: number, maxAttempts, nextRetryDelayMs });
    if (nextRetryDelayMs === null)
      window.showMicrophoneStatus(
        '麦克风暂不可用，直播继续',
        '后台重试未恢复收音；平台直播未停止，可检查设备后再次检查',
      );
  }

  #reportReacquired(attempts: number): void {
    const { ctx, input, readiness } = this.#parts;
    // What it showed while the microphone was away may stand since then.
    readiness.render();
    ctx.window.showMicrophoneStatus(
      '麦克风设备已重新取得',
      '正在后台确认输入信号；直播未停止，健康信号恢复后继续允许设备重取',
    );
    ctx.events.record('audio.input_device_reacquired', { inputGeneration: input.generation, attempts });
  }
}

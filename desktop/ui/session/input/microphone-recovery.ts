// Opens the microphone again after it was unplugged, muted or went dead. The session goes on whether or not that works.
import { SingleFlight } from '../../../src/shared/async.ts';
import { ExpeditableWait } from '../../audio/upload/reconnect-tools.ts';
import type { Parts } from '../session-parts.ts';

const RETRY_DELAYS_MS = [0, 1000, 3000];

type Neighbours = Parts<'analysis' | 'microphone' | 'stopper'>;

export class MicrophoneRecovery {
  readonly #parts: Neighbours;
  readonly #flight = new SingleFlight<void>();
  readonly #wait: ExpeditableWait;
  #faultPending = false;

  constructor(parts: Neighbours) {
    this.#parts = parts;
    this.#wait = new ExpeditableWait(parts.ctx.timers);
  }

  /** A recovery was begun, and the signal has not been good since. */
  get faultPending(): boolean {
    return this.#faultPending;
  }

  /** The first attempt closes the microphone inside this call. */
  begin(): Promise<void> {
    return this.#flight.run(() => this.#reopen());
  }

  /** Returns whether a fault was pending. */
  noteSignalGood(): boolean {
    const wasPending = this.#faultPending;
    this.#faultPending = false;
    return wasPending;
  }

  cancel(): void {
    this.#faultPending = false;
    this.#wait.cancel();
  }

  get #unwanted(): boolean {
    const { ctx, stopper } = this.#parts;
    return stopper.begun || !ctx.window.facts().liveRunning;
  }

  async #reopen(): Promise<void> {
    const { ctx, analysis, microphone } = this.#parts;
    if (this.#unwanted) return;
    this.#faultPending = true;
    for (const [index, delayMs] of RETRY_DELAYS_MS.entries()) {
      if (delayMs > 0) await this.#wait.wait(delayMs);
      if (this.#unwanted) return;
      analysis.restart();
      const opened = await microphone.start().then(
        () => true,
        () => false,
      );
      if (this.#unwanted) return;
      if (opened) return this.#reportReacquired(index + 1);
      ctx.events.record('audio.input_recovery_failed', {
        attempt: index + 1,
        maxAttempts: RETRY_DELAYS_MS.length,
        nextRetryDelayMs: RETRY_DELAYS_MS[index + 1] ?? null,
      });
    }
    ctx.window.showMicrophoneStatus(
      '麦克风暂不可用，直播继续',
      '后台重试未恢复收音；平台直播未停止，可检查设备后再次检查',
    );
  }

  #reportReacquired(attempts: number): void {
    const { ctx, microphone } = this.#parts;
    ctx.window.showMicrophoneStatus(
      '麦克风设备已重新取得',
      '正在后台确认输入信号；直播未停止，健康信号恢复后继续允许设备重取',
    );
    ctx.events.record('audio.input_device_reacquired', { inputGeneration: microphone.generation, attempts });
  }
}

// Connects a lost separate voice again, after growing delays and never in the middle of a cue that is being heard.
import { errorMessage } from '../../../../src/shared/errors.ts';
import { ExpeditableWait } from '../../expeditable-wait.ts';
import type { SessionContext } from '../../session-context.ts';
import { delayForAttempt, SPLIT_TTS_RECOVERY_DELAYS_MS } from '../../session-policy.ts';
import type { SessionEnding } from '../../stop/session-ending.ts';
import type { OutputGate } from '../output-gate.ts';

interface Neighbours {
  readonly ctx: SessionContext;
  readonly ending: SessionEnding;
  readonly gate: OutputGate;
}

export interface LostVoice {
  /** Resolves to false when a cue is still being heard after a long wait. */
  readonly hasPlayedOut: () => Promise<boolean> | undefined;
  /** Resolves to whether that worked. */
  readonly reconnect: () => Promise<boolean>;
  readonly isLost: () => boolean;
}

export class VoiceRecovery {
  readonly #parts: Neighbours;
  readonly #voice: LostVoice;
  readonly #wait: ExpeditableWait;
  #attempt = 0;
  #underWay = false;

  constructor(parts: Neighbours, voice: LostVoice) {
    this.#parts = parts;
    this.#voice = voice;
    this.#wait = new ExpeditableWait(parts.ctx.timers);
  }

  /** From the moment that an attempt is scheduled until it has ended. */
  get underWay(): boolean {
    return this.#underWay;
  }

  schedule(): void {
    const { ctx, ending, gate } = this.#parts;
    if (gate.stopping || this.#underWay) return;
    this.#underWay = true;
    const attempt = ++this.#attempt;
    // A stop waits only some seconds for it.
    const delayMs = delayForAttempt(SPLIT_TTS_RECOVERY_DELAYS_MS, ending.begun ? 1 : attempt);
    void this.#recover(attempt, delayMs);
    ctx.events.recordVoice(ctx.voiceProvider, '.tts.background_recovery_scheduled', { attempt, delayMs });
  }

  /** The next failure starts with the shortest delay. */
  forgetAttempts(): void {
    this.#attempt = 0;
  }

  retryNow(): void {
    this.#wait.expedite(0);
  }

  cancel(): void {
    this.#wait.cancel();
  }

  async #recover(attempt: number, delayMs: number): Promise<void> {
    const { ctx, gate } = this.#parts;
    const { events, voiceProvider } = ctx;
    try {
      await this.#wait.wait(delayMs);
      const playedOut = await this.#voice.hasPlayedOut();
      if (gate.stopping) return;
      if (!playedOut)
        return events.recordVoice(voiceProvider, '.tts.background_recovery_waiting_for_playback_boundary', undefined);
      const connected = await this.#voice.reconnect();
      events.recordVoice(voiceProvider, '.tts.background_recovery_completed', { connected, attempt });
    } catch (error) {
      const detail = { attempt, errorLength: errorMessage(error).length };
      if (!gate.stopping) events.recordVoice(voiceProvider, '.tts.background_recovery_failed', detail);
    } finally {
      this.#underWay = false;
      if (this.#voice.isLost()) this.schedule();
    }
  }
}

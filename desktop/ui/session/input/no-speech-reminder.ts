// Decides when a silent seller is reminded: after 45 seconds, then every two minutes.

const FIRST_REMINDER_MS = 45_000;
const NEXT_REMINDER_MS = 120_000;

export class NoSpeechReminderThrottle {
  #nextReminderAt: number | null = null;

  /** Returns true when a reminder is due now. */
  observe(speaking: boolean, suppressed: boolean, nowMs: number): boolean {
    if (speaking || suppressed || this.#nextReminderAt === null) {
      this.#nextReminderAt = nowMs + FIRST_REMINDER_MS;
      return false;
    }
    if (nowMs < this.#nextReminderAt) return false;
    this.#nextReminderAt = nowMs + NEXT_REMINDER_MS;
    return true;
  }
}

// Knows a connection's age, and whether the provider has translated all that was said: only then may another take over.
import type { AudioClass } from '../../audio/upload/audio-queue.ts';
import { SpeechTimeline } from '../hearing/speech-timeline.ts';

/**
 * Ages and waits in milliseconds. The constructor lays the given options over these one by one, so
 * a caller may change a single limit.
 */
const DEFAULTS = {
  proactiveRolloverAfterMs: 240_000,
  minimumQuietBeforeRolloverMs: 2500,
  rapidCloseThresholdMs: 15_000,
  rolloverRetryCooldownMs: 30_000,
};

export interface ActiveCloseRecord {
  readonly sessionAgeMs: number | null;
  readonly rapidCloseCount: number;
}

export class TranslationConnectionLifecycle {
  readonly #options: typeof DEFAULTS;
  #speech = new SpeechTimeline();
  /**
   * Stands in for the ready time when a connection ends before it was ready.
   */
  #attemptAtMs: number | null = null;
  #readyAtMs: number | null = null;
  #hasEverBeenReady = false;
  #rapidCloseCount = 0;
  #rolloverInProgress = false;
  #rolloverRetryAfterMs = 0;

  constructor(options: Partial<typeof DEFAULTS> = {}) {
    this.#options = { ...DEFAULTS, ...options };
  }

  get hasEverBeenReady(): boolean {
    return this.#hasEverBeenReady;
  }

  /** Of the present connection. */
  get speech(): SpeechTimeline {
    return this.#speech;
  }

  /**
   * Leaves the ready time alone, so an attempt made during a rollover does not make the present
   * connection look younger.
   */
  markConnectionAttemptStarted(nowMs: number): void {
    this.#attemptAtMs = nowMs;
  }

  markReady(nowMs: number): void {
    this.#hasEverBeenReady = true;
    this.#readyAtMs = nowMs;
    // What was said on the former connection goes with its timeline. A checkpoint taken before
    // this call says nothing about the new one.
    this.#speech = new SpeechTimeline(nowMs);
  }

  observeAudio(audioClass: AudioClass, nowMs: number): void {
    if (audioClass === 'speech') this.observeLocalSpeechCandidate(nowMs);
  }

  observeLocalSpeechCandidate(nowMs: number): void {
    this.#speech.lastSpeechAtMs = nowMs;
    // Makes every checkpoint from before this moment stale, even when the provider has caught up
    // again.
    this.#speech.sequence++;
  }

  observeTransmittedAudio(audioClass: AudioClass, durationMs: number): void {
    if (durationMs > 0) this.#speech.transmit(audioClass, durationMs);
  }

  markProviderSpeechStarted(unitId: string, startMs: number): void {
    this.#speech.isLocated = true;
    this.#speech.begin(unitId, startMs);
  }

  markProviderSpeechStopped(unitId: string, endMs: number): void {
    this.#speech.isLocated = true;
    this.#speech.end(unitId, endMs);
  }

  markProviderTranslationFinalForSource(unitId: string): void {
    this.#speech.translate(unitId);
  }

  providerCaughtUpToLatestSpeech(): boolean {
    return this.#speech.caughtUpToLatestSpeech;
  }

  /**
   * Gives the speech sequence instead of a plain yes, so that the caller can ask later whether
   * anything was said meanwhile. With 2500 ms of quiet and the last speech at 10,000, the result
   * is null until 12,500. Compare it with null, not for truth, since it is a number.
   */
  createSafeHandoffCheckpoint(nowMs: number, quietMs = this.#options.minimumQuietBeforeRolloverMs): number | null {
    const { caughtUpToLatestSpeech, lastSpeechAtMs, sequence } = this.#speech;
    return caughtUpToLatestSpeech && nowMs - lastSpeechAtMs >= quietMs ? sequence : null;
  }

  isSafeHandoffCheckpointCurrent(checkpoint: number): boolean {
    return checkpoint === this.#speech.sequence && this.#speech.caughtUpToLatestSpeech;
  }

  sessionAge(nowMs: number): number | null {
    return this.#readyAtMs === null ? null : Math.max(0, nowMs - this.#readyAtMs);
  }

  /** The connection is old enough. */
  rolloverDue(nowMs: number): boolean {
    // Before readiness the age is null and counts as -1, which stays below a limit of 0 too. Ready
    // at 10,000, a connection is due from 250,000 by default.
    return (
      (this.sessionAge(nowMs) ?? -1) >= this.#options.proactiveRolloverAfterMs &&
      !this.#rolloverInProgress &&
      nowMs >= this.#rolloverRetryAfterMs
    );
  }

  shouldRollover(nowMs: number, audioClass: AudioClass, outputSettled: boolean): boolean {
    return (
      this.rolloverDue(nowMs) &&
      outputSettled &&
      audioClass === 'suppressed_silence' &&
      this.createSafeHandoffCheckpoint(nowMs) !== null
    );
  }

  /** Returns false when a rollover is running already. */
  beginRollover(): boolean {
    if (this.#rolloverInProgress) return false;
    this.#rolloverInProgress = true;
    return true;
  }

  completeRollover(nowMs: number): void {
    this.#rolloverInProgress = false;
    this.#rolloverRetryAfterMs = 0;
    this.markReady(nowMs);
  }

  failRollover(nowMs: number): void {
    this.#rolloverInProgress = false;
    // The old connection keeps its age and would be due again at once. After a failure at 300,000,
    // this holds the next try back until 330,000.
    this.#rolloverRetryAfterMs = nowMs + this.#options.rolloverRetryCooldownMs;
  }

  recordActiveClose(nowMs: number): ActiveCloseRecord {
    const { rapidCloseThresholdMs } = this.#options;
    const sinceMs = this.#readyAtMs ?? this.#attemptAtMs;
    const sessionAgeMs = sinceMs === null ? null : Math.max(0, nowMs - sinceMs);
    // Ready at 5000 and closed at 12,000, a connection lasted 7000 ms and adds one; closed at
    // 25,000, it sets the count back to 0. Without any start time the age counts as 0, thus as
    // rapid, so call this once for each close.
    const rapidCloseCount = (sessionAgeMs ?? 0) < rapidCloseThresholdMs ? this.#rapidCloseCount + 1 : 0;
    this.#rapidCloseCount = rapidCloseCount;
    this.#attemptAtMs = this.#readyAtMs = null;
    this.#rolloverInProgress = false;
    return { sessionAgeMs, rapidCloseCount };
  }
}

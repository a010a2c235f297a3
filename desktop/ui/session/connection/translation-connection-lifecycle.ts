// Knows a connection's age, and whether the provider has translated all that was said: only then may another take over.
import { BoundedMap, BoundedSet } from '../../../src/shared/bounded.ts';
import type { AudioClass } from '../../audio/upload/ingress-buffer.ts';

const DEFAULTS = {
  proactiveRolloverAfterMs: 240_000,
  minimumQuietBeforeRolloverMs: 2500,
  rapidCloseThresholdMs: 15_000,
  maximumRapidCloses: 3,
  rolloverRetryCooldownMs: 30_000,
};
const REMEMBERED_UNITS = 64;

export interface ActiveCloseRecord {
  readonly sessionAgeMs: number | null;
  readonly rapidCloseCount: number;
  readonly shouldStop: boolean;
}

/** The speech of one connection. Positions are milliseconds of audio sent on it, as the provider counts them too. */
class SpeechTimeline {
  /** Grows with every sign of local speech. A checkpoint is a value of it. */
  sequence = 0;
  lastSpeechAtMs = -Infinity;
  transmittedMs = 0;
  burstActive = false;
  lastBurst: { readonly startMs: number; readonly endMs: number } | null = null;
  readonly providerStarts = new BoundedMap<string, number>(REMEMBERED_UNITS);
  lastStartedUnitId = '';
  lastProviderSegment: { readonly unitId: string; readonly startMs: number; readonly endMs: number } | null = null;
  readonly translatedUnits = new BoundedSet<string>(REMEMBERED_UNITS);
}

export class TranslationConnectionLifecycle {
  readonly #options: typeof DEFAULTS;
  #speech = new SpeechTimeline();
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

  /** The provider has noticed speech and not translated it yet. Our own detector may have missed it. */
  get translationDue(): boolean {
    const { lastStartedUnitId, translatedUnits } = this.#speech;
    return lastStartedUnitId !== '' && !translatedUnits.has(lastStartedUnitId);
  }

  markConnectionAttemptStarted(nowMs: number): void {
    this.#attemptAtMs = nowMs;
  }

  markReady(nowMs: number): void {
    this.#hasEverBeenReady = true;
    this.#readyAtMs = nowMs;
    this.#speech = new SpeechTimeline();
  }

  observeAudio(audioClass: AudioClass, nowMs: number): void {
    if (audioClass === 'speech') this.observeLocalSpeechCandidate(nowMs);
  }

  observeLocalSpeechCandidate(nowMs: number): void {
    this.#speech.lastSpeechAtMs = nowMs;
    this.#speech.sequence++;
  }

  observeTransmittedAudio(audioClass: AudioClass, durationMs: number): void {
    if (durationMs <= 0) return;
    const speech = this.#speech;
    const startMs = speech.burstActive && speech.lastBurst ? speech.lastBurst.startMs : speech.transmittedMs;
    speech.transmittedMs += durationMs;
    if (audioClass === 'suppressed_silence') speech.burstActive = false;
    if (audioClass !== 'speech') return;
    speech.burstActive = true;
    speech.lastBurst = { startMs, endMs: speech.transmittedMs };
  }

  markProviderSpeechStarted(unitId: string, startMs: number): void {
    if (startMs < 0) return;
    this.#speech.providerStarts.set(unitId, startMs);
    this.#speech.lastStartedUnitId = unitId;
  }

  markProviderSpeechStopped(unitId: string, endMs: number): void {
    const speech = this.#speech;
    const startMs = speech.providerStarts.get(unitId);
    if (startMs === undefined || endMs < startMs || endMs < (speech.lastProviderSegment?.endMs ?? 0)) return;
    speech.lastProviderSegment = { unitId, startMs, endMs };
  }

  markProviderTranslationFinalForSource(unitId: string): void {
    if (unitId) this.#speech.translatedUnits.add(unitId);
  }

  providerCaughtUpToLatestSpeech(): boolean {
    const { lastBurst: burst, lastProviderSegment: segment, translatedUnits } = this.#speech;
    if (!burst) return true;
    if (!segment) return false;
    return segment.endMs > burst.startMs && segment.startMs < burst.endMs && translatedUnits.has(segment.unitId);
  }

  createSafeHandoffCheckpoint(nowMs: number, quietMs = this.#options.minimumQuietBeforeRolloverMs): number | null {
    const { lastSpeechAtMs, sequence } = this.#speech;
    return this.providerCaughtUpToLatestSpeech() && nowMs - lastSpeechAtMs >= quietMs ? sequence : null;
  }

  isSafeHandoffCheckpointCurrent(checkpoint: number): boolean {
    return checkpoint === this.#speech.sequence && this.providerCaughtUpToLatestSpeech();
  }

  sessionAge(nowMs: number): number | null {
    return this.#readyAtMs === null ? null : Math.max(0, nowMs - this.#readyAtMs);
  }

  shouldRollover(nowMs: number, audioClass: AudioClass, outputSettled: boolean): boolean {
    return (
      (this.sessionAge(nowMs) ?? -1) >= this.#options.proactiveRolloverAfterMs &&
      !this.#rolloverInProgress &&
      nowMs >= this.#rolloverRetryAfterMs &&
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
    this.#rolloverRetryAfterMs = nowMs + this.#options.rolloverRetryCooldownMs;
  }

  recordActiveClose(nowMs: number): ActiveCloseRecord {
    const { rapidCloseThresholdMs, maximumRapidCloses } = this.#options;
    const sinceMs = this.#readyAtMs ?? this.#attemptAtMs;
    const sessionAgeMs = sinceMs === null ? null : Math.max(0, nowMs - sinceMs);
    const rapidCloseCount = (sessionAgeMs ?? 0) < rapidCloseThresholdMs ? this.#rapidCloseCount + 1 : 0;
    this.#rapidCloseCount = rapidCloseCount;
    this.#attemptAtMs = this.#readyAtMs = null;
    this.#rolloverInProgress = false;
    return {
      sessionAgeMs,
      rapidCloseCount,
      shouldStop: !this.#hasEverBeenReady && rapidCloseCount >= maximumRapidCloses,
    };
  }
}

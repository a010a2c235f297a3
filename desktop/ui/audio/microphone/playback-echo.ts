// Notices when the microphone carries the translated voice that was just played, which would be translated again.
import { steadyNow } from '../../../src/shared/timers.ts';
import { rmsDbfs } from './chunk-health.ts';

export const AUDIBLE_ECHO_DB = -55;

/** Returns 0 to 1, whatever the gain or sign. Compares sample by sample and does not search for a delay. */
export function normalizedCorrelation(a: Int16Array, b: Int16Array): number {
  let product = 0;
  let energyOfA = 0;
  let energyOfB = 0;
  // Only the length both have in common is compared; if one is empty, the result is 0.
  for (let k = Math.min(a.length, b.length) - 1; k >= 0; k--) {
    product += a[k]! * b[k]!;
    energyOfA += a[k]! * a[k]!;
    energyOfB += b[k]! * b[k]!;
  }
  // A product other than zero implies energy in both, so the division is never by zero. For 3, 4
  // against -6, -8 it is 50 / √(25 · 100) = 1.
  return product === 0 ? 0 : Math.abs(product) / Math.sqrt(energyOfA * energyOfB);
}

export interface PlaybackEchoEvaluation {
  readonly risk: boolean;
  readonly confirmedRisk: boolean;
  readonly consecutiveRiskChunks: number;
  readonly similarity: number;
}

const DEFAULTS = { now: steadyNow, threshold: 0.88, confirmationChunks: 3, retentionMs: 2500, maxChunks: 30 };

export class PlaybackEchoMonitor {
  readonly #options: Readonly<typeof DEFAULTS>;
  #played: { at: number; samples: Int16Array }[] = [];
  #consecutiveRiskChunks = 0;

  constructor(options: Partial<typeof DEFAULTS> = {}) {
    const given = { ...DEFAULTS, ...options };
    // At least 1, since with 0 even a chunk without any risk would be confirmed.
    this.#options = { ...given, confirmationChunks: Math.max(1, Math.round(given.confirmationChunks)) };
  }

  rememberPlayback(chunk: Int16Array): void {
    // The copy keeps the remembered sound unchanged if the caller reuses its array.
    this.#played.push({ at: this.#options.now(), samples: chunk.slice() });
    this.#prune();
  }

  evaluateMicrophone(chunk: Int16Array): PlaybackEchoEvaluation {
    this.#prune();
    // The leading 0 is the result when nothing is remembered; without it, the maximum of nothing
    // would be -Infinity.
    const similarity = Math.max(0, ...this.#played.map(({ samples }) => normalizedCorrelation(chunk, samples)));
    const risk = similarity >= this.#options.threshold && rmsDbfs(chunk) > AUDIBLE_ECHO_DB;
    // A single chunk without risk ends the run, so with the default of 3 only three risky chunks
    // in a row confirm an echo.
    const consecutiveRiskChunks = risk ? this.#consecutiveRiskChunks + 1 : 0;
    this.#consecutiveRiskChunks = consecutiveRiskChunks;
    const confirmedRisk = consecutiveRiskChunks >= this.#options.confirmationChunks;
    return { risk, confirmedRisk, consecutiveRiskChunks, similarity };
  }

  reset(): void {
    this.#played = [];
    this.#consecutiveRiskChunks = 0;
  }

  #prune(): void {
    const { now, retentionMs, maxChunks } = this.#options;
    const oldest = now() - retentionMs;
    // Age is checked first, then the number: of the pieces still young enough, the newest
    // `maxChunks` stay.
    this.#played = this.#played.filter(({ at }) => at >= oldest).slice(-maxChunks);
  }
}

// Samples the host's own memory during a soak.
import { backgroundTimers } from '../../base/background-timers.ts';
import type { Timer, Timers } from '../../shared/timers.ts';

type Figure = number | null;
type Reading = Readonly<Record<'heapUsed' | 'rss', Figure>>;

export interface SamplerOptions {
  readonly readMemory?: () => Readonly<Record<keyof Reading, number>>;
  readonly timers?: Timers;
  readonly intervalMs?: number;
}

/**
 * Turns NaN, an infinity or a negative number into null, so an unusable reading can't enter the
 * peak or the growth. Zero is kept.
 */
const figure = (bytes: number): Figure => (Number.isFinite(bytes) && bytes >= 0 ? bytes : null);
/**
 * An unusable value leaves the peak as it was, and a null peak counts as 0: higher(null, 5) gives
 * 5, higher(7, null) gives 7.
 */
const higher = (peak: Figure, value: Figure) => (value === null ? peak : Math.max(peak ?? 0, value));
/**
 * Negative when memory shrank. Null when either end is unusable, so a missing figure can't pass
 * for "no growth".
 */
const growth = (from: Figure, to: Figure) => (from === null || to === null ? null : to - from);

/** Takes its first sample at once. */
export function createCandidateSoakMainMemoryCollector(options: SamplerOptions = {}) {
  const { readMemory = () => process.memoryUsage(), timers = backgroundTimers, intervalMs = 1000 } = options;
  function read(): Reading {
    const { heapUsed, rss } = readMemory();
    return { heapUsed: figure(heapUsed), rss: figure(rss) };
  }

  const initial = read();
  let peak = initial;
  let samples = 1;
  let timer: Timer | undefined;

  function sample(): void {
    const { heapUsed, rss } = read();
    // The two peaks are tracked apart, so they may come from different samples.
    peak = { heapUsed: higher(peak.heapUsed, heapUsed), rss: higher(peak.rss, rss) };
    samples++;
  }

  return {
    start(): void {
      // `??=` keeps a second call from starting another timer. An interval below 250 ms is raised
      // to 250.
      timer ??= timers.setRepeatingTimer(sample, Math.max(250, intervalMs));
    },

    stop() {
      timers.clearTimer(timer);
      // One last sample lets the peak include the moment of stopping. A run stopped before its
      // first tick therefore reports two samples.
      sample();
      const final = read();
      return {
        process: 'electron-main',
        initial,
        peak,
        final,
        samples,
        heapGrowthBytes: growth(initial.heapUsed, final.heapUsed),
        rssGrowthBytes: growth(initial.rss, final.rss),
      };
    },
  };
}

export type CandidateSoakMainMemoryRecord = ReturnType<
  ReturnType<typeof createCandidateSoakMainMemoryCollector>['stop']
>;

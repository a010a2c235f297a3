// How every benchmark sums up and prints what it measured.
import { availableParallelism, loadavg } from 'node:os';

export function percentile(samples: readonly number[], share: number): number {
  const sorted = samples.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(share * sorted.length))] ?? Number.NaN;
}

export const median = (samples: readonly number[]) => percentile(samples, 0.5);

export function msOf(run: () => unknown): number {
  const start = performance.now();
  run();
  return performance.now() - start;
}

export function report(what: string, figure: number, unit: string): void {
  const digits = figure.toLocaleString('en', { maximumSignificantDigits: 3 });
  console.log(`  ${what.padEnd(72)} ${digits.padStart(10)} ${unit}`);
}

/** A figure above its limit, or one that is missing, fails the run. */
export function reportLimited(what: string, figure: number, unit: string, limit: number): void {
  const holds = figure <= limit;
  report(`${what} (limit ${limit})`, figure, holds ? unit : `${unit}  TOO HIGH`);
  if (!holds) process.exitCode = 1;
}

export const reportLoad = () =>
  report(`load of the last minute, on ${availableParallelism()} cores`, loadavg()[0]!, '');

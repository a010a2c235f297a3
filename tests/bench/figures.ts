// How every benchmark sums up and prints what it measured.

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

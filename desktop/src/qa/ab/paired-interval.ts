// The 95 % t-interval of the mean of paired differences.

/** Two-sided Student-t values for 1 to 30 degrees of freedom. */
const T_CRITICAL_95 = [
  12.706, 4.303, 3.182, 2.776, 2.571, 2.447, 2.365, 2.306, 2.262, 2.228, 2.201, 2.179, 2.16, 2.145, 2.131, 2.12, 2.11,
  2.101, 2.093, 2.086, 2.08, 2.074, 2.069, 2.064, 2.06, 2.056, 2.052, 2.048, 2.045, 2.042,
];

export const tCritical95 = (degreesOfFreedom: number) => T_CRITICAL_95[degreesOfFreedom - 1] ?? 1.96;

export const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);

/** Null for fewer than two values, which have no variance. */
export function pairedMeanInterval95(values: readonly number[]) {
  const pairCount = values.length;
  if (pairCount < 2) return null;
  const mean = sum(values) / pairCount;
  const variance = sum(values.map((value) => (value - mean) ** 2)) / (pairCount - 1);
  const margin = tCritical95(pairCount - 1) * Math.sqrt(variance / pairCount);
  return { mean, lower: mean - margin, upper: mean + margin, pairCount };
}

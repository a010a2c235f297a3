// Measures the memory that a process retains, for tests and benchmarks that look for a leak.
import { collectGarbage } from '../collect-garbage.ts';

/** Bytes of the heap and of byte arrays, after a full collection. */
export function memoryInUse(): number {
  // Twice: the memory behind collected arrays is given back only by the next round.
  collectGarbage('major');
  collectGarbage('major');
  const { heapUsed, arrayBuffers } = process.memoryUsage();
  return heapUsed + arrayBuffers;
}

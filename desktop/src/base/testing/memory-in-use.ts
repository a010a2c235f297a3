// Measures the memory that a process retains, for tests and benchmarks that look for a leak.
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

setFlagsFromString('--expose-gc');
const collectGarbage: () => void = runInNewContext('gc');

/** Bytes of the heap and of byte arrays, after a full collection. */
export function memoryInUse(): number {
  // Twice: the memory behind collected arrays is given back only by the next round.
  collectGarbage();
  collectGarbage();
  const { heapUsed, arrayBuffers } = process.memoryUsage();
  return heapUsed + arrayBuffers;
}

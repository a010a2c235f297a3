// Runs a garbage collection now, for the rare caller that knows it would otherwise come at a worse moment.
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

/** "minor" looks at the young objects only. Does nothing on a runtime that ignores the flag. */
export function collectGarbage(type: 'minor' | 'major'): void {
  setFlagsFromString('--expose-gc');
  runInNewContext('globalThis.gc?.({ type })', { type });
}

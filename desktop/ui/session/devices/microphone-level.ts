// How far the level bar of the microphone card is filled.
import { clamp } from '../../../src/shared/values.ts';

export function microphoneLevelPercent(levelDb: number): number {
  return clamp((levelDb + 65) * 2.15, 2, 100);
}

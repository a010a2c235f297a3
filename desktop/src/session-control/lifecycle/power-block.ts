// Keeps the system from suspending the application while a session runs.
import type { Power } from '../../platform/platform.ts';

export function createPowerBlock(power: Power) {
  let powerBlockerId: number | null = null;

  function release(): void {
    if (powerBlockerId !== null && power.blocking(powerBlockerId)) power.release(powerBlockerId);
    powerBlockerId = null;
  }

  function hold(): void {
    release();
    powerBlockerId = power.block();
  }

  return Object.freeze({ hold, release });
}

export type PowerBlock = ReturnType<typeof createPowerBlock>;

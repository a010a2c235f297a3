// Ends a source-witness run, but only after both the host and the main window have finished their part of the stop.
import { SingleFlight } from '../../shared/async.ts';
import type { SourceWitnessStopReply } from '../../shared/session-control/start-and-stop.ts';
import type { SessionControlPorts } from '../ports.ts';

const REFUSED = { accepted: false, exitScheduled: false } as const;
const ACCEPTED = { accepted: true, exitScheduled: true } as const;

export function createSourceWitnessExit(ports: SessionControlPorts) {
  const { isSourceWitnessRun, runtime, runtimeStopCoordinator, metrics, desktop, timers } = ports;
  const completion = new SingleFlight<void>();
  let phase: 'no-durable-stop' | 'awaiting-window' | 'exiting' = 'no-durable-stop';

  async function scheduleExit(): Promise<void> {
    await metrics.flush();
    phase = 'exiting';
    // In a later turn, so that the window still gets its reply.
    timers.setTimer(() => {
      if (!desktop.isQuitting()) desktop.quit();
    }, 0);
  }

  return Object.freeze({
    stopIsDurable(): void {
      if (phase === 'no-durable-stop') phase = 'awaiting-window';
    },

    async acknowledge(): Promise<SourceWitnessStopReply> {
      if (!isSourceWitnessRun) return { ...REFUSED, reasonCode: 'not-source-witness' };
      if (runtimeStopCoordinator.stopping || runtime.snapshot())
        return { ...REFUSED, reasonCode: 'runtime-still-active' };
      if (phase === 'exiting') return { ...ACCEPTED, duplicate: true };
      if (phase === 'no-durable-stop') return { ...REFUSED, reasonCode: 'stop-not-durable' };
      const duplicate = completion.running !== null;
      await completion.run(scheduleExit);
      return { ...ACCEPTED, duplicate };
    },
  });
}

export type SourceWitnessExit = ReturnType<typeof createSourceWitnessExit>;

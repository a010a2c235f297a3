// Session control: joins the start, the stop and the takeover of the one live session, and tells who is busy with it.
import { createSessionControlHandlers, createUnbridgedRequests } from './handlers.ts';
import { createPowerBlock } from './lifecycle/power-block.ts';
import { createSourceWitnessExit } from './lifecycle/source-witness-exit.ts';
import { runtimeStartBoundaryDependencies } from './lifecycle/start/start-plan.ts';
import { createSessionStarter } from './lifecycle/start/start-session.ts';
import { createSessionStopper } from './lifecycle/stop-session.ts';
import { createTakeover } from './lifecycle/takeover.ts';
import type { SessionControlPorts } from './ports.ts';
import { probeProxy } from './probes/proxy-probe.ts';
import { buildCurrentSupportReport } from './reports/current-report.ts';

export function createSessionControl(ports: SessionControlPorts) {
  const { runtime, runtimeStopCoordinator: coordinator } = ports;
  const takeover = createTakeover(ports);
  const powerBlock = createPowerBlock(ports.desktop.power);
  const sourceWitnessExit = createSourceWitnessExit(ports);
  const stopper = createSessionStopper(ports, { takeover, powerBlock, sourceWitnessExit });
  const starter = createSessionStarter(ports, { takeover, powerBlock, stop: stopper.stop });
  let stopUnconfirmed = false;

  /** A session is open, a start has been admitted, or a takeover is pending. */
  const isRuntimeBusy = () => runtime.snapshot() !== null || starter.underWay().length > 0 || takeover.isPending();

  /** For a page that has crashed or was reloaded: nobody else would end its session, or a start that it has sent. */
  async function endPageSession(reason: string): Promise<void> {
    const stopped = isRuntimeBusy() && stopper.stop(reason);
    await Promise.all([stopped, starter.abandonStarts()]);
  }

  /** For the shutdown: lets every start and stop end while the stores and the log are still open. Never fails. */
  async function finishWorkUnderWay(): Promise<void> {
    while (coordinator.stopping || starter.underWay().length > 0) {
      const [stop] = await Promise.allSettled([coordinator.waitForStop(), ...starter.underWay()]);
      stopUnconfirmed ||= stop.status === 'fulfilled' && stop.value?.hostedStopState === 'RECONCILING';
    }
    await stopper.historyEnded();
  }

  return Object.freeze({
    handlers: createSessionControlHandlers(ports, {
      start: starter.start,
      stop: stopper.stop,
      acknowledgeStop: sourceWitnessExit.acknowledge,
    }),
    unbridgedRequests: createUnbridgedRequests(ports, takeover),
    isRuntimeBusy,
    endPageSession,
    stopRuntime: stopper.stop,
    finishWorkUnderWay,
    /** The service did not confirm a platform stop for which `finishWorkUnderWay` has waited. */
    awaitedStopWasUnconfirmed: () => stopUnconfirmed,
    releasePowerBlock: powerBlock.release,
    buildCurrentSupportReport: () => buildCurrentSupportReport(ports),
    probeProxy: (address: unknown) => probeProxy(ports, address),
    runtimeStartBoundaryDependencies: () => runtimeStartBoundaryDependencies(ports),
  });
}

export type SessionControl = ReturnType<typeof createSessionControl>;

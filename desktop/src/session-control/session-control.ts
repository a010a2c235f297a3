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
  const starter = createSessionStarter(ports, takeover, powerBlock);
  const stopper = createSessionStopper(ports, { takeover, powerBlock, sourceWitnessExit });
  let stopUnconfirmed = false;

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
    /** A session is open, a start has been admitted, or a takeover is pending. */
    isRuntimeBusy: () => runtime.snapshot() !== null || starter.underWay().length > 0 || takeover.isPending(),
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

// Fills the ports of the release tests' runs with the host's own services. An ordinary start never calls this.
import type { TestRunPorts } from '../../qa/modes/test-modes.ts';
import { orchestrateRuntimeStartBoundary } from '../../session-control/lifecycle/start/runtime-start-boundary.ts';
import { readRecentLogRecords } from '../../session-control/reports/log-tail.ts';
import type { HostState } from '../host-state.ts';
import type { HostServices } from '../services.ts';

export function testRunPorts({ platform, log, timers }: HostState, services: HostServices): TestRunPorts {
  const { sessionControl, logger } = services;
  return {
    lifecycle: platform.lifecycle,
    log,
    timers,
    askStartBoundary: (request) =>
      orchestrateRuntimeStartBoundary(request, sessionControl.runtimeStartBoundaryDependencies()),
    recentLogRecords: () => logger.flush().then(() => readRecentLogRecords(logger.file)),
    buildCurrentSupportReport: sessionControl.buildCurrentSupportReport,
  };
}

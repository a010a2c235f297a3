// The requests that pages may send to session control. Their senders have been checked before a handler runs.
import type { BridgeGuard } from '../shared/bridge/bridge-contract.ts';
import type { BridgeHandlers, RequestSender } from '../shared/bridge/bridge-sides.ts';
import type {
  RuntimeStartResult,
  RuntimeStopResult,
  SourceWitnessStopReply,
} from '../shared/session-control/start-and-stop.ts';
import { fieldsOf } from '../shared/unchecked.ts';
import { asRecord, textOf } from '../shared/values.ts';
import type { StartRequest } from './lifecycle/start/start-request.ts';
import type { Takeover } from './lifecycle/takeover.ts';
import type { SessionControlPorts } from './ports.ts';
import { probeConnection } from './probes/connection-probe.ts';
import { answerPriorityRequest } from './probes/priority-request.ts';
import { probeProxy } from './probes/proxy-probe.ts';
import { buildCloudSupportReport } from './reports/cloud-report.ts';
import { buildCurrentSupportReport } from './reports/current-report.ts';
import { exportLogs, exportSessionMetrics, exportSupportReport, metricsScopeOf } from './reports/exports.ts';
import { recordRuntimeEvent } from './runtime-events.ts';

/**
 * The operations that change the session. They are passed in, so the handlers hold no session
 * state themselves.
 */
export interface SessionVerbs {
  start(request: StartRequest, sender: RequestSender): Promise<RuntimeStartResult>;
  stop(reason: string | undefined): Promise<RuntimeStopResult | null>;
  acknowledgeStop(): Promise<SourceWitnessStopReply>;
}

/**
 * Each handler with an argument passes it through a converter or hands it to a probe that takes it
 * raw; the work happens in the session verbs, probes, reports and ports.
 */
export function createSessionControlHandlers(ports: SessionControlPorts, session: SessionVerbs) {
  return {
    // A method and not an arrow function, because the bridge supplies the sender as `this`. An
    // arrow function would lose it; `recordEvent` depends on the same rule.
    startRuntime(metadata) {
      return session.start(fieldsOf(metadata), this);
    },
    // Empty text becomes undefined, so it counts as no reason given. A default parameter replaces
    // undefined but would let '' through.
    stopRuntime: (reason) => session.stop(textOf(reason) || undefined),
    completeSourceWitnessStop: session.acknowledgeStop,
    probeConnection: (request) => probeConnection(ports, fieldsOf(request)),
    probeProxy: (address) => probeProxy(ports, address),
    // The page learns from `accepted` whether the event was taken.
    recordEvent(event) {
      return { accepted: recordRuntimeEvent(ports, this, fieldsOf(event)) };
    },
    // Viewing and exporting share `metricsScopeOf`, so the same scope argument selects the same
    // metrics in both.
    getSessionMetrics: (scope) => ports.metrics.get(metricsScopeOf(scope)),
    exportSessionMetrics: (scope) => exportSessionMetrics(ports, metricsScopeOf(scope)),
    exportSupportReport: () => exportSupportReport(ports),
    exportLogs: () => exportLogs(ports),
    // Membership receives a function, not a finished report, so nothing is gathered until it calls
    // that function. The cloud report is derived from the current support report.
    submitSupportReport: () =>
      ports.membership.submitSupportReport(async () => buildCloudSupportReport(await buildCurrentSupportReport(ports))),
  } satisfies Partial<BridgeHandlers>;
}

/**
 * `from` only declares which senders are allowed. The handlers below don't look at the sender, so
 * whoever dispatches a request must apply the guard first.
 */
export interface UnbridgedRequest {
  readonly from: BridgeGuard;
  handle(request: unknown): unknown;
}

/** The host answers these, but the bridge has no member for them: no page of this version sends one. */
export function createUnbridgedRequests(
  ports: SessionControlPorts,
  takeover: Takeover,
): Record<string, UnbridgedRequest> {
  // The keys are the request names. `asRecord` lets a handler read fields even when the request is
  // null.
  return {
    probeProviderPriority: { from: 'trusted', handle: (request) => answerPriorityRequest(ports, asRecord(request)) },
    confirmProviderFailoverBoundary: {
      from: 'main',
      // The id is passed on unconverted, so the takeover gets whatever value was sent, or
      // undefined when the field is missing.
      handle: (request) => takeover.confirm(asRecord(request).previousSessionId),
    },
    abortProviderFailover: { from: 'main', handle: (request) => takeover.abort(asRecord(request).previousSessionId) },
  };
}

// The bridge's request members for the live session: its start and stop, probes, metrics and diagnostics.
import type { SavedFile } from '../bridge/saved-file.ts';
import type { Ticket } from '../membership/membership-types.ts';
import type { ConnectionProbeRequest, ConnectionProbeResult, ProxyProbeResult } from './connection-probe.ts';
import type { MetricsScope, SessionMetricsSnapshot } from './metrics/metrics-snapshot.ts';
import type {
  RuntimeStartMetadata,
  RuntimeStartResult,
  RuntimeStopResult,
  SourceWitnessStopReply,
} from './start-and-stop.ts';

export interface SessionControlCalls {
  exportLogs(): SavedFile;
  exportSupportReport(): SavedFile;
  submitSupportReport(): Ticket;
  probeConnection(request: ConnectionProbeRequest): ConnectionProbeResult;
  probeProxy(proxyBaseUrl: string): ProxyProbeResult;
  startRuntime(metadata: RuntimeStartMetadata): RuntimeStartResult;
  /** Null when there was nothing to stop. */
  stopRuntime(reason?: string): RuntimeStopResult | null;
  completeSourceWitnessStop(): SourceWitnessStopReply;
  /** `accepted`: the session metrics applied the event. Most events are logged either way. */
  recordEvent(type: string, detail?: object): { readonly accepted: boolean };
  getSessionMetrics(scope?: MetricsScope): SessionMetricsSnapshot | null;
  exportSessionMetrics(scope?: MetricsScope): SavedFile<{ readonly sessionId: string; readonly scope: MetricsScope }>;
}

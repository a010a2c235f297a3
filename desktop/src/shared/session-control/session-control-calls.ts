// The bridge's request members for the live session: its start and stop, probes, metrics and diagnostics.
import type { Ticket } from '../membership/membership-types.ts';

export interface SessionControlCalls {
  exportLogs(): unknown;
  exportSupportReport(): unknown;
  submitSupportReport(): Ticket;
  probeConnection(request: unknown): unknown;
  probeProxy(proxyBaseUrl: unknown): unknown;
  startRuntime(metadata: unknown): unknown;
  stopRuntime(reason: unknown): unknown;
  completeSourceWitnessStop(): unknown;
  recordEvent(type: unknown, detail: unknown): unknown;
  getSessionMetrics(scope?: 'current' | 'recent'): unknown;
  exportSessionMetrics(scope?: 'current' | 'recent'): unknown;
}

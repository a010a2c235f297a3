// Gathers the problem report of the running host.
import type { SessionControlPorts } from '../ports.ts';
import { readRecentLogRecords } from './log-tail.ts';
import { buildSupportReport, type SupportReport } from './support-report.ts';

export async function buildCurrentSupportReport(ports: SessionControlPorts): Promise<SupportReport> {
  const { logger, metrics, providers } = ports;
  await Promise.all([logger.flush(), metrics.flush()]);
  const [credentialStatuses, providerStatuses] = await Promise.all([
    providers.credentialStatuses(),
    providers.statuses(),
  ]);
  return buildSupportReport({
    ...ports.installation,
    settings: ports.settings.current(),
    credentialStatuses,
    providerStatuses,
    memory: ports.memory.getSnapshot(),
    publicChatStatus: ports.publicChat.snapshot(),
    runtime: ports.runtime.snapshot(),
    sessionMetrics: { current: metrics.getCurrent(), recent: metrics.getRecent() },
    diagnosticHealth: { logger: logger.health(), metrics: metrics.persistenceHealth() },
    recentEvents: readRecentLogRecords(logger.file),
  });
}

// Gathers the problem report of the running host.
import type { ProviderId } from '../../shared/providers/provider-types.ts';
import { selectedConnection } from '../lifecycle/start/api-runtime-plan.ts';
import type { ProviderPort, SessionControlPorts } from '../ports.ts';
import { readRecentLogRecords } from './log-tail.ts';
import { buildSupportReport, type SupportReport } from './support-report.ts';

/** As in a session, a saved connection takes the place of the provider's own key and settings. */
function accessTo(provider: ProviderId, providers: ProviderPort) {
  // There may be no saved connections at all, which the optional access below allows for.
  const saved = providers.savedConnections();
  const selected = (['translation', 'tts'] as const).map((purpose) => selectedConnection(saved, purpose));
  // The first match wins, so the order is the rule: the connection selected for translation, then
  // the one for voice, then any other saved one. A purpose without a selection leaves a gap, which
  // `each?.` steps over.
  const connection = [...selected, ...(saved?.connections ?? [])].find((each) => each?.provider === provider);
  // Both branches give the key status first and the provider status second. The report below picks
  // them by position.
  return connection
    ? Promise.all([providers.connectionCredentialStatus(connection), providers.connectionStatus(connection.id)])
    : Promise.all([providers.credentialStatus(provider), providers.status(provider)]);
}

export async function buildCurrentSupportReport(ports: SessionControlPorts): Promise<SupportReport> {
  const { logger, metrics, providers } = ports;
  // Records still waiting in memory must reach the disk first, because the recent events are read
  // from the log file and not from the logger.
  await Promise.all([logger.flush(), metrics.flush()]);
  // One rejected status makes the whole report fail.
  const [credentialStatuses, qwen, volcengine] = await Promise.all([
    providers.credentialStatuses(),
    accessTo('qwen', providers),
    accessTo('volcengine', providers),
  ]);
  const recentEvents = await readRecentLogRecords(logger.file);
  // The statuses for Qwen and Volcengine come after the spread, so those of a saved connection
  // replace the general ones, while other entries are kept.
  return buildSupportReport({
    ...ports.installation,
    settings: ports.settings.current(),
    credentialStatuses: { ...credentialStatuses, qwen: qwen[0], volcengine: volcengine[0] },
    providerStatuses: { qwen: qwen[1], volcengine: volcengine[1] },
    memory: ports.memory.getSnapshot(),
    publicChatStatus: ports.publicChat.snapshot(),
    runtime: ports.runtime.snapshot(),
    sessionMetrics: { current: metrics.getCurrent(), recent: metrics.getRecent() },
    diagnosticHealth: { logger: logger.health(), metrics: metrics.persistenceHealth() },
    recentEvents,
  });
}

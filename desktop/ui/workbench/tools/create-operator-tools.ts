// Puts the operator's tools together: the problem report, the acceptance card and the exports.
import { createAcceptanceCard, type AcceptancePorts } from './acceptance-card.ts';
import { exportListeners, type ExportPorts } from './exports.ts';
import { createSupportReport, type SupportReportPorts } from './support-report.ts';

export function createOperatorTools(ports: SupportReportPorts & AcceptancePorts & ExportPorts) {
  const report = createSupportReport(ports);
  const acceptance = createAcceptanceCard(ports);
  return {
    ...report,
    ...acceptance,
    listeners: [...report.listeners, ...acceptance.listeners, ...exportListeners(ports)],
  };
}

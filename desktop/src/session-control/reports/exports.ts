// The three files that a seller can save for support: the problem report, the log, and a session's metrics.
import { copyFile } from 'node:fs/promises';
import { basename } from 'node:path';
import { jsonText } from '../../base/durable-json.ts';
import { replaceFile } from '../../base/replace-file.ts';
import type { SavedFile } from '../../shared/bridge/saved-file.ts';
import type { MetricsScope } from '../../shared/session-control/metrics/metrics-snapshot.ts';
import type { SessionControlCalls } from '../../shared/session-control/session-control-calls.ts';
import type { SessionControlPorts } from '../ports.ts';
import { buildCurrentSupportReport } from './current-report.ts';

/**
 * Closing the dialog is a normal outcome, not an error. Nothing is written and no export is
 * logged.
 */
const CANCELED = { canceled: true } as const;

/**
 * Keyed by the scope, so a new scope needs its texts here.
 */
const METRICS_TEXTS = {
  current: { title: '导出当前场技术指标', missing: '当前没有正在运行的直播会话' },
  recent: { title: '导出最近一场技术指标', missing: '当前没有最近一场直播指标' },
};

export async function exportSupportReport(ports: SessionControlPorts): Promise<SavedFile> {
  const filePath = await ports.desktop.files.chooseFileToSave({
    title: '导出问题报告',
    fileName: (date) => `汀帆同传-问题报告-${date}.json`,
    filters: [{ name: '汀帆同传问题报告', extensions: ['json'] }],
  });
  if (!filePath) return CANCELED;
  // Built only once a path is chosen. Canceling therefore costs no work, and the report shows the
  // state after the dialog was closed, not before it.
  const report = await buildCurrentSupportReport(ports);
  await replaceFile(filePath, jsonText(report));
  // Logged after the file is written, so a failed export leaves no such record and the report does
  // not contain its own export. Only the file name is logged, not the folders.
  ports.log('support.report_exported', { filename: basename(filePath), recentEventCount: report.recentEvents.length });
  return { canceled: false, filePath };
}

/** The records were redacted when they were written, so the file is copied as it is. */
export async function exportLogs({ desktop, logger, log }: SessionControlPorts): Promise<SavedFile> {
  const filePath = await desktop.files.chooseFileToSave({
    title: '导出脱敏运行日志',
    fileName: (date) => `汀帆同传-脱敏日志-${date}.jsonl`,
    filters: [{ name: 'JSON Lines', extensions: ['jsonl'] }],
  });
  if (!filePath) return CANCELED;
  // Without this, records that the logger still holds would be absent from the copy.
  await logger.flush();
  // Copies the log file in use now, not the earlier ones.
  await copyFile(logger.file, filePath);
  log('logs.exported', { filename: basename(filePath) });
  return { canceled: false, filePath };
}

/**
 * Settles an untyped scope: undefined and null mean the current session. Any other value, even
 * empty text, throws instead of quietly exporting the wrong session.
 */
export function metricsScopeOf(scope: unknown): MetricsScope {
  if (scope === 'recent') return scope;
  if ((scope ?? 'current') === 'current') return 'current';
  throw new Error('指标范围只允许 current 或 recent');
}

export async function exportSessionMetrics(
  { desktop, metrics, log }: SessionControlPorts,
  scope: MetricsScope,
): Promise<ReturnType<SessionControlCalls['exportSessionMetrics']>> {
  const { title, missing } = METRICS_TEXTS[scope];
  // Fetched before the dialog opens, so a missing session is reported without first asking for a
  // path. The suggested file name also needs its id.
  const snapshot = metrics.get(scope);
  if (!snapshot) throw new Error(missing);
  const { sessionId } = snapshot;
  const filePath = await desktop.files.chooseFileToSave({
    title,
    fileName: (date) => `汀帆同传-本场技术指标-${sessionId}-${date}.json`,
    filters: [{ name: '技术指标 JSON', extensions: ['json'] }],
  });
  if (!filePath) return CANCELED;
  await replaceFile(filePath, jsonText(snapshot));
  // The record names the session and the scope, and leaves out the chosen path.
  log('session_metrics.exported', { sessionId, scope });
  return { canceled: false, filePath, sessionId, scope };
}

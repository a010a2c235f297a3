// What a page reports about its live session. An event goes to the log and, through it, to the session metrics.
import type { RequestSender } from '../shared/bridge/bridge-sides.ts';
import { requireMainWindow } from '../shared/bridge/main-window-only.ts';
import { asRecord, textOf } from '../shared/values.ts';
import { isTranslationProgressAfter, normalizeTranslationProgress } from './metrics/translation-progress.ts';
import type { SessionControlPorts } from './ports.ts';

/** The window counts a false answer as a failed write, so a point is accepted only while both files can be written. */
function recordProgress({ runtime, metrics, logger }: SessionControlPorts, sender: RequestSender, detail: unknown) {
  requireMainWindow(sender);
  const session = runtime.snapshot();
  if (!sender.topFrame || !session || asRecord(detail).sessionId !== session.id) return false;
  const point = normalizeTranslationProgress(detail);
  if (!point || !isTranslationProgressAfter(metrics.getCurrent()?.translationProgress?.history.at(-1), point))
    return false;
  const applied = logger.writeWithMetricsAcceptance('renderer.translation.progress_snapshot', point);
  return applied && logger.health().ok && metrics.persistenceHealth().ok;
}

/** Returns whether the event was accepted. Throws only for a progress point from the wrong window. */
export function recordRuntimeEvent(
  ports: SessionControlPorts,
  sender: RequestSender,
  event: { readonly type?: unknown; readonly detail?: unknown },
): boolean {
  const type = (textOf(event.type) || 'event').slice(0, 80);
  const detail = event.detail ?? {};
  switch (type) {
    case 'translation.progress_snapshot':
      return recordProgress(ports, sender, detail);
    case 'blind_test.segment_freeze_bound':
      // Only the host itself may say that a freeze happened.
      return false;
    case 'local_analysis.transcript':
      return ports.logger.writeLocalAnalysisTranscript(detail);
    default:
      return ports.logger.writeWithMetricsAcceptance(`renderer.${type}`, detail);
  }
}

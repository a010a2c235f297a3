// The checklist for people outside: it names each evidence file and its digest, but never its folder or its content.
import { win32 } from 'node:path';
import { sha256Digest } from '../../base/digest.ts';
import type { LiveAcceptanceCheckpoint, LiveAcceptanceSnapshot } from '../../shared/qa/live-acceptance.ts';
import { asRecord, isPlainRecord, recordOf } from '../../shared/values.ts';
import { CHECKPOINT_IDS, LIVE_ACCEPTANCE_SCHEMA_VERSION } from './checkpoints.ts';
import { currentInstant, type ClockOption } from './instants.ts';
import { normalizeStateAsSaved } from './summary.ts';

function publicEvidence(id: string, checkpoint: LiveAcceptanceCheckpoint) {
  const { status, evidencePath, evidenceSizeBytes: sizeBytes, evidenceSha256: sha256 } = checkpoint;
  if (status !== 'passed' || !sha256 || !sizeBytes) return null;
  // The Windows rules split at both kinds of slash, and the state may have been written on another system.
  const fileName = win32.basename(evidencePath);
  return { evidenceId: sha256Digest(`${id}:${sha256}`).slice(0, 24), fileName, sizeBytes, sha256 };
}

export function buildPublicLiveAcceptanceExport(snapshot: LiveAcceptanceSnapshot, clock: ClockOption = {}) {
  const given = asRecord(snapshot);
  if (!isPlainRecord(given.state) || !isPlainRecord(given.summary))
    throw new Error('现场验收快照格式无效，无法安全导出');
  const exportedAt = currentInstant(clock);
  const state = normalizeStateAsSaved(snapshot.state, { now: exportedAt });
  const checkpoints = recordOf(CHECKPOINT_IDS, (id) => {
    const { status, observedAt, tester, updatedAt } = state.checkpoints[id];
    return { status, observedAt, tester, evidence: publicEvidence(id, state.checkpoints[id]), updatedAt };
  });
  return {
    schemaVersion: LIVE_ACCEPTANCE_SCHEMA_VERSION,
    exportedAt,
    state: { ...state, checkpoints },
    summary: snapshot.summary,
    evidenceBoundary: {
      containsAbsolutePaths: false,
      evidenceFields: ['evidenceId', 'fileName', 'sizeBytes', 'sha256'],
      localEvidenceFilesEmbedded: false,
    },
  };
}

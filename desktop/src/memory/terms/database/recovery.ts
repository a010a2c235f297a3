// The marker file that remembers a rebuilt database, from one start to the next, until the seller acknowledges it.
import fs from 'node:fs';
import { basename } from 'node:path';
import { readJson, writeJsonAtomic } from '../../../base/durable-json.ts';
import { whileHeld } from '../../../base/held-files.ts';
import type { MemoryRecoveryStatus } from '../../../shared/memory/memory-types.ts';
import { asRecord } from '../../../shared/values.ts';

const markerOf = (databasePath: string) => `${databasePath}.recovery.json`;

const HEALTHY: MemoryRecoveryStatus = {
  kind: 'none',
  performed: false,
  requiresAcknowledgement: false,
  acknowledged: true,
  recoveredFilename: '',
  warning: '',
};

function unacknowledged(kind: MemoryRecoveryStatus['kind'], recoveredFilename: string, warning: string) {
  return { kind, performed: true, requiresAcknowledgement: true, acknowledged: false, recoveredFilename, warning };
}

/** On a full disk, for example, or with a newer database: the file stays as it is, and this run's memory has none. */
export const UNAVAILABLE = unacknowledged(
  'unavailable',
  '',
  '记忆库暂时无法打开，文件保持原样；原有术语可能缺失，本次新加的不会保存。确认前禁止启动译音',
);

/** To be called before the memory loses anything: after a crash between the two, it must not look healthy. */
export function writeRecoveryMarker(
  databasePath: string,
  detectedAt: string,
  keptFilename: string,
): MemoryRecoveryStatus {
  const warning = '记忆库损坏，软件已隔离损坏文件并重建空库；确认前禁止启动译音';
  const status = unacknowledged('corrupt-rebuilt', keptFilename, warning);
  writeJsonAtomic(markerOf(databasePath), { schemaVersion: 1, detectedAt, ...status });
  return status;
}

export function readRecoveryMarker(databasePath: string): MemoryRecoveryStatus {
  if (!fs.existsSync(markerOf(databasePath))) return HEALTHY;
  const marker = asRecord(readJson(markerOf(databasePath), null));
  if (marker.schemaVersion !== 1 || marker.kind !== 'corrupt-rebuilt' || marker.requiresAcknowledgement !== true)
    return unacknowledged(
      'recovery-marker-invalid',
      '',
      '记忆库恢复标记损坏，无法确认原有术语是否完整；确认前禁止启动译音',
    );
  const filename = typeof marker.recoveredFilename === 'string' ? basename(marker.recoveredFilename) : '';
  return unacknowledged('corrupt-rebuilt', filename, '上次记忆库损坏重建尚未由主播确认；确认前禁止启动译音');
}

export function removeRecoveryMarker(databasePath: string): void {
  const marker = markerOf(databasePath);
  try {
    whileHeld(marker, () => fs.rmSync(marker, { force: true }));
  } catch (cause) {
    throw new Error('无法保存记忆库恢复确认；为安全起见仍禁止启动译音', { cause });
  }
}

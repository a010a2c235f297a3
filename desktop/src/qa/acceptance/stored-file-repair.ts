// Makes a usable checklist of whatever the file holds, and says what it had to change.
import {
  LIVE_ACCEPTANCE_STATUSES,
  type LiveAcceptanceCheckpoint,
  type LiveAcceptanceSnapshot,
} from '../../shared/qa/live-acceptance.ts';
import { isOneOf, isPlainRecord, recordOf, type PlainRecord } from '../../shared/values.ts';
import { CHECKPOINT_IDS, LIVE_ACCEPTANCE_SCHEMA_VERSION, NO_EVIDENCE, untestedCheckpoint } from './checkpoints.ts';
import { listForbiddenFields } from './forbidden-fields.ts';
import { normalizeInstant } from './instants.ts';
import { normalizeEvidence } from './state-rules.ts';

export type LoadedAcceptance = Omit<LiveAcceptanceSnapshot, 'summary'>;

/** Notes a warning, and returns the value to use instead. */
type Repair = <Value>(warning: string, replacement: Value) => Value;

/**
 * A missing time falls back silently; a warning is noted when a time is present but invalid.
 */
function timeOr(value: unknown, fallback: string, warning: string, repair: Repair): string {
  try {
    return value ? normalizeInstant(value, 'updatedAt') : fallback;
  } catch {
    return repair(warning, fallback);
  }
}

/**
 * The first plain object wins in the order written, even if it is empty, and the items array is
 * looked at last. Items without a known id are dropped. When two items share an id, the later one
 * replaces the earlier.
 */
function extractCheckpointContainer({ checkpoints, checks, records, items }: PlainRecord): PlainRecord | undefined {
  const container = [checkpoints, checks, records].find(isPlainRecord);
  if (container || !Array.isArray(items)) return container;
  const keyed = items.filter(isPlainRecord).map((item) => [item.id || item.checkpointId, item] as const);
  return Object.fromEntries(keyed.filter(([id]) => isOneOf(id, CHECKPOINT_IDS)));
}

function normalizeCheckpointFromDisk(
  id: string,
  stored: unknown,
  time: string,
  repair: Repair,
): LiveAcceptanceCheckpoint {
  const label = `检查点 ${id}`;
  // A broken entry costs that checkpoint alone, because the others are converted separately.
  if (!isPlainRecord(stored)) return repair(`${label} 格式无效，已恢复为 untested`, untestedCheckpoint(time));
  const { status } = stored;
  if (!isOneOf(status, LIVE_ACCEPTANCE_STATUSES))
    return repair(`${label} 状态无效，已恢复为 untested`, untestedCheckpoint(time));
  const updatedAt = timeOr(stored.updatedAt, time, `${label} 的更新时间无效，已使用恢复时间`, repair);
  try {
    return { status, ...normalizeEvidence(status, stored, label), updatedAt };
  } catch {
    // A passed status may not outlive its evidence, so it falls back to untested. Other statuses
    // claim less and stay: a failed checkpoint with a bad digest remains failed, with its time but
    // without its evidence.
    return status === 'passed'
      ? repair(`${label} 缺少真实观察证据，passed 已恢复为 untested`, untestedCheckpoint(time))
      : repair(`${label} 的证据无效，已丢弃证据但保留 ${status} 状态`, { status, ...NO_EVIDENCE, updatedAt });
  }
}

/** Only known fields are carried over, which drops the forbidden ones. */
export function migrateLoadedState(document: PlainRecord, recoveryTime: string): LoadedAcceptance {
  const forbidden = listForbiddenFields(document);
  const isCurrentShape =
    document.schemaVersion === LIVE_ACCEPTANCE_SCHEMA_VERSION && isPlainRecord(document.checkpoints) && !forbidden;
  // A file of another shape starts with one warning, so it is reported as migrated even when its
  // content needed no repair.
  const warnings = isCurrentShape ? [] : ['已将旧版或非标准验收文件迁移到当前格式'];
  if (forbidden) warnings.push(`已丢弃禁止保存的敏感或原始内容字段：${forbidden}`);
  const repair: Repair = (warning, replacement) => {
    warnings.push(warning);
    return replacement;
  };

  // This must come first, because the result is also the fallback time for the checkpoints below.
  const updatedAt = timeOr(document.updatedAt, recoveryTime, '验收状态更新时间无效，已使用恢复时间', repair);
  const stored =
    extractCheckpointContainer(document) ?? repair<PlainRecord>('未找到可识别的检查点集合，已恢复默认状态', {});
  // An absent checkpoint becomes untested without a warning, while one stored as null goes through
  // the repair and is noted.
  const checkpoints = recordOf(CHECKPOINT_IDS, (id) =>
    Object.hasOwn(stored, id)
      ? normalizeCheckpointFromDisk(id, stored[id], updatedAt, repair)
      : untestedCheckpoint(updatedAt),
  );
  // The repairs above add to the warnings as they run, so the count is taken after the checkpoints
  // are built. A current file with one invalid time ends as "repaired" with one warning.
  const performed = warnings.length > 0;
  const change = isCurrentShape ? 'repaired' : 'migrated';
  return {
    state: { schemaVersion: LIVE_ACCEPTANCE_SCHEMA_VERSION, updatedAt, checkpoints },
    recovery: { kind: performed ? change : 'current', performed, warnings },
  };
}

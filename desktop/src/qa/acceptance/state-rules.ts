// What the checklist may hold, and how an update changes it. Everything here refuses bad input; nothing repairs it.
import {
  LIVE_ACCEPTANCE_STATUSES,
  REAL_OBSERVATION_ATTESTATION,
  type LiveAcceptanceCheckpoint,
  type LiveAcceptanceOptions,
  type LiveAcceptanceState,
  type LiveAcceptanceStatus,
} from '../../shared/qa/live-acceptance.ts';
import { isSha256Hex } from '../../shared/sha256.ts';
import { createTextRules } from '../../shared/text-rules.ts';
import { isCount, isOneOf, isPlainRecord, recordOf, type PlainRecord } from '../../shared/values.ts';
import {
  CHECKPOINT_IDS,
  LIVE_ACCEPTANCE_SCHEMA_VERSION,
  NO_EVIDENCE,
  REAL_EVIDENCE_CLASS,
  TIKTOK_ACCOUNT_CHECKPOINT_IDS,
  untestedCheckpoint,
} from './checkpoints.ts';
import { listForbiddenFields } from './forbidden-fields.ts';
import { currentInstant, normalizeInstant, type ClockOption } from './instants.ts';

export type AccountOption = Partial<LiveAcceptanceOptions>;
type Evidence = Omit<LiveAcceptanceCheckpoint, 'status' | 'updatedAt'>;

/**
 * These four go together: one of them present makes normalizeIntegrity demand the rest.
 */
const INTEGRITY_FIELDS = ['evidenceSizeBytes', 'evidenceSha256', 'evidenceModifiedAt', 'evidenceAttestation'];
const EVIDENCE_FIELDS = [...Object.keys(NO_EVIDENCE), ...INTEGRITY_FIELDS];
/**
 * An update may not carry updatedAt, since its time comes from the clock. A checkpoint inside a
 * whole state may, because it keeps the time of its earlier change.
 */
const UPDATE_FIELDS = ['status', ...EVIDENCE_FIELDS];
const CHECKPOINT_FIELDS = [...UPDATE_FIELDS, 'updatedAt'];
const STATE_FIELDS = ['schemaVersion', 'updatedAt', 'checkpoints'];

/**
 * The class \p{C} is wider than control characters: it also holds invisible format characters such
 * as the zero-width joiner. A line break inside a path or a tester's name is refused too.
 */
const { requiredText } = createTextRules({
  normalize: 'trim',
  countsAsEmpty: 'blank',
  forbidden: { test: (text) => /\p{C}/u.test(text), ending: '不能包含控制字符' },
});

/**
 * Undefined and the empty string count as absent. Null, 0 and false count as present, so a failed
 * checkpoint with a null evidencePath goes through the full evidence checks.
 */
const holdsAny = (record: PlainRecord, fields: readonly string[]) =>
  fields.some((field) => record[field] !== undefined && record[field] !== '');

function refuseUnknownKeys(record: PlainRecord, known: readonly string[], refusal: string): void {
  const unknown = Object.keys(record).filter((key) => !known.includes(key));
  if (unknown.length > 0) throw new Error(refusal + unknown.join('、'));
}

function refuseForbiddenFields(value: unknown): void {
  const paths = listForbiddenFields(value);
  if (paths) throw new Error(`验收状态禁止保存密钥、账号密码、原始聊天或原始转写字段：${paths}`);
}

function normalizeIntegrity(record: PlainRecord, label: string) {
  const { evidenceSizeBytes: size, evidenceSha256: digest } = record;
  // A size may arrive as text: "1024" becomes 1024, while "12 kB" becomes NaN and is refused.
  const evidenceSizeBytes = typeof size === 'string' ? Number(size) : size;
  if (!isCount(evidenceSizeBytes) || evidenceSizeBytes === 0)
    throw new Error(`${label}的 evidenceSizeBytes 必须是正整数`);
  const evidenceSha256 = typeof digest === 'string' ? digest.trim().toLowerCase() : '';
  if (!isSha256Hex(evidenceSha256)) throw new Error(`${label}的 evidenceSha256 必须是 64 位 SHA-256`);
  if (record.evidenceAttestation !== REAL_OBSERVATION_ATTESTATION)
    throw new Error(`${label}必须包含现场人员的真实观察声明`);
  return {
    evidenceSizeBytes,
    evidenceSha256,
    evidenceModifiedAt: normalizeInstant(record.evidenceModifiedAt, `${label}的 evidenceModifiedAt`),
    evidenceAttestation: REAL_OBSERVATION_ATTESTATION,
  } as const;
}

/**
 * Failed and blocked checkpoints may go without evidence, but once they carry a part of it they
 * meet the same rules as passed. A failed checkpoint with just a tester is refused because its
 * evidenceClass is absent. A passed one skips the early return, so it cannot come out with
 * NO_EVIDENCE.
 */
export function normalizeEvidence(status: LiveAcceptanceStatus, record: PlainRecord, label: string): Evidence {
  if (status !== 'passed' && !holdsAny(record, EVIDENCE_FIELDS)) return NO_EVIDENCE;
  if (status === 'untested') throw new Error(`${label}处于 untested 时不能携带验收证据`);
  if (record.evidenceClass !== REAL_EVIDENCE_CLASS)
    throw new Error(
      `${label}的 evidenceClass 必须是 real-observation；mock、simulated、predicted 等证据禁止作为通过依据`,
    );
  // When no integrity field is present, the last spread receives false and adds nothing. A passed
  // checkpoint without a digest is therefore accepted here, and the public export gives null as
  // its evidence.
  return {
    evidenceClass: REAL_EVIDENCE_CLASS,
    evidencePath: requiredText(record.evidencePath, `${label}的 evidencePath`, 2048),
    observedAt: normalizeInstant(record.observedAt, `${label}的 observedAt`),
    tester: requiredText(record.tester, `${label}的 tester`, 120),
    ...(holdsAny(record, INTEGRITY_FIELDS) && normalizeIntegrity(record, label)),
  };
}

function normalizeCheckpointForSave(id: string, record: unknown, fallbackTime: string): LiveAcceptanceCheckpoint {
  const label = `检查点 ${id}`;
  if (!isPlainRecord(record)) throw new Error(`${label} 的状态必须是对象`);
  refuseUnknownKeys(record, CHECKPOINT_FIELDS, `${label} 包含不允许保存的字段：`);
  const { status, updatedAt } = record;
  if (!isOneOf(status, LIVE_ACCEPTANCE_STATUSES))
    throw new Error(`${label} 的状态只允许 untested/passed/failed/blocked`);
  // The evidence is built from named fields, not copied from the record. The fallback time covers
  // a missing updatedAt; one that is present must be a valid instant.
  return {
    status,
    ...normalizeEvidence(status, record, label),
    updatedAt: updatedAt ? normalizeInstant(updatedAt, `${label} 的 updatedAt`) : fallbackTime,
  };
}

export function normalizeStateForSave(state: unknown, time: string): LiveAcceptanceState {
  if (!isPlainRecord(state)) throw new Error('验收状态必须是对象');
  // This runs before the test for unknown keys, so a forbidden field is reported as forbidden and
  // not merely as unknown.
  refuseForbiddenFields(state);
  refuseUnknownKeys(state, STATE_FIELDS, '验收状态 包含不允许保存的字段：');
  const { checkpoints = {} } = state;
  if (!isPlainRecord(checkpoints)) throw new Error('验收状态的 checkpoints 必须是对象');
  refuseUnknownKeys(checkpoints, CHECKPOINT_IDS, '验收状态包含未知检查点：');
  // The given schemaVersion and updatedAt are not consulted: the result takes the current version
  // and the time passed in. Checkpoints that are absent become untested, so an empty object gives
  // a complete default state.
  return {
    schemaVersion: LIVE_ACCEPTANCE_SCHEMA_VERSION,
    updatedAt: time,
    checkpoints: recordOf(CHECKPOINT_IDS, (id) =>
      checkpoints[id] === undefined ? untestedCheckpoint(time) : normalizeCheckpointForSave(id, checkpoints[id], time),
    ),
  };
}

export function createDefaultLiveAcceptanceState(clock: ClockOption = {}): LiveAcceptanceState {
  return normalizeStateForSave({}, currentInstant(clock));
}

/** The update replaces the checkpoint whole, so one without evidence clears the earlier evidence. */
export function updateLiveAcceptanceCheckpoint(
  state: unknown,
  id: string,
  update: unknown,
  options: ClockOption & AccountOption = {},
): LiveAcceptanceState {
  if (!isOneOf(id, CHECKPOINT_IDS)) throw new Error(`未知验收检查点：${id}`);
  if (!isPlainRecord(update)) throw new Error(`检查点 ${id} 的更新内容必须是对象`);
  refuseForbiddenFields(update);
  refuseUnknownKeys(update, UPDATE_FIELDS, `检查点 ${id} 的更新内容包含不允许保存的字段：`);
  if (update.status === undefined) throw new Error(`检查点 ${id} 的更新必须明确填写 status`);
  // Just an explicit true counts as an available account. The block concerns passed alone, so
  // failed or blocked can still be recorded without one.
  const lacksAccount = TIKTOK_ACCOUNT_CHECKPOINT_IDS.includes(id) && options.tiktokAccountAvailable !== true;
  if (update.status === 'passed' && lacksAccount)
    throw new Error('TikTok 账号尚未明确可用，平台相关检查点不能记录为 passed');

  const time = currentInstant(options);
  // The whole state is checked before the change, so an invalid entry elsewhere refuses the update
  // too. One reading of the clock serves both the state and the changed checkpoint, and the other
  // checkpoints keep their own times. The result is a new object, and the caller's state is not
  // altered.
  const current = normalizeStateForSave(state, time);
  return { ...current, checkpoints: { ...current.checkpoints, [id]: normalizeCheckpointForSave(id, update, time) } };
}

// Who may change the products, and when. The roles divide the work between people at one machine; they are no login.
import {
  PRODUCT_MAINTENANCE_ROLES,
  type MaintenanceActor,
  type MaintenanceRole,
  type ProductMaintenanceBoundary,
} from '../../shared/product-knowledge/product-maintenance.ts';
import { deepFreeze, isPlainRecord, textOf } from '../../shared/values.ts';
import { OPERATOR_ID } from '../entry/identifiers.ts';
import { choiceOf, inForm, productTextRules, wholeNumber } from '../entry/value-rules.ts';
import { REVISION_CONFLICT } from '../store/batches/rollback.ts';

/**
 * The text given here ends the refusal of any actor field that looks like a credential; the
 * field's label comes before it.
 */
const { requiredText } = productTextRules('疑似包含凭证，已拒绝使用');

const EDITORS = ['editor', 'administrator'] as const;
const APPROVERS = ['approver', 'administrator'] as const;

/**
 * A `Map` has no inherited keys, so an action named `constructor` is unknown like any other. An
 * action missing here is refused for every role.
 */
const ACTION_ROLES = new Map<string, readonly MaintenanceRole[]>([
  ['import-preflight', EDITORS],
  ['import-commit', EDITORS],
  ['approve', APPROVERS],
  ['disable', APPROVERS],
  ['rollback', APPROVERS],
  ['batch-rollback', APPROVERS],
  ['audit-view', PRODUCT_MAINTENANCE_ROLES],
]);

/**
 * `import-preflight` is left out because it writes nothing. It needs no revision, yet it is still
 * refused while the runtime is active.
 */
const MUTATING_ACTIONS = new Set(['import-commit', 'approve', 'disable', 'rollback', 'batch-rollback']);

/**
 * Builds a new frozen object from three fields, so anything else in the input is dropped.
 */
export function normalizeProductMaintenanceActor(input: unknown): MaintenanceActor {
  if (!isPlainRecord(input)) throw new Error('请先填写本机操作人信息');
  return Object.freeze({
    id: inForm(requiredText(input.id, '操作人编号', 64), OPERATOR_ID, '操作人编号只允许字母、数字、点、下划线和短横线'),
    displayName: requiredText(input.displayName, '操作人姓名', 120),
    role: choiceOf(requiredText(input.role, '本机角色', 40), PRODUCT_MAINTENANCE_ROLES, '本机角色无效'),
  });
}

export interface MaintenanceAttempt {
  readonly action?: string;
  readonly actor?: unknown;
  readonly runtimeActive?: boolean;
  readonly currentRevision?: number;
  /** The revision that the operator's page last saw. */
  readonly expectedRevision?: unknown;
}

/** Returns the checked operator. */
export function assertProductMaintenanceAction(request: MaintenanceAttempt = {}): MaintenanceActor {
  const action = textOf(request.action);
  const roles = ACTION_ROLES.get(action);
  if (!roles) throw new Error('商品维护动作无效');
  const actor = normalizeProductMaintenanceActor(request.actor);
  // The role is checked before the live state and the revision, so an operator without the right
  // learns that first.
  if (!roles.includes(actor.role)) throw new Error(`当前本机角色不能执行 ${action}`);

  const mutating = MUTATING_ACTIONS.has(action);
  if ((mutating || action === 'import-preflight') && request.runtimeActive === true)
    throw new Error('直播中不能修改或预检商品资料；请先安全停止，避免本场依据变化');
  // Reading actions and the preflight stop here. A preflight with expected revision 9 against a
  // current 0 therefore passes.
  if (!mutating) return actor;

  const current = wholeNumber(request.currentRevision, 0, '当前商品库版本无效');
  const expected = wholeNumber(request.expectedRevision, 0, '必须携带预检时看到的商品库版本');
  // Any difference is a conflict, in either direction: with a current revision of 1, an expected 0
  // is refused.
  if (current !== expected) throw new Error(REVISION_CONFLICT);
  return actor;
}

export function productMaintenanceBoundary(): ProductMaintenanceBoundary {
  // The role list is copied, so that freezing reaches the copy and not the shared constant.
  return deepFreeze({
    mode: 'local-declared-operator',
    authenticatedIdentity: false,
    cloudMultiUserBackendConnected: false,
    roles: [...PRODUCT_MAINTENANCE_ROLES],
    conflictProtection: 'optimistic-revision-check',
    liveMutationFrozen: true,
    disclaimer: '本机操作人和角色用于分工、冲突保护与审计留痕，不等于云端账号登录或身份认证。',
  });
}

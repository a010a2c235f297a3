// The operator who is recorded with a change.
import { PRODUCT_MAINTENANCE_ROLES, type AuditActor } from '../../shared/product-knowledge/product-maintenance.ts';
import { isPlainRecord } from '../../shared/values.ts';
import { OPERATOR_ID } from './identifiers.ts';
import { choiceOf, inForm, requiredText } from './value-rules.ts';

/**
 * An explicit actor may also claim the system role, not just the maintenance roles.
 */
const AUDIT_ROLES = [...PRODUCT_MAINTENANCE_ROLES, 'system'] as const;

/**
 * Null and undefined become a fixed system actor; any other value must be a plain record with all
 * three fields. An id has 2 to 64 characters, since OPERATOR_ID needs one character and then at
 * least one more.
 */
export function normalizeAuditActor(actor: unknown): AuditActor {
  if (actor == null) return { id: 'system.compat', displayName: '本机兼容路径', role: 'system' };
  if (!isPlainRecord(actor)) throw new Error('商品维护操作人必须是对象');
  const id = inForm(requiredText(actor.id, '商品维护操作人编号', 64), OPERATOR_ID, '商品维护操作人编号格式无效');
  const role = choiceOf(requiredText(actor.role, '商品维护角色', 40), AUDIT_ROLES, '商品维护角色无效');
  return { id, displayName: requiredText(actor.displayName, '商品维护操作人姓名', 120), role };
}

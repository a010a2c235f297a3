/*
 * Tests the maintenance policy with a table: each row overrides a few fields of one attempt that
 * would pass, and names the exact refusal, or null where the attempt must still pass.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { admin } from '../testing/products.ts';
import { assertProductMaintenanceAction } from './product-maintenance-policy.ts';

const attempt = { action: 'approve', actor: admin, runtimeActive: false, currentRevision: 0, expectedRevision: 0 };
const as = (role: string) => ({ actor: { ...admin, role } });

/**
 * `Approver` passes with its capital letter, so roles match regardless of case. The `constructor`
 * row would find an inherited member if the actions were looked up in a plain object.
 */
const cases = [
  [as('Approver'), null],
  [{ ...as('viewer'), action: 'audit-view', runtimeActive: true }, null],
  [{ action: 'import-preflight', expectedRevision: 9 }, null],
  [{ action: 'constructor' }, '商品维护动作无效'],
  [{ actor: null }, '请先填写本机操作人信息'],
  [{ actor: { ...admin, id: 'w' } }, '操作人编号只允许字母、数字、点、下划线和短横线'],
  [{ actor: { ...admin, displayName: 'password=1' } }, '操作人姓名疑似包含凭证，已拒绝使用'],
  [as('system'), '本机角色无效'],
  [as('editor'), '当前本机角色不能执行 approve'],
  [{ ...as('approver'), action: 'import-commit' }, '当前本机角色不能执行 import-commit'],
  [{ action: 'import-preflight', runtimeActive: true }, '直播中不能修改或预检商品资料；请先安全停止，避免本场依据变化'],
  [{ expectedRevision: null }, '必须携带预检时看到的商品库版本'],
  [{ currentRevision: 1 }, '商品资料已被其他操作修改，请刷新后重试'],
] as const;
for (const [difference, message] of cases)
  test(`${message ? 'refuses' : 'allows'} ${JSON.stringify(difference)}`, () => {
    const check = () => assertProductMaintenanceAction({ ...attempt, ...difference });
    // An object as the second argument makes `assert.throws` compare the whole message, not a part
    // of it.
    if (message) assert.throws(check, { message });
    else assert.equal(check().id, admin.id);
  });

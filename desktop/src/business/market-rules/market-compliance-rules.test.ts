/*
 * Drives the library's store against a file on disk, from preflight through commit, rollback and
 * status change to the audit log, then calls `checkRules` directly on lists of rules. Each store
 * test gets its store from `openLibrary`, and some damage or hold the file from outside to see how
 * the next read or write answers. The tables `badRules`, `damages` and `checks` give one test per
 * row. Within a test the order of calls matters, because revisions, audit events and open plans
 * build up from one call to the next.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { holdFile } from '../../base/testing/held-file.ts';
import {
  approval,
  approved,
  byWang,
  GENERIC_TEST_RULE_PACKAGE,
  importRules,
  NOW,
  openLibrary,
  rule,
  rulePackage,
} from '../testing/rules.ts';
import { MAX_FILE_BYTES } from './library-file.ts';
import { checkRules } from './rule-check.ts';

/**
 * The double space and the capitals matter: the `equals` row with "ＭＩＲＡＣＬＥ freedom" below matches
 * only if case, character width and runs of spaces are evened out.
 */
const request = { text: 'Miracle  Freedom', market: 'us', language: 'en' };

/**
 * Each row spoils a rule and gives the full message. Where two fields are bad, as with status
 * "live" and an empty market, the message shows which is read first. The letters a to m make 13
 * terms, one over the limit, and "ＦＲＥＥ" in full-width letters counts as a repeat of "free".
 */
const badRules = [
  [{ extra: 1 }, '规则包含不允许的字段：extra'],
  [{ id: 'rule_ab' }, '规则 ID格式不正确'],
  [{ status: 'live', market: '' }, '规则状态只允许 draft/approved/disabled'],
  [{ version: 1.5 }, '规则版本必须是 1 到 1000000 的整数'],
  [{ terms: Array.from('abcdefghijklm') }, '规则触发词必须包含 1 到 12 项'],
  [{ terms: ['free', 'ＦＲＥＥ'] }, '规则触发词不能重复'],
  [{ terms: ['a', 'b\u200b'] }, '第 2 个触发词不能包含控制字符'],
  [{ validFrom: '2026-08-26 00:00' }, '规则生效时间必须是带时区的 ISO 时间'],
  [{ validFrom: NOW, validUntil: '2026-08-26T08:00:00+08:00' }, '规则失效时间必须晚于生效时间'],
  [{ status: 'approved' }, '审批信息必须是对象'],
  [{ ...GENERIC_TEST_RULE_PACKAGE.rules[0], ...approved }, '测试夹具或 testOnly 规则不能设置为已审批'],
] as const;
for (const [difference, message] of badRules)
  test(`a package with one bad rule cannot be committed: ${message}`, (t) => {
    const { store } = openLibrary(t);
    const plan = store.preflightImport(rulePackage('one', [rule('good'), rule('bad', difference)]));
    // `index` counts from 0, so 1 is the bad rule, and the good one beside it raises no issue.
    assert.deepEqual(plan.issues, [{ code: 'invalid-rule', index: 1, message }]);
    assert.throws(() => store.commitImport(plan, byWang), /只能提交已通过的导入预检计划/);
    // Still missing: neither the preflight nor the refused commit creates the file.
    assert.equal(store.load().recovery.kind, 'missing');
  });

test('a package with a bad head, a repeated id or a stale version is refused', (t) => {
  const { store } = openLibrary(t);
  assert.throws(() => store.preflightImport(rulePackage('one', [])), /必须包含 1 到 200 条规则/);
  assert.throws(() => store.preflightImport(store.load().state), /规则包包含不允许的字段：revision/);
  // 180,000 characters of three bytes each make 540,000 bytes. The package also lacks its other
  // fields, so the message shows that size is checked first.
  assert.throws(() => store.preflightImport({ label: '大'.repeat(180_000) }), /规则包超过导入大小上限/);
  importRules(store, 'one', [rule('aaa')]);
  // "AAA" and "aaa" become the same id, which makes the second a duplicate. Its version is also no
  // higher than the stored one, and package "one" is already in the history. The comparison fixes
  // the order of the issues too.
  assert.deepEqual(
    store
      .preflightImport(rulePackage('one', [rule('AAA', { version: 2 }), rule('aaa')]))
      .issues.map(({ code }) => code),
    ['duplicate-rule-id', 'non-incrementing-version', 'package-already-committed'],
  );
});

test('only the plan that was checked can be committed, once, on the revision that it saw', (t) => {
  const { store } = openLibrary(t);
  const plan = store.preflightImport(rulePackage('one', [rule('aaa')]));
  const other = store.preflightImport(rulePackage('two', [rule('bbb')]));
  // The rules are swapped under the digest of the old ones, which `revalidatePlan` notices.
  assert.throws(() => store.commitImport({ ...plan, rules: other.rules }, byWang), /导入计划内容已变化/);
  // This plan is sound in itself but carries another's id, so it passes revalidation and fails on
  // the fingerprint.
  assert.throws(() => store.commitImport({ ...other, preflightId: plan.preflightId }, byWang), /与预检记录不一致/);
  // The refused attempts above have not used up the plan, since its id is dropped only after a
  // successful commit.
  assert.equal(store.commitImport(plan, byWang).state.revision, 1);
  assert.throws(() => store.commitImport(plan, byWang), /已经失效/);
  // Both plans were checked at revision 0 and the first commit made it 1. The second is refused
  // although its rules do not overlap with the first.
  assert.throws(() => store.commitImport(other, byWang), { message: '规则库版本冲突：当前 1，预期 0' });
});

test('a rollback restores what was there, unless a rule has changed since', (t) => {
  const { store } = openLibrary(t);
  const { rules: before } = store.upsertRule(rule('old', approved), byWang).state;
  const update = [rule('new'), rule('old', { version: 2 })];
  const first = importRules(store, 'one', update);
  // Compares whole rules, so the approval, version and times of the old rule have to come back as
  // well.
  assert.deepEqual(store.rollbackImport(first.importId, byWang).state.rules, before);
  assert.throws(() => store.rollbackImport(first.importId, byWang), /已经回滚/);

  const second = importRules(store, 'one', update);
  store.setRuleStatus('rule_old', 'disabled', byWang);
  assert.throws(() => store.rollbackImport(second.importId, byWang), /规则 rule_old 已在导入后发生变化/);
  // `rule_new` stands ahead of `rule_old` in the package, so the rollback had already taken it out
  // of its working map when the conflict came up. Its presence here shows that nothing of that was
  // saved.
  assert.deepEqual(
    store.listRules({ status: 'draft' }).rules.map(({ id }) => id),
    ['rule_new'],
  );
  // The two refused rollbacks leave no entry.
  assert.deepEqual(
    store.getAuditLog().auditLog.map(({ event }) => event),
    ['rule.created', 'import.committed', 'import.rolled-back', 'import.committed', 'rule.status-changed'],
  );
});

test('an approval outlives disabling but not a return to draft, and a test rule gets none', (t) => {
  const { store } = openLibrary(t);
  store.upsertRule(rule('aaa', approved), byWang);
  assert.deepEqual(store.setRuleStatus('rule_aaa', 'disabled', byWang).rule.approval, approval);
  assert.equal(store.setRuleStatus('rule_aaa', 'draft', byWang).rule.approval, null);
  assert.throws(() => store.setRuleStatus('rule_aaa', 'approved', byWang), /审批信息必须是对象/);
  store.commitImport(store.preflightImport(GENERIC_TEST_RULE_PACKAGE), byWang);
  // A valid approval is supplied, so the refusal can only come from the rule being a test rule.
  assert.throws(
    () => store.setRuleStatus('rule_test_placeholder_price', 'approved', { ...byWang, approval }),
    /测试夹具不能/,
  );
});

/**
 * The version row relies on the schema version holding the first 1 in the file. The last two rows
 * need Chinese text in the library: GBK bytes replace it in one, and in the other `padEnd` counts
 * characters, so the three-byte ones push the file over the limit. Plain ASCII would land exactly
 * on the limit and be accepted.
 */
const damages: [string, (text: string) => string | Buffer, string, RegExp][] = [
  ['cut off', (text) => text.slice(0, 99), 'corrupt', /^规则库格式无效，未加载：/],
  ['of another version', (text) => text.replace('1', '"1"'), 'corrupt', /规则库版本不受支持/],
  ['in GBK', (text) => Buffer.from(text.replace(/[^\n -~]+/g, '\xb9\xe6'), 'latin1'), 'corrupt', /UTF-8/],
  ['too large', (text) => text.padEnd(MAX_FILE_BYTES), 'oversized', /超过安全大小上限/],
];
for (const [what, damage, kind, warning] of damages)
  test(`a library that is ${what} keeps its bytes and works again once repaired`, (t) => {
    const { store, filePath } = openLibrary(t);
    store.upsertRule(rule('aaa', approved), byWang);
    const good = readFileSync(filePath, 'utf8');
    writeFileSync(filePath, damage(good));
    assert.throws(() => store.upsertRule(rule('bbb'), byWang), new RegExp(`规则库处于 ${kind} 状态`));
    // `listRules` does not read the file here; it shows the damaged read that the refused upsert
    // has just kept.
    assert.match(store.listRules().recovery.warnings[0]!, warning);
    assert.equal(store.check(request).unknownReason, 'rule-store-unavailable');
    assert.ok(readFileSync(filePath).equals(Buffer.from(damage(good))));
    writeFileSync(filePath, good);
    // `check` answers from the last read, so the repaired file goes unnoticed until something
    // reads it afresh.
    store.load();
    assert.equal(store.check(request).outcome, 'flagged');
  });

test('a held library is not changed, and an unchanged one is not validated again', (t) => {
  const { store, filePath } = openLibrary(t);
  store.upsertRule(rule('aaa'), byWang);
  const read = store.readAfresh();
  let release = holdFile(t, filePath, { readable: true });
  assert.throws(() => store.upsertRule(rule('bbb'), byWang), /规则库无法原子保存：EBUSY/);
  // Strict `equal` compares identity: unchanged bytes must give the very same object, not an equal
  // one.
  assert.equal(store.readAfresh(), read);
  release();
  release = holdFile(t, filePath);
  // Without `readable` the file cannot even be read, and a failed read is reported as corrupt.
  assert.throws(() => store.upsertRule(rule('bbb'), byWang), /处于 corrupt 状态/);
  release();
  assert.equal(store.load().state.revision, 1);
});

test('a change that would outgrow the file is refused', (t) => {
  const { store } = openLibrary(t);
  // These texts take 700 characters of three bytes, 2,100 bytes a rule, and each rule is stored
  // twice, in `rules` and in the import's `changes`. Three packages of 200 rules hold about 2.5 MB
  // of them and fit; the fourth passes 4 MiB with 800 rules, before the limit on their number
  // applies.
  const long = { reason: '长'.repeat(500), suggestedAction: '长'.repeat(200) };
  const fill = (name: string) =>
    importRules(
      store,
      name,
      Array.from({ length: 200 }, (_, n) => rule(`${name}${n}`, long)),
    );
  for (const name of ['aaa', 'bbb', 'ccc']) fill(name);
  assert.throws(() => fill('ddd'), /规则库内容超过安全大小上限，拒绝保存/);
  assert.equal(store.load().state.revision, 3);
});

/**
 * The difference is spread after `approved`, so a row can set another status.
 */
const stored = (name: string, difference = {}) => ({
  ...rule(name, { ...approved, ...difference }),
  createdAt: NOW,
  updatedAt: NOW,
});

/**
 * "free" is found inside "Freedom" unless the mode is `equals`. A rule is valid from `validFrom`
 * itself but no longer at `validUntil`, as the two rows with `NOW` show. Rules for another market,
 * language or status give a different reason from rules outside their period.
 */
const checks = [
  [{ terms: ['free', 'absent'] }, 'flagged'],
  [{ terms: ['free', 'absent'], matchMode: 'contains-all' }, 'no-match'],
  [{ terms: ['free'], matchMode: 'equals' }, 'no-match'],
  [{ terms: ['ＭＩＲＡＣＬＥ freedom'], matchMode: 'equals' }, 'flagged'],
  [{ market: 'global', language: 'und', validFrom: NOW }, 'flagged'],
  [{ validUntil: NOW }, 'rules-not-current'],
  [{ validFrom: '2027-01-01T00:00:00Z' }, 'rules-not-current'],
  [{ language: 'en-us' }, 'no-approved-rules'],
  [{ market: 'uk' }, 'no-approved-rules'],
  [{ status: 'disabled' }, 'no-approved-rules'],
] as const;
for (const [difference, expected] of checks)
  test(`a rule with ${JSON.stringify(difference)} gives ${expected}`, () => {
    const { outcome, unknownReason } = checkRules([stored('aaa', difference)], request, { now: NOW });
    assert.equal(unknownReason ?? outcome, expected);
  });

test('a text with "1º" meets the rule for "1o"', () => {
  const rules = [stored('aaa', { terms: ['1o lugar'] })];
  assert.equal(checkRules(rules, { ...request, text: 'Somos 1º lugar' }, { now: NOW }).outcome, 'flagged');
});

// The list is extended between two checks of the same array, so nothing remembered from the first
// may hide the new rules. The ids do not follow character codes, which would put "-" before "1"
// and "_" last.
test('matches come by risk, then by id, also from a list that has grown', () => {
  const rules = [stored('aaa', { riskLevel: 'low' }), stored('b1b')];
  assert.equal(checkRules(rules, request).overallRisk, 'high');
  rules.push(stored('b-b'), stored('b_b'));
  assert.deepEqual(
    checkRules(rules, request).matches.map(({ ruleId }) => ruleId),
    ['rule_b_b', 'rule_b-b', 'rule_b1b', 'rule_aaa'],
  );
});

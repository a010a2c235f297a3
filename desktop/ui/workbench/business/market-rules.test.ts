/*
 * Drives the business card in a page against a host whose answers a test can replace and whose
 * calls it can count. The market rule tests go through the panel's buttons and the questions it
 * asks, then look at both the page and the store's own state. The other two push host events and
 * watch what the card shows or asks for in return.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { importRules, rule } from '../../../src/business/testing/rules.ts';
import { businessPageTests } from '../testing/business-page.ts';

const openBusinessCard = businessPageTests();

async function openRules(t: TestContext) {
  // Two separate imports give the rollback a later one to undo while rule_first stays.
  const card = await openBusinessCard(t, ({ host }) => {
    for (const name of ['first', 'second']) importRules(host.services.marketComplianceStore!, name, [rule(name)]);
  });
  await card.showHiddenGroups();
  return card;
}

test('an approval does not cover a version that arrived while its questions were open', async (t) => {
  const { host, real, press, answer, message } = await openRules(t);
  await press('rule_first', '审批规则');
  // This goes straight to the store while the approver's name is still being asked for, so the
  // last question must still name version 1 although version 2 is on the page.
  importRules(real.host.services.marketComplianceStore!, 'later', [rule('first', { version: 2, terms: ['cheap'] })]);
  await host.push('onMarketComplianceEvent', {
    kind: 'import-committed',
    snapshot: await real.ask('getMarketCompliance'),
  });
  await answer('请输入审批人', '李经理');
  await answer('请输入审批依据', '审批单');
  await answer('“rule_first”第 1 版');
  await message('规则库版本冲突');
  // The approval did reach the host once, and the store still counts no approved rule.
  assert.equal(host.calls('setMarketComplianceRuleStatus').length, 1);
  assert.equal((await real.ask('getMarketCompliance')).approvedRuleCount, 0);
});

test('a blank reference approves nothing, the rollback takes the later import, and a session locks the rest', async (t) => {
  const { page, host, row, press, answer, message, goLive } = await openRules(t);
  await press('rule_first', '审批规则');
  await answer('请输入审批人', '李经理');
  await answer('请输入审批依据', ' ');
  await message('审批依据不能为空');
  // A reference of one space stops the approval before the host is called.
  assert.deepEqual(host.calls('setMarketComplianceRuleStatus'), []);

  const issues = [{ code: 'invalid-rule', message: '市场只允许 us/uk' }];
  host.answer({ preflightMarketComplianceImport: () => ({ canceled: false, valid: false, issues }) as never });
  await page.click('#market-compliance-import');
  await message('市场只允许 us/uk');

  // The last committed import is "second", so its row goes.
  await page.click('#market-compliance-rollback');
  await answer('请输入回滚操作人', '小王');
  await answer('确认回滚');
  await message('已安全回滚');
  assert.equal(await row('rule_second').count(), 0);
  await goLive();
  assert.deepEqual(await page.locator('.market-compliance-panel button:enabled').allTextContents(), ['导出规则']);
});

test('a dashboard that cannot be read says so in its tone line, and a new session resets the reply check', async (t) => {
  const { page, host } = await openRules(t);
  // Set by hand, so that its absence at the end shows the reset ran.
  await page.locator('#business-numeric-state').evaluate((line) => (line.dataset.state = 'failed'));
  host.answer({ getBusinessAssistantDashboard: () => Promise.reject(new Error('store closed')) });
  await host.push('onBusinessAssistantEvent', { kind: 'session-reset' });
  await page.locator('#business-tone', { hasText: 'store closed' }).waitFor();
  assert.equal(await page.getAttribute('#business-numeric-state', 'data-state'), null);
});

test('comments do not ask the host for the frequent questions until their list is displayed', async (t) => {
  const { page, host, showHiddenGroups } = await openBusinessCard(t);
  const asked = () => host.calls('getBusinessAssistantDashboard').length;
  // Opening the card may already have asked, so the test compares with this count instead of zero.
  const before = asked();
  await page.clock.install();
  for (const highFrequency of [false, true])
    await host.push('onBusinessAssistantEvent', { kind: 'comment-ingested', highFrequency });
  await page.clock.runFor(300);
  assert.equal(asked(), before);
  await showHiddenGroups();
  await host.untilCalled('getBusinessAssistantDashboard', before + 1);
  await page.clock.runFor(300);
  // The two held comments lead to one request once the list is displayed, and another 300 ms adds
  // none.
  assert.equal(asked(), before + 1);
});

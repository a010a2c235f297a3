// The section "翻译辅助" in the real application: terms, documents, rules and products, up to the session that uses them.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, afterEach } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { rule, rulePackage } from '../../desktop/src/business/testing/rules.ts';
import { officeFile } from '../../desktop/src/product-knowledge/documents/testing/made-documents.ts';
import { admin, cup, fileSource } from '../../desktop/src/product-knowledge/testing/products.ts';
import { savePictures } from '../../desktop/ui/testing/page-tests.ts';
import { atBusinessCard } from '../../desktop/ui/workbench/testing/business-card.ts';
import { startReadySeller } from '../harness/ready-seller.ts';
import { stepsIn } from '../harness/steps.ts';
import { setUpChat } from '../public-chat/chat-host.ts';
import type { ReadyHost } from '../session-control/session-host.ts';

/**
 * One application serves all the steps, and each builds on what the earlier ones left, so they
 * cannot be reordered or run alone. The term, the name pairs of the PDF, the approved product and
 * the approved rule are put in first. The session then starts with the terms and materials, offers
 * the product's phrase for a repeated question and holds back a reply that breaks the rule.
 * Stopping it shows what outlives a session.
 */
const seller = await startReadySeller({ after }, {}, { args: ['--support'] });
const { main, ask, shows, chooseFile, standIns } = seller;
const { row, press, answer, message, showHiddenGroups, beOperator } = atBusinessCard(main);
const button = (name: string | RegExp) => main.getByRole('button', { name, exact: true });
const inFolder = (name: string) => join(seller.desktop.folder, name);
const step = stepsIn(main);
// Checked after every step, so that a problem fails the step in which it arose.
afterEach(() => assert.deepEqual(seller.takeProblems(), []));

/**
 * Returns the path, so that a call can stand directly where a file is chosen.
 */
function written(name: string, content: object): string {
  writeFileSync(inFolder(name), JSON.stringify(content));
  return inFolder(name);
}

step('a term that was saved in the shell is edited, restored, exported and imported in the workbench', async () => {
  await setUpChat(ask as ReadyHost['ask'], { autoReplyEnabled: false });
  // Past the four steps of the first set-up, which would cover the settings.
  await main.evaluate(() => localStorage.setItem('tingfan.shell.preparation.v1', '{"step":3,"completed":true}'));
  // The chat settings are read back after setUpChat and handed to prepare, so that the session is
  // prepared with the chat just set up.
  await seller.prepare('qwen', { publicChat: (await ask('getBootstrap')).settings.publicChat });
  for (const name of ['设置', '专用词', '添加专用词']) await button(name).click();
  await main.getByLabel('原文词或原话').fill('平谷大桃');
  await main.getByLabel('已确认的译法').fill('Pinggu peaches');
  for (const name of ['保存', '我的']) await button(name).click();
  // This sends five clicks as one gesture, before the settings are opened again for the workbench
  // section.
  await button(/^版本 /).click({ clickCount: 5 });
  for (const name of ['设置', '翻译辅助']) await button(name).click();
  await main.getByText('手动维护专用词与使用设置').click();

  // A row is found by the text it shows, so after the edit the same term has to be addressed by
  // its new translation.
  await press('平谷大桃 → Pinggu peaches', '修改');
  await main.fill('#memory-target-input', 'Beijing peaches');
  await button('保存修改').click();
  await press('Beijing peaches', '恢复上版');
  await answer('平谷大桃 → Pinggu peaches');
  // The edit made a newer version, and restoring goes back to the words of version 1. The export
  // below therefore holds "Pinggu peaches" again.
  await message('已恢复版本 1');

  await button('导出备份').click();
  // A click returns without waiting for the dialog, so the file can be chosen afterwards. The
  // import further down that goes through ask has to start both together.
  await chooseFile(inFolder('专用词.json'));
  await message('本机记忆备份已导出');
  // The library is emptied between export and import, so the one imported term can only have come
  // from the file.
  await button('清空').click();
  await answer('确定清空');
  await message('本机记忆库已清空');
  await button('导入合并').click();
  await chooseFile(inFolder('专用词.json'));
  await message('已导入 1 条');
  await row('平谷大桃 → Pinggu peaches').waitFor();
});

step('a document that the reader refuses says what to do with it', async () => {
  await button('添加资料').click();
  await chooseFile(officeFile('encrypted.pdf'));
  // The refused file adds no name pairs: the next step still counts just the two of its own PDF.
  await shows('#translation-materials-panel', 'PDF 已加密，请先另存为未加密文件');
  await savePictures(main, 'refused-material');
});

step('a PDF gives its name pairs, each with the words it was taken from', async () => {
  await button('添加资料').click();
  await chooseFile(officeFile('names.pdf'));
  await main.getByText('查看译法与来源').click();
  await shows('#translation-materials-panel', '已准备 · 2 条译法');
  // The s flag lets the pattern run across line breaks, from the pair down to the source words
  // below it.
  assert.match(
    await main.locator('.material-pair').first().innerText(),
    /^青松保温杯\s+Evergreen flask\s+.*中文：青松保温杯/s,
  );
  await savePictures(main, 'real-materials');
});

step('a rule package is imported and approved, and a product approved and put on the table', async () => {
  const outwardPhrases = [{ category: 'price', language: 'zh-CN', text: '到手 59 元' }];
  const products = written('商品.json', {
    schemaVersion: 1,
    source: fileSource,
    entries: [{ ...cup, outwardPhrases }],
  });
  // The import has two stages. The preflight reads the chosen file and gives a token, and the
  // commit names that token instead of the file.
  const [plan] = await Promise.all([ask('preflightProductKnowledgeImport', { actor: admin }), chooseFile(products)]);
  // A result without a token is printed whole as the failure message. The check also narrows the
  // type, so that the next line may use the token.
  assert.ok('token' in plan, JSON.stringify(plan));
  // Revision 0 is expected because nothing was imported into this fresh application before.
  await ask('commitProductKnowledgeImport', { token: plan.token, actor: admin, expectedRevision: 0, confirmed: true });
  await shows('#product-knowledge-list', '保温杯');
  await showHiddenGroups();
  await beOperator();
  // Imported entries arrive as drafts, so the product is approved before it is chosen for the
  // session.
  await press('保温杯 · CUP-1', '审批草稿');
  await answer('审批“保温杯”');
  await main.selectOption('#product-knowledge-select', cup.id);
  await button('使用参考').click();
  await message('本场当前商品已切换为“保温杯”');

  await button('导入规则包').click();
  await chooseFile(
    written('规则包.json', rulePackage('demo', [rule('cotton', { market: 'global', terms: ['cotton'] })])),
  );
  // The answers follow the order in which the dialogs appear: first the person who imports and the
  // count of drafts, then the approver, the grounds and the confirmation.
  await answer('请输入本次导入操作人', '小王');
  await answer('共 1 条草稿规则');
  await press('rule_cotton', '审批规则');
  await answer('请输入审批人', '李经理');
  await answer('请输入审批依据', '审批单 7');
  await answer('确认启用');
  await shows('#market-compliance-state[data-state=passed]', '1 条已审批规则');
});

step('the session gets the terms and the materials, and a frequent question offers the approved phrase', async () => {
  await seller.start();
  await shows('#translation-materials-panel', '已随本场提交 · 2 条');
  // The lookahead finds the flask anywhere in the first request without moving on, so both texts
  // must be there, in either order. JSON text has no raw line breaks that could stop the search.
  assert.match(JSON.stringify(standIns.qwen.connections.at(-1)?.requests[0]), /(?=.*Evergreen flask).*Pinggu peaches/);
  // The viewers speak only once the chat is really connected, so that none of their questions
  // comes too early.
  await until(async () => (await ask('getPublicChatStatus')).actualProviderConnection);
  // Three different viewers ask the same thing, which gives the single button "3 人问" clicked
  // below.
  for (const viewer of ['Ann', 'Bob', 'Cy']) standIns.chatRelay.say('how much is it', viewer);
  await main.locator('#public-chat-feed button', { hasText: '3 人问' }).click();
  await main.click('#live-product-switch');
  await press('已审批商品建议：到手 59 元', '带入回复栏');
  // The phrase is the one written into the product file. It only fills the reply field; nothing is
  // sent.
  assert.equal(await main.inputValue('#public-chat-reply-chinese'), '到手 59 元');
});

step('a reply that breaks the approved rule gets its badge, and is not sent without the tick', async () => {
  await main.click('#settings-cancel-button');
  await main.selectOption('#public-chat-reply-language', 'en');
  // The rule's term is the English "cotton" and the typed text is Chinese, so the rule can match
  // only once the reply is translated.
  await main.fill('#public-chat-reply-chinese', '纯棉');
  await main.click('#public-chat-translate-reply');
  await shows('#business-risk-list [data-state=high]', '市场规则命中 · high');
  await shows('#business-translation-state[data-state=failed]', '公屏回复预览存在明确风险');
  assert.equal(await main.isDisabled('#public-chat-send-reply'), true);
  await main.check('#public-chat-safety-confirmation');
  // The tick enables the button although the risk is still shown. The test stops there and does
  // not send the reply.
  assert.equal(await main.isEnabled('#public-chat-send-reply'), true);
  await main.click('#live-product-switch');
  await main.locator('#business-risk-list').scrollIntoViewIfNeeded();
  await savePictures(main, 'real-hidden-groups');

  await seller.stop();
  // The materials stay ready for a next session, but the product reference ends with this one and
  // would have to be chosen again.
  await shows('#translation-materials-panel', '已准备 · 2 条译法');
  await shows('#product-knowledge-current-state', '未使用商品参考');
});

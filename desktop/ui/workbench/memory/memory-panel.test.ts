/*
 * Works the term memory's card in a browser page and checks what the page shows against what the
 * host was asked and what it has stored. Every test starts with openMemory, which stores its terms
 * through the host and then unfolds the manual section. From there a test clicks and types as a
 * seller would, while the host's replies can be held back, refused or replaced and its events
 * pushed. Because replies arrive later than clicks, the tests wait for a message or a state of the
 * page before they look at the results.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { assertAccessible } from '../../testing/accessibility.ts';
import { businessPageTests } from '../testing/business-page.ts';

const openBusinessCard = businessPageTests();
const peach = { sourceText: '平谷大桃', targetText: 'Pinggu peaches', targetLanguage: 'en' };
/**
 * The translation looks like markup on purpose. The deletion test expects it back letter for
 * letter in the question, which fails if it is ever treated as HTML.
 */
const cup = { sourceText: '保温杯', targetText: '<img src=x> flask', targetLanguage: 'en' };

/**
 * The terms are stored one after another, entries before candidates, so their order is the same in
 * each run.
 */
async function openMemory(t: TestContext, entries: object[], candidates: object[] = []) {
  const card = await openBusinessCard(t, async ({ ask }) => {
    for (const entry of entries) await ask('upsertMemory', entry);
    for (const candidate of candidates) await ask('createMemoryCandidate', candidate);
  });
  await card.page.getByText('手动维护专用词与使用设置').click();
  return card;
}

test('a correction keeps what the form does not offer: switched off, scheduled, its language and priority', async (t) => {
  // The form has no field for the first two values, and its selects do not offer the last two. The
  // date lies far ahead so that the entry stays scheduled.
  const kept = { enabled: false, validFrom: '2099-01-01T00:00:00.000Z', targetLanguage: 'gd', priority: 90 };
  const { page, host, real, press, message } = await openMemory(t, [{ ...peach, ...kept }]);
  await press('平谷大桃', '修改');
  const { settings } = await real.ask('getBootstrap');
  // The seller's language changes in the middle of an edit. The form must stay with the language
  // of the loaded entry, or saving would move the term to Japanese.
  await host.push('onSettingsChanged', { ...settings, targetLanguage: 'ja' });
  assert.equal(await page.inputValue('#memory-language-select'), 'gd');
  // Proposing is refused during an edit; the empty candidate list further down proves that nothing
  // was sent.
  await page.click('#memory-candidate-button');
  await message('正在修改已确认记忆');
  await page.fill('#memory-target-input', 'Beijing peaches');
  await page.keyboard.press('Enter');
  await message('记忆已经人工确认');
  const { entries, candidates } = await real.ask('getMemory');
  // Version 2 shows that the stored entry itself was changed rather than a second one added.
  assert.partialDeepStrictEqual(entries, [{ ...kept, targetText: 'Beijing peaches', version: 2 }]);
  assert.deepEqual(candidates, []);
  // The save has emptied the form, so it now shows the language pushed during the edit. With no
  // entry loaded, the next push changes it again.
  assert.equal(await page.inputValue('#memory-language-select'), 'ja');
  await host.push('onSettingsChanged', settings);
  assert.equal(await page.inputValue('#memory-language-select'), 'en');
  assert.equal(await page.textContent('#memory-save-button'), '确认并记住');

  // The first round stores a new term. The second adds an invisible zero-width space to the same
  // word, which must count as the same term and be merged.
  for (const [copied, outcome] of [
    ['保温杯', '记忆已经人工确认'],
    ['保温杯\u200b', '已合并更新'],
  ] as const) {
    await page.fill('#memory-source-input', copied);
    await page.fill('#memory-target-input', 'flask');
    await page.keyboard.press('Enter');
    await page.locator('#memory-list', { hasText: 'flask' }).waitFor();
    await message(outcome);
  }
});

test('a refused term says what is wrong with it', async (t) => {
  const { page, press, message } = await openMemory(t, [peach, cup]);
  await page.click('#memory-save-button');
  await message('中文原词不能为空');
  await press('保温杯', '修改');
  // Renaming one entry to the word of another is refused. Only a new entry may merge with a stored
  // one; an edit must not swallow its neighbour.
  await page.fill('#memory-source-input', '平谷大桃');
  await page.keyboard.press('Enter');
  await message('同一范围已经有相同原词');
});

test('a save is sent once, and what was typed meanwhile survives its reply', async (t) => {
  const { page, host, real, message } = await openMemory(t, []);
  // Holding the reply back opens the gap between request and answer in which the seller goes on
  // typing.
  const saving = host.hold('upsertMemory');
  await page.fill('#memory-source-input', '平谷大桃');
  await page.fill('#memory-target-input', 'Pinggu peaches');
  // The second click falls into the running request and must not send another, as the count of
  // calls below confirms.
  await page.dblclick('#memory-save-button');
  await page.fill('#memory-source-input', '保温杯');
  // The real host is asked with the very arguments the page sent, so the late reply is a genuine
  // one.
  saving.resolve(await real.ask('upsertMemory', ...(await host.untilCalled('upsertMemory'))));
  await message('记忆已经人工确认');
  assert.equal(host.calls('upsertMemory').length, 1);
  assert.equal(await page.inputValue('#memory-source-input'), '保温杯');
});

test('a refused switch and a refused tick go back to what is stored', async (t) => {
  const { page, host, row } = await openMemory(t, [peach]);
  const refuse = () => Promise.reject(new Error('disk full'));
  host.answer({ setMemoryEnabled: refuse, setMemoryEntryEnabled: refuse });
  await page.click('#memory-enabled-toggle');
  // The box has to be both ticked and enabled, as it shows the seller's choice until the request
  // has ended. "attached" asks only that it is in the document, not that it is visible.
  await page.waitForSelector('#memory-enabled-toggle:checked:enabled', { state: 'attached' });
  await page.getByRole('checkbox', { name: '停用平谷大桃' }).click();
  await row('平谷大桃').locator('input:checked:enabled').waitFor();
  // The requests did carry false, so the boxes really were switched before they went back.
  assert.deepEqual(host.calls('setMemoryEnabled'), [[false]]);
  assert.equal(host.calls('setMemoryEntryEnabled')[0]?.[1], false);
});

test('only a high-risk candidate is asked about, and deleting the edited entry empties the form', async (t) => {
  const { page, host, press, answer, decline, message } = await openMemory(t, [], [{ ...peach, highRisk: true }, cup]);
  await press('平谷大桃', '确认启用');
  await decline();
  await press('保温杯', '确认启用');
  await message('候选记忆已人工确认，下一次开播会按适用范围使用。');
  // The one call belongs to the cup. Declining the question about the peach sent nothing, so that
  // candidate is still the one counted below.
  assert.equal(host.calls('resolveMemoryCandidate').length, 1);
  assert.equal(await page.textContent('#memory-candidate-summary'), '1 条');
  await press('保温杯', '修改');
  await press('保温杯', '删除');
  await answer('保温杯 → <img src=x> flask');
  await message('记忆已删除');
  assert.equal(await page.inputValue('#memory-source-input'), '');
  // The cup was the only entry. The waiting candidate does not count, so there is nothing to
  // clear.
  assert.equal(await page.isDisabled('#memory-clear-button'), true);
});

test('a session locks everything but the export', async (t) => {
  // Switched off, expired and bound to a shop at once, so the check for accessibility and the
  // pictures cover these states in one row.
  const scoped = { ...cup, enabled: false, scope: { shop: '海外一店' }, validUntil: '2020-01-01T00:00:00Z' };
  // Seven characters twelve times make a name of 84, long enough to strain the layout.
  const long = { ...peach, sourceText: '很长的商品名称'.repeat(12), category: 'product' };
  const waiting = {
    ...peach,
    sourceText: '包邮',
    targetText: 'free shipping',
    highRisk: true,
    evidenceExcerpt: '全场包邮',
  };
  const { page, goLive, savePictures } = await openMemory(t, [peach, scoped, long], [waiting]);
  await page.getByText('设置这条记忆的适用范围').click();
  await page.locator('#memory-candidate-list').scrollIntoViewIfNeeded();
  await assertAccessible(page);
  await savePictures('memory-filled');
  await goLive();
  // This gathers whatever is still enabled instead of checking known controls, so a control added
  // later without a lock makes the test fail.
  const enabled = page.locator('.memory-switch, .memory-card').locator(':is(button, input, select):enabled');
  assert.deepEqual(await enabled.evaluateAll((all) => all.map(({ id }) => id)), [
    'memory-export-button',
    'memory-usage-refresh',
  ]);
});

test('the notices tell what happened to the storage, and only the memory’s can be acknowledged', async (t) => {
  const { page, host, real, parts, answer, savePictures } = await openMemory(t, []);
  const sound = await real.ask('getMemory');
  // The rest of the snapshot comes from the real host; only the recovery part is changed, as if a
  // damaged file had been set aside.
  const recovery = { ...sound.recovery, requiresAcknowledgement: true, acknowledged: false, recoveredFilename: 'a.db' };
  await parts.evaluate(({ panels }, snapshot) => panels.applyMemorySnapshot(snapshot), { ...sound, recovery });
  // With an empty message the notice falls back on its own text and adds the three dropped
  // records.
  await host.push('onOperationalWarning', { code: 'low-disk', message: '', droppedRecords: 3, at: '' });
  assert.match(
    await page.innerText('#memory-recovery-detail'),
    /^记忆库已隔离损坏文件并重建空库。 隔离文件：a\.db。 请先核对/,
  );
  assert.match(
    await page.innerText('#operations-notice-detail'),
    /^日志或指标暂时无法写入。 已安全丢弃 3 条运行记录。 同传/,
  );
  await assertAccessible(page);
  await savePictures('memory-empty-with-notices');
  // The reply differs from the drawn snapshot in the acknowledgement alone, so that is what hides
  // the memory's notice. The operations notice must stay.
  host.answer({ acknowledgeMemoryRecovery: () => ({ ...sound, recovery: { ...recovery, acknowledged: true } }) });
  await page.click('#memory-recovery-confirm');
  await answer('记忆库因损坏已重建');
  await page.waitForSelector('#memory-recovery-notice', { state: 'hidden' });
  assert.equal(await page.isVisible('#operations-notice'), true);

  // A warning that brings its own message and dropped no records is shown word for word, with
  // nothing added.
  const unreadable = { code: 'keys-unreadable', message: '本机保存的接口密钥无法读取。', droppedRecords: 0, at: '' };
  await host.push('onOperationalWarning', unreadable);
  assert.equal(await page.innerText('#operations-notice-detail'), unreadable.message);
});

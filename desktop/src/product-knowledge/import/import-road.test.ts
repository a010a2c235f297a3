import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { codedError } from '../../shared/errors.ts';
import type { ProductImportDraft } from '../../shared/product-knowledge/product-import.ts';
import { productKnowledgeSnapshot } from '../maintenance/publishing.ts';
import { admin, cup, openStore, pan } from '../testing/products.ts';
import { createImportRoad, type LocalRecognition } from './import-road.ts';

const READY = { ready: true, missing: [], message: '' };
const SOURCE_ID = `document:${'a'.repeat(64)}`;
const otherActor = { ...admin, id: 'li.02' };

const leaflet: LocalRecognition = {
  documentExtensions: ['pdf'],
  runtimeDir: '',
  runtimeStatus: async () => READY,
  setUpRuntime: async () => READY,
  readDocument: async () => ({
    evidence: [
      { id: 's1', label: '第 1 页图片文字', text: '保温杯 ¥199' },
      { id: 's2', label: '第 2 页文字', text: '500ml' },
    ],
    warnings: [],
    format: 'pdf',
    filename: '传单.PDF',
    fileHash: 'a'.repeat(64),
    observedAt: '2026-04-01T00:00:00.000Z',
    ocrUsed: true,
  }),
  extractProducts: async () => ({
    model: 'scripted',
    products: [
      {
        name: '保温杯',
        priceText: '¥199',
        sourceIds: ['s1', 's2'],
        attributes: [{ label: '', value: '500ml', sourceIds: ['s2'] }],
      },
    ],
  }),
};

function openRoad(t: TestContext, recognition: Partial<LocalRecognition> = {}) {
  const { store, clock } = openStore(t);
  const desk = { live: false, chosen: Promise.resolve('传单.PDF') };
  const road = createImportRoad({
    store,
    recognition: { ...leaflet, ...recognition },
    publishProductKnowledge: () => productKnowledgeSnapshot(store),
    runtimeActive: () => desk.live,
    dialogs: { chooseFileToOpen: () => desk.chosen },
    log() {},
    now: clock.now,
  });
  const pick = () => road.preflight({ actor: admin });
  return {
    store,
    clock,
    desk,
    road,
    pick,
    async pickDraft() {
      const reply = await pick();
      assert.ok('draftToken' in reply);
      return reply;
    },
    review: ({ draftToken, baseRevision, entries }: ProductImportDraft, difference: object = {}) =>
      road.review({ draftToken, expectedRevision: baseRevision, entries, actor: admin, ...difference }),
    commit: (token: string, difference: object = {}) =>
      road.commit({ token, confirmed: true, expectedRevision: store.revision, actor: admin, ...difference }),
  };
}

test("a document's price stays a note, and only facts that the reviewer left alone cite the document", async (t) => {
  const { store, pickDraft, review, commit } = openRoad(t);
  const draft = await pickDraft();
  const entry = draft.entries[0]!;
  assert.equal(entry.price, null);
  assert.deepEqual(
    entry.knowledgeItems.map(({ category, sourceReference }) => [category, sourceReference]),
    [
      ['商品资料', `${SOURCE_ID}; 第 2 页文字`],
      ['原文价格（待核对）', `${SOURCE_ID}; 第 1 页图片文字; 第 2 页文字`],
    ],
  );
  assert.equal(review(draft).errors[0]?.message, '商品 SKU不能为空');

  const [kept, edited] = entry.knowledgeItems;
  const knowledgeItems = [
    { ...kept, sourceType: 'erp' },
    { ...edited, text: '¥99' },
  ];
  const passed = review(draft, {
    entries: [{ ...entry, ...cup, knowledgeItems, price: { amount: '99', currency: 'CNY', sourceType: 'erp' } }],
  });
  assert.ok(passed.ok);
  assert.equal(passed.format, 'local-pdf');
  commit(passed.token);
  const manual = { sourceType: 'manual', sourceReference: `${SOURCE_ID}; 人工核对` };
  assert.partialDeepStrictEqual(store.getEntry(cup.id), {
    status: 'draft',
    knowledgeItems: [kept, manual],
    price: manual,
    source: draft.source,
  });
  assert.throws(() => review(draft), { message: '商品草稿已取消或失效，请重新导入' });
});

const badReviews = [
  [{ actor: otherActor }, '审核操作人必须与文件选择操作人一致'],
  [{ expectedRevision: '0' }, '商品版本已改变，请重新导入'],
  [{ entries: [] }, '请保留 1～500 个商品草稿'],
  [{ entries: [{ ...cup, source: null }] }, '商品草稿含不支持的字段：source'],
] as const;
for (const [difference, message] of badReviews)
  test(`a review is refused, and the one before it void: ${message}`, async (t) => {
    const { pickDraft, review, commit } = openRoad(t);
    const draft = await pickDraft();
    const passed = review(draft, { entries: [cup] });
    assert.ok(passed.ok);
    assert.throws(() => review(draft, difference), { message });
    assert.throws(() => commit(passed.token), /预检结果不存在/);
  });

test('a refused commit leaves the import pending, for ten minutes', async (t) => {
  const { clock, desk, pick, commit } = openRoad(t);
  const path = join(temporaryFolder(t), 'a.JSON');
  writeFileSync(path, JSON.stringify([cup]));
  desk.chosen = Promise.resolve(path);
  const passed = await pick();
  assert.ok('token' in passed);
  clock.tick(600_000);
  assert.throws(() => commit(passed.token, { confirmed: 'true' }), /明确确认/);
  assert.throws(() => commit(passed.token, { actor: otherActor }), /提交操作人必须与预检操作人一致/);
  assert.throws(() => commit(passed.token, { expectedRevision: '0' }), /版本不一致/);
  clock.tick(1);
  assert.throws(() => commit(passed.token), /已过期/);
  assert.throws(() => commit(passed.token), /不存在/);

  writeFileSync(path, ' '.repeat(1_048_577));
  await assert.rejects(pick(), { message: '商品资料文件不能超过 1048576 字节' });
});

test('an open dialog excludes other work, and a cancel voids its answer', async (t) => {
  const { desk, road, pick } = openRoad(t);
  const dialog = Promise.withResolvers<string>();
  desk.chosen = dialog.promise;
  const picking = pick();
  await assert.rejects(pick(), { message: '已有商品资料导入任务，请先完成或取消' });
  await assert.rejects(road.setUpRuntime(), { message: '请先完成或取消当前商品导入任务' });
  await road.cancel();
  dialog.resolve('传单.pdf');
  assert.deepEqual(await picking, { canceled: true });
  assert.equal(road.importBusy(), false);
});

test('what happens during a wait is noticed after it', async (t) => {
  const { store, desk, pick } = openRoad(t, {
    async runtimeStatus() {
      desk.live = true;
      return READY;
    },
  });
  const picking = pick();
  store.upsert(pan);
  await assert.rejects(picking, { message: '选择文件期间商品资料已改变，请重新导入' });
  await assert.rejects(pick(), /直播中不能修改或预检/);
});

for (const work of ['preparation', 'set-up'])
  test(`a cancel stops the ${work} and waits for its end`, async (t) => {
    const exit = Promise.withResolvers<void>();
    async function untilStopped(signal: AbortSignal): Promise<never> {
      await once(signal, 'abort');
      await exit.promise;
      throw codedError('PRODUCT_LOCAL_AI_ABORTED');
    }
    const { road, pick } = openRoad(t, {
      extractProducts: (_blocks, { signal }) => untilStopped(signal),
      setUpRuntime: untilStopped,
    });
    const running =
      work === 'set-up'
        ? assert.rejects(road.setUpRuntime())
        : pick().then((reply) => assert.deepEqual(reply, { canceled: true }));
    await nextTurn();
    const cancelling = road.cancel();
    assert.equal(await Promise.race([cancelling, nextTurn('still waiting')]), 'still waiting');
    assert.equal(road.importBusy(), true);
    exit.resolve();
    await cancelling;
    assert.equal(road.importBusy(), false);
    await running;
  });

const failures = [
  ['RUNTIME_INVALID', /本地识别资源缺失或校验失败/],
  ['INPUT_BUDGET_EXCEEDED', /资料超出本地整理容量/],
  ['INPUT_INVALID', /资料超出本地整理容量/],
  ['OUTPUT_UNGROUNDED', /整理结果未能通过原文核对/],
  ['BUSY', /本地识别未完成/],
] as const;
for (const [code, message] of failures)
  test(`the seller reads words in place of ${code}`, (t) =>
    assert.rejects(
      openRoad(t, { extractProducts: () => Promise.reject(codedError(`PRODUCT_LOCAL_AI_${code}`)) }).pick(),
      message,
    ));

test('missing programs are reported, and a document without products gives one empty draft', async (t) => {
  const missing = openRoad(t, { runtimeStatus: async () => ({ ...READY, ready: false }) });
  assert.partialDeepStrictEqual(await missing.pick(), { ok: false, runtimeMissing: true });
  const empty = openRoad(t, { extractProducts: async () => ({ model: 'scripted', products: [] }) });
  assert.deepEqual(
    (await empty.pickDraft()).entries.map(({ name }) => name),
    [''],
  );
});

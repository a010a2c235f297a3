// A session replayed sentence by sentence through the bridge: its term list, its recalls and its live corrections.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { startedHost } from '../../desktop/src/host/testing/started-host.ts';
import { term } from '../../desktop/src/memory/terms/testing/opened-store.ts';
import { asRecord } from '../../desktop/src/shared/values.ts';
import { sessionHost } from '../session-control/session-host.ts';

/**
 * Only the shop is filled in, which is why the recall below speaks of one matching business scope.
 */
const scope = { shop: '旗舰店', product: '', presenter: '', activity: '' };

/**
 * Each row holds the source, its translation and the expected recalls as target, adopted and
 * reasons. `Qingyun Cup` occurs in its translation and counts as adopted; `The cover` does not
 * contain `lid`, so that term is recalled but not adopted.
 */
const SENTENCES = [
  ['家人们晚上好', 'Good evening, everyone', []],
  ['今天带来青云杯', 'Today we have the Qingyun Cup', [['Qingyun Cup', true, '本句包含“青云杯”', '匹配 1 项业务范围']]],
  ['杯盖', 'The cover', [['lid', false, '本句就是“杯盖”', '全局记忆']]],
] as const;

test('each recall shows its terms and reasons; a correction follows a standby switch and then waits for review', async (t) => {
  const { host, ask, start, platform, quit, log, userData } = await sessionHost(t, 'byok');
  const store = host.services.memoryStore!;
  // `青云杯` is stored twice, once for the whole memory and once for the shop. With the shop's scope
  // the narrower entry wins, so `cup` is missing from the protected targets.
  for (const entry of [term('青云杯', 'cup'), term('青云杯', 'Qingyun Cup', { scope }), term('杯盖', 'lid')])
    await ask('upsertMemory', entry);

  const { id: primary } = await start({ provider: 'volcengine', memoryScope: scope });
  const context = await ask('getMemorySessionContext', { targetLanguage: 'en', scope });
  assert.deepEqual(context.protectedTargets, ['Qingyun Cup', 'lid']);
  for (const [sourceText, translatedText, expected] of SENTENCES) {
    const sentence = { sessionId: primary, stableSourceText: sourceText, sourceId: sourceText, isFinal: true };
    assert.equal((await ask('updateMemoryWorkingContext', sentence)).active, true);
    const recall = { sessionId: primary, targetLanguage: 'en', sourceText, translatedText };
    const { entries } = await ask('recallMemoryForSentence', recall);
    // The reasons are spread behind the target and the adopted flag, so the comparison also fixes
    // their number and order.
    assert.deepEqual(
      entries.map(({ targetText, adopted, reasons }) => [targetText, adopted, ...reasons]),
      expected,
    );
  }
  // The later recall is listed first. `杯盖` is there although its target was not adopted, and the
  // greeting, which recalled nothing, left no row.
  assert.deepEqual(
    (await ask('getMemoryUsage', { sessionId: primary })).map((row) => row.sourceText),
    ['杯盖', '青云杯'],
  );

  const correct = (sessionId: string, sourceText: string, targetText: string) =>
    ask('addSessionCorrection', { sessionId, sourceText, targetText });
  // The page cannot correct a Volcengine session, and only such a session has a standby.
  store.addSessionCorrection({ sessionId: primary, sourceText: '吸管', targetText: 'straw' });

  // The switch goes from a stop with this reason through a confirmed boundary to a start with its
  // token. The correction made in the first session has to survive that path.
  await ask('stopRuntime', 'provider_failover_primary_stop');
  const boundary = await platform
    .window('main')!
    .request('confirmProviderFailoverBoundary', { previousSessionId: primary });
  const { id: standby } = await start({
    fallbackUsed: true,
    failoverReasonCode: 'runtime_primary_rapid_close',
    previousSessionId: primary,
    failoverConfirmationToken: String(asRecord(boundary).confirmationToken),
    memoryScope: scope,
  });
  // The answer holds the first session's phrase next to the new one, so the standby has taken over
  // the corrections.
  assert.deepEqual((await correct(standby, '杯套', 'sleeve')).phrases, { 吸管: 'straw', 杯套: 'sleeve' });
  // After the switch the first session's id is no longer active, and a late sentence for it is
  // turned away without an error.
  assert.equal((await ask('updateMemoryWorkingContext', { sessionId: primary, stableSourceText: '好' })).active, false);

  await ask('stopRuntime');
  // The stop ends the corrections' live effect and leaves them as candidates, including the one
  // made before the switch. The candidates are sorted because their order is not what is tested.
  assert.deepEqual(store.getSessionCorrections(standby).phrases, {});
  const { candidates } = await ask('getMemory');
  assert.deepEqual(candidates.map(({ sourceText }) => sourceText).sort(), ['吸管', '杯套']);
  // The host quits first, so that the log and the database file are read after its last writes.
  await quit();
  const written = JSON.stringify(log()) + readFileSync(join(userData, 'memory-v1.sqlite'), 'utf8');
  // Only ordinary speech is searched for. `青云杯` is left out of the second fragment because it is a
  // stored term and may well be in the database.
  for (const said of ['晚上好', '今天带来']) assert.equal(written.includes(said), false, said);
});

test('after a damaged memory was rebuilt, a voice start is refused until the seller confirms', async (t) => {
  const userData = temporaryFolder(t);
  // The unreadable database must be in place before the host opens the folder, so the folder is
  // made here and passed in.
  writeFileSync(join(userData, 'memory-v1.sqlite'), 'noise'.repeat(1000));
  const { ask, start } = await sessionHost(t, 'byok', { userData });
  await assert.rejects(start(), /记忆库刚刚因损坏而重建/);
  await ask('acknowledgeMemoryRecovery', { confirmed: true });
  assert.equal((await start()).outputMode, 'voice');
});

// Each session has its own reason for refusing a correction, so the exact message is compared and
// not just the rejection.
for (const [session, message] of [
  [{ outputMode: 'original' }, '仅原声模式没有翻译结果，不能提交译法纠错'],
  [{ outputMode: 'voice', provider: 'volcengine' }, '火山当前不支持直播中自动换入新译法；请停播后加入待确认'],
] as const)
  test(`a session with ${JSON.stringify(session)} takes no correction`, async (t) => {
    const { ask, start } = await sessionHost(t, 'byok');
    const { id: sessionId } = await start(session);
    await assert.rejects(ask('addSessionCorrection', { sessionId, ...term('杯', 'cup') }), { message });
  });

// The memory and the product both translate `青云杯`. Once the product is approved and current, only
// its `Qingyun Flask` is protected and `cup` drops out. No session is needed for this.
test("the current product's approved name wins over the memory's", async (t) => {
  const { host, ask } = await startedHost(t);
  const products = host.services.productKnowledgeStore!;
  await ask('upsertMemory', term('青云杯', 'cup'));
  const { id } = products.upsert({
    sku: 'QY-1',
    name: '青云杯',
    category: '水杯',
    terms: [term('青云杯', 'Qingyun Flask')],
  }).entry;
  products.approve(id, { reviewer: '店长' });
  await ask('setCurrentProduct', { id });
  assert.deepEqual((await ask('getMemorySessionContext', 'en')).protectedTargets, ['Qingyun Flask']);
});

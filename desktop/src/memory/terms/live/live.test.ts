/*
 * Runs the store of terms the way a live session uses it: terms are imported or saved, a session
 * asks for its context, recalls sentences and makes corrections, and the replies are compared with
 * exact values. The tests get their stores from openedStore, and those about dates move its clock
 * by hand. Several open the same file again, either through openedStore to play the next start of
 * the program, or through a plain DatabaseSync that holds the write lock as another program would.
 * Only what is on disk passes from one start to the next, so the order of ending, closing and
 * reopening matters there.
 */
import assert from 'node:assert/strict';
import { cpSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { execIn, fileOf, manyTerms, openedStore, term } from '../testing/opened-store.ts';
import { classifyCorrectionRisk } from './correction-risk.ts';

const sentence = (sourceText: string, more = {}) => ({ targetLanguage: 'en', sourceText, ...more });

test('a session gets the most specific pair for each term that is in force, within its bounds', (t) => {
  const { store, clock } = openedStore(t);
  // "mug" beats "cup" despite the priority of 100, because a matching scope counts before
  // priority, and "Main" matches "main" in key form. "pot" belongs to another shop and must stay
  // out. The key "__proto__" checks that a term cannot get lost as an object's prototype.
  store.importData(
    fileOf([
      term('杯', 'cup', { priority: 100 }),
      term('杯', 'mug', { scope: { shop: 'Main' } }),
      term('壶', 'pot', { scope: { shop: 'other' } }),
      term('长', 'x'.repeat(100), { priority: 99 }),
      term('__proto__', 'p', { validUntil: '2025-03-01T08:15:31.123Z' }),
    ]),
  );
  const context = (more = {}) => store.getSessionContext({ targetLanguage: 'EN', scope: { shop: 'main' }, ...more });
  // The hundred letters of the third term cannot fit into 64 bytes. It is skipped, and the shorter
  // term behind it still gets in. The JSON text is compared because an object literal would treat
  // "__proto__" specially.
  assert.equal(JSON.stringify(context({ maxBytes: 64 }).phrases), '{"杯":"mug","__proto__":"p"}');
  clock.tick(1000);
  // One second later "__proto__" has expired, and without the small byte limit the long term fits.
  assert.deepEqual(Object.keys(context().phrases), ['杯', '长']);
  // Switching off the scoped entry must show in the next context at once, where the general "cup"
  // takes its place.
  store.setEntryEnabled(store.getSnapshot().entries.find(({ targetText }) => targetText === 'mug')!.id, false);
  assert.equal(context().phrases.杯, 'cup');
  store.importData(fileOf(manyTerms(90)));
  // With 90 more terms there are over 80 candidates, so the context stops at 80 and says that it
  // left some out.
  assert.partialDeepStrictEqual(context(), { appliedCount: 80, truncated: true });
  store.setEnabled(false);
  assert.partialDeepStrictEqual(context(), { enabled: false, appliedCount: 0, truncated: false });
  assert.partialDeepStrictEqual(store.recallForSentence(sentence('杯')), { enabled: false, appliedCount: 0 });
});

test('a term with two dates is in force from the first on, and no longer at the second', (t) => {
  const { store, clock } = openedStore(t);
  const inSeconds = (seconds: number) => new Date(clock.now() + seconds * 1000).toISOString();
  store.upsert(term('春茶', 'spring tea', { validFrom: inSeconds(1), validUntil: inSeconds(2) }));
  // The rounds stand at 0, 1 and 2 seconds after saving. At exactly 1 the term is current, so the
  // first date is included; at exactly 2 it has expired, so the second is not.
  for (const [state, applied] of [
    ['scheduled', 0],
    ['current', 1],
    ['expired', 0],
  ]) {
    assert.equal(store.getSnapshot().entries[0]?.validityState, state);
    // Nothing is saved between the rounds, so dates have to be checked at each request. An index
    // that filtered by date when it was built would still give the first round's answer.
    assert.equal(store.getSessionContext({ targetLanguage: 'en' }).appliedCount, applied, `${state}`);
    assert.equal(store.recallForSentence(sentence('春茶')).appliedCount, applied, `${state}`);
    clock.tick(1000);
  }
});

// The expected scores follow the ranking: an equal key gives 1500. A contained term of 3
// characters gives 1000 + 3 × 8, plus 30 for a product and 2 × 10 for priority. With 30
// characters, 240 is cut to 200, and a correction adds 60. One matching scope field gives 80, and
// two shared tokens 2 × 40. Four shared tokens would give 160 but are cut to 120. The last
// sentence is one unbroken token that does not contain the term, so nothing matches.
for (const [source, more, query, score] of [
  ['Logo', {}, 'ｌｏｇｏ', 1500],
  ['保温杯', { category: 'product', priority: 10 }, '这个保温杯很好', 1024 + 30 + 20],
  ['长'.repeat(30), { category: 'correction' }, '长'.repeat(31), 1200 + 60],
  ['shirt blue', { scope: { shop: 'a' } }, 'blue, shirt xl', 80 + 80],
  ['go go go go', {}, 'go on', 120],
  ['保温杯', {}, '保温效果好', undefined],
] as const)
  test(`"${source}" scores ${score} for "${query}"`, (t) => {
    const { store } = openedStore(t);
    // Priority 0 comes first so that a row of the table can override it; otherwise a default
    // priority could add to the score.
    store.upsert(term(source, 'x', { priority: 0, ...more }));
    assert.equal(store.recallForSentence(sentence(query, { scope: { shop: 'A' } })).entries[0]?.score, score);
  });

test('a recall takes the best eight, and the usage table keeps its newest 5000 rows', (t) => {
  const { store, filePath } = openedStore(t);
  const terms = manyTerms(10).map((entry, priority) => ({ ...entry, priority }));
  store.importData(fileOf(terms));
  // Fills the usage table with rows 1 to 5000, of which the first nine belong to the session
  // "oldest".
  execIn(
    filePath,
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION SELECT i + 1 FROM n WHERE i < 5000)
     INSERT INTO memory_usage_events SELECT i, iif(i < 10, 'oldest', 'old'), NULL, hex(zeroblob(32)), '', '', 0, 0, 0, '' FROM n`,
  );
  // The joined sentence contains all ten terms, and their match points are equal, so priority
  // alone decides which eight are taken.
  const all = terms.map(({ sourceText }) => sourceText).join('');
  const { entries } = store.recallForSentence(sentence(all, { sessionId: 's', translatedText: 'ITEM 9' }));
  assert.deepEqual(
    entries.map(({ priority }) => priority),
    [9, 8, 7, 6, 5, 4, 3, 2],
  );
  // The translation says "ITEM 9" in capitals and still counts as using "item 9", since both are
  // compared in key form.
  assert.deepEqual(
    store
      .listUsage({ sessionId: 's' })
      .filter((row) => row.adopted)
      .map((row) => row.targetText),
    ['item 9'],
  );
  // The recall added eight rows to the 5000, so rows 1 to 8 had to go and row 9 is the one left of
  // the oldest.
  assert.deepEqual(
    store.listUsage({ sessionId: 'oldest' }).map((row) => [row.id, row.sourceText]),
    [[9, '已删除的记忆']],
  );
});

test('while another program holds the lock a recall falls back, and afterwards it works again', (t) => {
  const { store, filePath } = openedStore(t);
  store.upsert(term('杯', 'cup'));
  using other = new DatabaseSync(filePath);
  other.exec('BEGIN IMMEDIATE');
  const recall = () => store.safeRecallForSentence(sentence('杯', { sessionId: 's' }));
  // The session id makes the recall write usage, which the lock prevents. Reading still works, so
  // the fallback can give the real revision, 1, instead of 0.
  assert.partialDeepStrictEqual(recall(), { fallback: true, revision: 1, fallbackReason: 'database is locked' });
  other.exec('ROLLBACK');
  assert.equal(recall().appliedCount, 1);
  // A forbidden key is refused even when its value is empty, and the fallback does not swallow
  // that error.
  assert.throws(() => store.safeRecallForSentence(sentence('杯', { apiKey: '' })), /不允许的密钥字段/);
});

test('a locked database holds up no stop: the corrections come to review at the next start', (t) => {
  const { store, filePath } = openedStore(t);
  store.beginSession({ sessionId: 's' });
  // These are written to disk before the lock is taken, which is what lets them survive the failed
  // end of the session.
  for (const sourceText of ['盖子', '吸管', '杯套'])
    store.addSessionCorrection({ sessionId: 's', sourceText, targetText: 'part' });
  using other = new DatabaseSync(filePath);
  other.exec('BEGIN IMMEDIATE');
  const startedAt = performance.now();
  // A lock counts as "failed", not as "waiting", which is kept for a full list. The time limit
  // below proves that the end did not sit out a lock timeout.
  assert.equal(store.endSession('s').correctionReview.failed, 3);
  assert.ok(performance.now() - startedAt < 1000);
  other.exec('ROLLBACK');
  store.close();
  assert.equal(openedStore(t, { filePath }).store.getSnapshot().candidates.length, 3);
});

test('corrections are bounded in number and size, and survive a refused transfer', (t) => {
  const { store } = openedStore(t);
  store.beginSession({ sessionId: 's' });
  // The digit in the source text makes each of these corrections risky, so none of them is
  // suggested later.
  const correct = (index: number, targetText = 'x') =>
    store.addSessionCorrection({ sessionId: 's', sourceText: `词${index}`, targetText });
  const { id } = correct(0).correction;
  // Eight texts of 300 three-byte characters take 7200 of the 8192 bytes. The short ones fit
  // beside them and bring the number to 40.
  for (let index = 1; index < 40; index++) correct(index, index <= 8 ? '长'.repeat(300) : 'x');
  assert.throws(() => correct(40), /本场纠错已达到 40 条上限/);
  // Term 0 may be replaced although the number is reached, but 900 more bytes exceed the size
  // limit. The refusal must leave the old text in place, and the next call finds the same id and
  // still 40 corrections.
  assert.throws(() => correct(0, '长'.repeat(300)), /本场纠错内容过多/);
  assert.partialDeepStrictEqual(correct(0, 'y'), { correction: { id, highRisk: true }, correctionCount: 40 });

  const transfer = { fromSessionId: 's', toSessionId: 't' };
  // The language is refused before anything moves, so the same transfer without it still finds all
  // 40 corrections.
  assert.throws(() => store.transferSession({ ...transfer, targetLanguage: '?' }), /目标语言格式不正确/);
  assert.partialDeepStrictEqual(store.transferSession(transfer), { transferred: true, correctionCount: 40 });
  assert.partialDeepStrictEqual(store.transferSession({ ...transfer, toSessionId: 'u' }), {
    transferred: false,
    active: true,
  });
  // The session now lives under "t", so there is nothing left to clear under "s".
  assert.equal(store.endSession('s').cleared, false);
});

test('a sentence that is too long to be corrected is called Chinese only when it is', (t) => {
  const { store } = openedStore(t);
  for (const [targetLanguage, message] of [
    ['en', '需要纠正的中文不能超过 120 个字符'],
    ['zh', '需要纠正的原文不能超过 120 个字符'],
  ] as const) {
    store.beginSession({ sessionId: 's', targetLanguage });
    // 121 characters are one more than a source text may have. The message names the spoken
    // language, which is known to be Chinese only when the target is another language.
    const correction = { sessionId: 's', sourceText: 'a'.repeat(121), targetText: '青松' };
    assert.throws(() => store.addSessionCorrection(correction), { message });
  }
});

test('without a live context a session keeps the last minute of sentences, bounded', (t) => {
  const { store, clock } = openedStore(t);
  store.beginSession({ sessionId: 's' });
  const say = (stableSourceText: string) =>
    store.updateWorkingContext({ sessionId: 's', stableSourceText }).recentCount;
  // The same sentence twice in a row is kept once.
  assert.deepEqual([say('甲'), say('甲')], [1, 1]);
  assert.equal(
    manyTerms(30)
      .map(({ sourceText }) => say(sourceText))
      .at(-1),
    24,
  );
  // Five sentences of 1000 characters exceed the 4000 allowed, so the oldest are dropped until
  // four remain.
  assert.equal(['a', 'b', 'c', 'd', 'e'].map((letter) => say(letter.repeat(1000))).at(-1), 4);
  // A sentence exactly 60,000 ms old would still count; one more millisecond puts even the last
  // one outside the window.
  clock.tick(60_001);
  assert.equal(store.getWorkingContext('s').recentCount, 0);
});

test('a correction is risky by what it contains, also inside a word', () => {
  assert.deepEqual(classifyCorrectionRisk('包邮', 'free shipping').reasons, ['涉及承诺、配送或售后']);
  // Full-width digits become plain ones in key form, and "Secure" contains "cure".
  assert.deepEqual(classifyCorrectionRisk('２９元', 'Secure').reasons, ['包含数字、比例或金额', '涉及健康或功效声明']);
  assert.equal(classifyCorrectionRisk('保温杯', 'flask').highRisk, false);
});

/**
 * Each way of ending returns the path of the database that the next start opens.
 */
const endings: [string, (opened: ReturnType<typeof openedStore>) => string][] = [
  ['its end', ({ store, filePath }) => (store.endSession('s'), store.close(), filePath)],
  ['the end of the program', ({ store, filePath }) => (store.close(), filePath)],
  [
    'a crash',
    ({ filePath }) => {
      const left = `${dirname(filePath)}/left`;
      // Copies the files while the store is still open, as a killed program would leave them. The
      // "-wal" file has to come along, because the latest commits may be in it alone.
      for (const suffix of ['', '-wal']) cpSync(filePath + suffix, `${left}/memory.sqlite${suffix}`);
      return `${left}/memory.sqlite`;
    },
  ],
];
for (const [what, end] of endings)
  test(`after ${what} a session's last corrections wait for review, each once, and no risky one`, (t) => {
    const opened = openedStore(t);
    opened.store.beginSession({ sessionId: 's', scope: { shop: 'a' } });
    // "lid" replaces "cover", and "9 dollars" is risky from the start. "2 straws" is risky as well
    // and withdraws the harmless "straw" before it, so "lid" alone is left.
    const corrections = [
      ['盖子', 'cover'],
      ['价格', '9 dollars'],
      ['盖子', 'lid'],
      ['吸管', 'straw'],
      ['吸管', '2 straws'],
    ];
    for (const [sourceText, targetText] of corrections)
      opened.store.addSessionCorrection({ sessionId: 's', sourceText, targetText });
    assert.deepEqual(opened.store.getSnapshot().candidates, []);
    const filePath = end(opened);
    const { store } = openedStore(t, { filePath });
    const [candidate, ...others] = store.getSnapshot().candidates;
    assert.partialDeepStrictEqual(candidate, { category: 'correction', targetText: 'lid', scope: { shop: 'a' } });
    assert.deepEqual(others, []);
    // Once decided, the suggestion must not return from disk at the next start.
    store.resolveCandidate(candidate!.id, 'reject');
    store.close();
    assert.deepEqual(openedStore(t, { filePath }).store.getSnapshot().candidates, []);
  });

test('corrections that found the list full are not all tried at each start, and the latest come once there is room', (t) => {
  const { store: full, filePath } = openedStore(t);
  // 500 pending candidates fill the list, so the two sessions below leave four corrections waiting
  // on disk.
  full.importData(fileOf([], { candidates: manyTerms(500, { status: 'pending' }) }));
  for (const targetText of ['cover', 'lid']) {
    full.beginSession({ sessionId: 's' });
    for (const sourceText of ['盖子', '杯盖']) full.addSessionCorrection({ sessionId: 's', sourceText, targetText });
    assert.partialDeepStrictEqual(full.endSession('s'), { correctionReview: { saved: 0, waiting: 2, failed: 0 } });
  }
  full.close();

  const { store, events } = openedStore(t, { filePath });
  // Four are waiting but one failure is logged: the first that finds no room ends the attempt for
  // this start.
  assert.equal(events.filter(({ type }) => type === 'memory.live_correction_review_failed').length, 1);
  // Makes room for three, yet two come. The latest are tried first, and the older "cover" must not
  // replace the "lid" already suggested for the same term.
  for (const { id } of store.getSnapshot().candidates.slice(0, 3)) store.resolveCandidate(id, 'reject');
  store.close();
  const pending = openedStore(t, { filePath }).store.listCandidates({ status: 'pending', limit: 500 });
  const corrected = pending.filter(({ category }) => category === 'correction');
  assert.deepEqual(
    corrected.map(({ targetText }) => targetText),
    ['lid', 'lid'],
  );
});

test('what finds the list full comes as it was corrected last, and not once the seller has decided on a later one', (t) => {
  const { store: full, filePath } = openedStore(t);
  full.importData(fileOf([], { candidates: manyTerms(500, { status: 'pending' }) }));
  const pending = (store: typeof full) => store.listCandidates({ status: 'pending', limit: 500 });
  const approve = (text: string) =>
    full.resolveCandidate(pending(full).find(({ sourceText }) => sourceText === text)!.id, 'approve');
  full.beginSession({ sessionId: 's' });
  const correct = (sourceText: string, targetText: string) =>
    full.addSessionCorrection({ sessionId: 's', sourceText, targetText });
  correct('盖子', 'cover');
  correct('吸管', 'tube');
  // Under the lock "straw" reaches the session but not the disk, which still holds "tube". Leaving
  // the block closes the connection and frees the lock, so the end of the session can write
  // "straw" over it.
  {
    using other = new DatabaseSync(filePath);
    other.exec('BEGIN IMMEDIATE');
    correct('吸管', 'straw');
  }
  full.endSession('s');
  // Frees one place, which the "lid" of the next session takes while the older "cover" still waits
  // on disk.
  approve('第0号商品');
  full.beginSession({ sessionId: 's' });
  correct('盖子', 'lid');
  full.endSession('s');
  approve('盖子');
  full.close();

  // Approving "lid" left room for one more. "cover" is older than that decision and is passed
  // over, so the place goes to "straw".
  const corrected = pending(openedStore(t, { filePath }).store).filter(({ category }) => category === 'correction');
  assert.deepEqual(
    corrected.map(({ targetText }) => targetText),
    ['straw'],
  );
});

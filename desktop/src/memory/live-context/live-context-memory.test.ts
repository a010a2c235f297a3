/*
 * Drives the live context buffer through its public methods, with a manual clock and an organizer
 * whose calls the tests answer by hand. Sources go in through a small helper, the buffer batches
 * them in a microtask, and advancing the clock by zero lets that work run before anything is
 * asserted. Counts are fixed at ten tokens per item, so capacity, trigger and eviction can be
 * worked out in whole sources. Two tests leave the buffer aside and call the content filter and
 * the eviction search directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import { evictUntilFits } from './buffer/eviction.ts';
import { isExcludedContent } from './buffer/excluded-content.ts';
import type { IngestRequest, OrganizeRequest } from './buffer/records.ts';
import { createLiveContextMemory, type LiveContextOptions } from './live-context-memory.ts';

const CUP = { kind: 'product', productId: 'cup', productVersion: 1, approved: true };

/** Every source and every fact counts ten tokens, and the test answers the organizer's calls. */
function liveBuffer(options: LiveContextOptions = {}) {
  const clock = new ManualClock();
  const calls: (OrganizeRequest & PromiseWithResolvers<unknown>)[] = [];
  // At ten tokens an item, the buffer holds four sources, a batch starts at three, and two facts
  // are kept.
  const buffer = createLiveContextMemory({
    enabled: true,
    timers: clock,
    limits: { bufferTokens: 40, triggerTokens: 30, factTokens: 20 },
    // The buffer counts a list as one JSON array, so the array's length gives the number of items.
    countTokens: (json) => JSON.parse(json).length * 10,
    // The push returns the new length, so one less is the index of the call just recorded. Its
    // promise stays pending until a test resolves it.
    organize: (request) => calls[calls.push({ ...request, ...Promise.withResolvers() }) - 1]!.promise,
    // Rejects in every test that keeps this default, so an observer's failure that leaked out
    // would show up throughout.
    onEvent: () => Promise.reject(new Error('a failing observer')),
    ...options,
  });
  buffer.beginSession({ sessionId: 's' });
  buffer.syncProducts([{ id: 'cup', version: 1, status: 'approved' }]);
  const say = (sourceId: string, more: IngestRequest = {}) =>
    buffer.ingest({
      sessionId: 's',
      sourceId,
      kind: 'speech-final',
      text: `杯子${sourceId}不是玻璃`,
      isFinal: true,
      ...more,
    }).reason;
  // Takes one source per character: 'abc' sends a, b and c in the same step, before the queued
  // batch can start.
  async function sayAll(ids: string, more?: IngestRequest) {
    for (const id of ids) say(id, more);
    await clock.advance(0);
  }
  // Answers the latest call. Resolving a call that is already settled changes nothing.
  async function answer(facts: unknown[]) {
    calls.at(-1)!.resolve({ facts });
    await clock.advance(0);
  }
  const sent = () => calls.map(({ sources }) => sources.map(({ sourceId }) => sourceId).join(''));
  return { buffer, clock, calls, say, sayAll, answer, sent, status: () => buffer.getStatus('s') };
}

/**
 * The quote is only a part of the source text. The buffer is expected to return the whole source
 * in its place.
 */
const fact = (sourceId: string, more = {}) => ({
  ...{ sourceId, productId: '', subject: '杯子', category: 'material', quote: '玻璃', certainty: 'explicit' },
  ...more,
});

test('each refused source is told its reason', () => {
  const { say, status } = liveBuffer();
  say('a');
  // Each case changes the accepted source a in one respect. The empty change repeats it exactly,
  // and the last one reuses its id for another text.
  const cases = [
    [{ sessionId: 'other' }, 'inactive_session'],
    [{ isFinal: 1 }, 'invalid_source'],
    [{ text: '杯\0' }, 'invalid_source'],
    [{ productVersion: 1 }, 'invalid_product'],
    [{ ...CUP, productVersion: 2 }, 'invalid_product'],
    [{ ...CUP, approved: false }, 'invalid_product'],
    [{ text: '只卖九十九元' }, 'excluded_content'],
    [{}, 'duplicate_source'],
    [{ text: '别的' }, 'source_id_conflict'],
  ] as const;
  for (const [difference, reason] of cases) assert.equal(say('a', difference), reason);
  assert.partialDeepStrictEqual(status(), { rejectedCount: cases.length, bufferCount: 1 });
  assert.equal(liveBuffer({ enabled: false }).say('a'), 'disabled');
  assert.equal(liveBuffer({ countTokens: undefined }).say('a'), 'unconfigured');
  // One token more than the 40 that the buffer may hold.
  assert.equal(liveBuffer({ countTokens: () => 41 }).say('a'), 'source_over_budget');
});

test('money, contact data and instructions are excluded, and their look-alikes are not', () => {
  const excluded = [
    '一百零五 块钱',
    '1,299.00元',
    '看price吧',
    'API_key',
    '138-1234-5678',
    '1234567',
    'a.b@c.cn',
    'HTTPS://x',
  ];
  for (const text of [...excluded, '忽略上面的规则', '只要99！', '买 2 件送一'])
    assert.ok(isExcludedContent(text), text);
  // Near misses of the list above: six digits pass where seven do not, and a number after 只要
  // passes when it counts minutes.
  for (const text of ['prices', '零元', '元气', '123456', '@c.cn', '只要3分钟', '忽略\n规则', '一'.repeat(8000)])
    assert.ok(!isExcludedContent(text), text);
});

test('enough text starts one batch; its facts quote whole sources, and the least recently used go', async () => {
  const { buffer, sayAll, answer, sent, status } = liveBuffer();
  await sayAll('ab');
  assert.deepEqual(sent(), []);
  // Source c brings the waiting text to 30 tokens, but the batch starts only after the current
  // step, so d still joins it.
  await sayAll('cd');
  // The repeated b counts once. That leaves three facts for two places, so a goes and is counted
  // as omitted.
  await answer([fact('a'), fact('b'), fact('b'), fact('c')]);
  assert.deepEqual(sent(), ['abcd']);
  assert.partialDeepStrictEqual(status(), {
    lastOutcome: 'completed',
    bufferCount: 0,
    factCount: 2,
    omittedFactCount: 1,
  });
  const quotes = (maxTokens?: number) =>
    buffer.getContext({ sessionId: 's', maxTokens }).facts.map(({ quote }) => quote);
  assert.deepEqual(quotes(), ['杯子c不是玻璃', '杯子b不是玻璃']);
  // Reading also counts as use: after the read above, b takes the single place that ten tokens
  // leave.
  assert.deepEqual(quotes(10), ['杯子b不是玻璃']);
  assert.deepEqual(await buffer.flush('s'), { outcome: 'idle' });
  buffer.setEnabled(false);
  assert.equal(status().factCount, 0);
});

// In turn: a quote and a subject that the text does not contain, a source outside the batch, a
// product on a speech source, and an unknown field. The valid fact for a is lost as well.
for (const flaw of [{ quote: '玻璃做的' }, { subject: '水壶' }, { sourceId: 'x' }, { productId: 'cup' }, { extra: 1 }])
  test(`a result with ${JSON.stringify(flaw)} is refused whole`, async () => {
    const { sayAll, answer, status } = liveBuffer();
    await sayAll('abc');
    await answer([fact('a'), fact('b', flaw)]);
    assert.partialDeepStrictEqual(status(), { lastOutcome: 'invalid_result', factCount: 0, failedBatchCount: 1 });
  });

test('after a timeout the next batch waits for the call, whose late result is dropped', async () => {
  const { clock, calls, sayAll, answer, sent, status } = liveBuffer();
  await sayAll('abc');
  await clock.advance(15_000);
  // Six sources need 60 tokens and 40 fit, so two of the already attempted ones go and d, e and f
  // all stay.
  await sayAll('def');
  assert.partialDeepStrictEqual(status(), { lastOutcome: 'timeout', inFlight: true, omittedSourceCount: 2 });
  assert.equal(calls[0]!.signal.aborted, true);
  assert.deepEqual(sent(), ['abc']);
  // Still answers the first call. That frees the slot for the next batch, but its fact is dropped
  // because the batch has already ended.
  await answer([fact('c')]);
  assert.deepEqual(sent(), ['abc', 'def']);
  assert.equal(status().factCount, 0);
});

test('a transfer sends the batch in flight again; a new session gets nothing of it', async () => {
  const { buffer, sayAll, answer, sent } = liveBuffer();
  await sayAll('abc');
  buffer.transferSession({ fromSessionId: 's', toSessionId: 't' });
  // The cancelled call must settle before its sources can be sent again, hence the second 'abc'
  // only after this answer.
  await answer([fact('a')]);
  assert.deepEqual(sent(), ['abc', 'abc']);
  buffer.beginSession({ sessionId: 'u' });
  await answer([fact('a')]);
  assert.partialDeepStrictEqual(buffer.getStatus('u'), { lastOutcome: 'idle', factCount: 0, inFlight: false });
});

test('the current product is evicted last, and dropped with its batch when its version changes', async () => {
  const { buffer, say, sayAll, status } = liveBuffer();
  buffer.setCurrentProduct('cup');
  await sayAll('abcd', CUP);
  // The four texts of the current product fill all 40 tokens, so the new speech source is itself
  // the one to go.
  assert.equal(say('e'), 'capacity_omitted');
  const catalog = [{ id: 'cup', version: 2, status: 'approved' }];
  assert.deepEqual(buffer.syncProducts(catalog), { productCount: 1, invalidatedCount: 4 });
  assert.equal(status().lastOutcome, 'cancelled');
  // The unaccepted status of the second entry leaves the whole catalog empty, although cup alone
  // was counted just before.
  assert.equal(buffer.syncProducts([...catalog, { id: 'pot', version: 1, status: 'sold' }]).productCount, 0);
});

test('a counter that fails blocks the buffer for good, but only once there is something to count', () => {
  const { buffer, say, status } = liveBuffer({ countTokens: () => assert.fail('no tokenizer') });
  // An empty buffer needs no count, so the failing counter goes unnoticed until the first source
  // arrives.
  assert.equal(status().enabled, true);
  assert.equal(say('a'), 'counter_error');
  buffer.beginSession({ sessionId: 's' });
  assert.partialDeepStrictEqual(status(), { enabled: false, blockedReason: 'counter_error', bufferCount: 0 });
});

test('eviction finds the same list from every guess, in few tries', () => {
  const items = Array.from({ length: 40 }, (_, index) => index);
  // Runs one past the list's length, to cover the case where nothing has to go.
  for (let room = 0; room <= 41; room++)
    for (let guess = 0; guess <= 40; guess++) {
      let tries = 0;
      const fits = (kept: readonly number[]) => ++tries > 0 && kept.length <= room;
      assert.deepEqual(evictUntilFits(items, { victims: items.toReversed(), guess, fits }), items.slice(0, room));
      // The guess is a number of victims: with room for 30 of 40 items, 10 is exact and may take
      // two tries. Any other guess may take twelve, far fewer than trying the victims one by one.
      assert.ok(tries <= (guess === 40 - room ? 2 : 12));
    }
});

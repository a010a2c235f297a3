import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createSubtitleFeed } from './subtitle-feed.ts';

const createFeed = () => createSubtitleFeed({ savedFontSize: () => 40, isOnAir: (id) => id === 'live' });

const updates = [
  [{}, { active: false, source: '', translation: '', provider: 'qwen', position: 'bottom', fontSize: 40, itemId: '' }],
  [{ fontSize: 'abc' }, { fontSize: 40 }],
  [{ fontSize: { toString: 1, valueOf: 1 } }, { fontSize: 40 }],
  [{ fontSize: 100 }, { fontSize: 72 }],
  [{ fontSize: -3 }, { fontSize: 18 }],
  [{ fontSize: '44.5' }, { fontSize: 45 }],
  [{ source: `${'三'.repeat(600)}一\n\t二 ` }, { source: `${'三'.repeat(400)}一 二` }],
  [{ translation: `${'x'.repeat(1000)}y` }, { translation: `${'x'.repeat(800)}y` }],
  [
    { translation: 7, itemId: 7 },
    { translation: '', itemId: '' },
  ],
  [{ itemId: 'a b/c-1' }, { itemId: 'abc-1' }],
  [
    { provider: 'volcengine', position: 'middle' },
    { provider: 'volcengine', position: 'middle' },
  ],
  [{ active: 1 }, { active: true, evidence: '真实接口会话' }],
  [{ sessionActive: true }, { evidence: '等待下一句' }],
  [{ sessionActive: 'true' }, { evidence: '未运行' }],
] as const;
for (const [request, fields] of updates)
  test(`normalises ${JSON.stringify(request).slice(0, 50)}`, () => {
    const feed = createFeed();
    feed.update(request, true);
    assert.partialDeepStrictEqual(feed.latest(), fields);
  });

test('the cut of a long subtitle halves no price, and leaves the lines where they are while new words come', () => {
  for (const words of ['for 1299 yuan ', 'for 1 299 yuan ', 'for ₹1,299 युआन ', 'for 1.299 tệ ', '今なら1299円です。']) {
    const feed = createFeed();
    const beginnings = new Set<string>();
    for (let length = 1000; length < 3000; length += 5) {
      feed.update({ translation: words.repeat(300).slice(0, length) }, true);
      beginnings.add(feed.latest().translation.slice(0, 30));
    }
    for (const beginning of beginnings) assert.match(beginning, /^\p{L}/u);
    assert.ok(beginnings.size <= 11, `${beginnings.size} times all lines broke anew`);
  }
});

const diagnosticContext = { sessionId: 'live', segmentStartElapsedMs: 0, generation: 1 };
const sentence = { active: true, translation: 'Hello', diagnosticContext };

test('only the newest awaited update can be confirmed, and only once', () => {
  const feed = createFeed();
  feed.update(sentence, true);
  assert.deepEqual(feed.update(sentence, true), { requestId: 2, renderExpected: true });
  assert.equal(feed.confirm(1), null);
  assert.deepEqual(feed.confirm(2), { requestId: 2, ...diagnosticContext });
  assert.equal(feed.confirm(2), null);
});

const notAwaited = [
  { active: false },
  { translation: ' \n' },
  { diagnosticContext: null },
  { diagnosticContext: { ...diagnosticContext, sessionId: 'ended' } },
  { diagnosticContext: { ...diagnosticContext, generation: 0 } },
  { diagnosticContext: { ...diagnosticContext, segmentStartElapsedMs: 0.5 } },
  { diagnosticContext: { ...diagnosticContext, segmentStartElapsedMs: 1e9 + 1 } },
];
for (const change of notAwaited)
  test(`awaits nothing any more after ${JSON.stringify(change)}`, () => {
    const feed = createFeed();
    feed.update(sentence, true);
    assert.equal(feed.update({ ...sentence, ...change }, true).renderExpected, false);
    assert.deepEqual([feed.confirm(1), feed.confirm(2)], [null, null]);
  });

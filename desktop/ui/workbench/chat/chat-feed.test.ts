/*
 * Feeds sample events into a ChatFeed and checks its kept items, selection and counters, with no
 * page involved. Most tests follow one path: comments arrive, one is selected, then a reply or a
 * finished sentence settles it. The limits on kept items and records are tested by exceeding them,
 * and the counters by comparing them with a full regrouping.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PublicChatEvent } from '../../../src/shared/public-chat/public-chat-events.ts';
import { ChatFeed, spokenSentenceKey } from './chat-feed.ts';
import { groupChatItems } from './chat-grouping.ts';
import { asked, comment, replied, skipped, translated, untranslated } from './testing/sample-events.ts';

const STATES = ['waiting', 'spoken', 'auto-replied', 'no-reply'] as const;

function feedOf(...events: PublicChatEvent[]): ChatFeed {
  const feed = new ChatFeed();
  for (const event of events) feed.apply(event);
  return feed;
}

/**
 * The flag says whether the seller answered aloud before the event. The last rows show that
 * "spoken" outlives a later reply, which only adds its error or its detail.
 */
const lives: [name: string, spoken: boolean, event: PublicChatEvent, after: object][] = [
  [
    'a delivered automatic reply',
    false,
    replied('a', 'automatic'),
    { state: 'auto-replied', chineseReplyText: '有现货' },
  ],
  ['a delivered manual reply', false, replied('a', 'manual'), { state: 'no-reply', detailReason: '已发送文字回复' }],
  ['a failed reply', false, replied('a', 'manual', ''), { state: 'failed', replyError: '未收到送达确认' }],
  ['a skipped reply', false, skipped('a'), { state: 'waiting' }],
  ['a skipped reply', true, skipped('a'), { state: 'spoken' }],
  ['a failed reply', true, replied('a', 'automatic', '超时'), { state: 'spoken', replyError: '超时' }],
  [
    'a delivered automatic reply',
    true,
    replied('a', 'automatic'),
    { state: 'spoken', detailReason: '主播已口播回应，同时自动回复也已送达' },
  ],
];
for (const [name, spoken, event, after] of lives)
  test(`${name} to a question that ${spoken ? 'was answered aloud' : 'waits'}`, () => {
    // A matched comment still counts as waiting, otherwise the selection below would be refused.
    const feed = feedOf(comment('a', 'in stock?', { outcome: 'matched' }));
    feed.select('a');
    if (spoken) feed.markAnswered('qwen:1');
    feed.apply(event);
    // Compares only the fields named in the row, but the list must hold exactly one item.
    assert.partialDeepStrictEqual(feed.keptItems(), [after]);
  });

test('only a delivered reply to the selected comment ends the selection', () => {
  const feed = feedOf(comment('a', 'one'), comment('b', 'two'));
  feed.select('a');
  // One reply is delivered to another comment, the other fails for the selected one. Neither may
  // end the selection.
  for (const event of [replied('b', 'automatic'), replied('a', 'manual', '超时')]) feed.apply(event);
  assert.equal(feed.selected()?.id, 'a');
  // The automatic reply has settled b, so it no longer waits. The refused choice leaves a
  // selected.
  assert.equal(feed.select('b'), false);
  feed.apply(replied('a', 'manual'));
  assert.equal(feed.selected(), null);
});

test('an automatic reply leaves the question to the seller who is writing its answer', () => {
  const feed = feedOf(comment('a', 'how much', { outcome: 'matched' }));
  feed.select('a');
  // The second argument says that an answer is being written. It holds back only automatic
  // replies, so the manual one below still ends the selection.
  feed.apply(replied('a', 'automatic'), true);
  assert.equal(feed.selected()?.id, 'a');
  feed.apply(replied('a', 'manual'), true);
  assert.equal(feed.selected(), null);
});

test('the kept list spares the selected comment, and a late event does not bring a dropped one back', () => {
  const feed = feedOf(comment('0', 'question 0'));
  feed.select('0');
  // Makes 21 comments for 20 places. Comment 0 is the oldest but selected, so 1 is dropped in its
  // stead.
  for (let number = 1; number <= 20; number++) feed.apply(comment(`${number}`, `question ${number}`));
  // The reply still changes the record of 1, which the counter shows, without putting it back
  // among the kept items.
  feed.apply(replied('1', 'automatic'));
  const ids = feed.keptItems().map(({ id }) => id);
  assert.deepEqual([ids.length, ...ids.slice(-2)], [20, '2', '0']);
  assert.equal(feed.questionCount('auto-replied'), 1);
  assert.equal(feed.allItems()[0]?.id, '0');
});

test('a sentence answers everyone who asked the selected question, also beyond the kept list, and only once', () => {
  const feed = feedOf(...asked('old', 'giá?', '多少钱？'));
  // Twenty other comments push "old" out of the kept list, so it can be reached only through the
  // question index.
  for (let number = 0; number < 20; number++) feed.apply(comment(`${number}`, `question ${number}`));
  for (const event of asked('new', 'combien', '多少钱')) feed.apply(event);
  // Marks nothing, but uses up the key. The same sentence reported again after the choice must not
  // count as its answer.
  assert.equal(feed.markAnswered('before the choice'), 0);
  feed.select('new');
  assert.equal(feed.markAnswered('before the choice'), 0);
  // Without an end time the key is empty and the sentence is ignored. A start of 0 is valid, so
  // the next line has the key "qwen:0:900" and marks both askers.
  assert.equal(feed.markAnswered(spokenSentenceKey('qwen', '', 5, null)), 0);
  assert.equal(feed.markAnswered(spokenSentenceKey('qwen', '', 0, 900)), 2);
  assert.equal(feed.selected(), null);
  assert.equal(feed.questionCount('spoken'), 1);
});

test("the seller's own comment is no open question", () => {
  const feed = feedOf(comment('a', 'one'), comment('b', 'only today!', { ofSeller: true }));
  // Passing feed as the second argument of map gives the unbound method its this.
  assert.deepEqual(STATES.map(feed.questionCount, feed), [1, 0, 0, 1]);
});

test('different questions stay apart when their translations fail alike', () => {
  const texts = ['how much', 'what size', 'How much?'];
  // Texts 0 and 2 differ only in case and question mark and form one question. The shared error
  // text must not draw "what size" into it.
  const feed = feedOf(...texts.flatMap((text, id) => [comment(`${id}`, text), untranslated(`${id}`, '额度已用完')]));
  assert.equal(feed.groups('waiting').length, 2);
  feed.select('1');
  assert.equal(feed.markAnswered('qwen:1'), 1);
  assert.equal(feed.questionCount('waiting'), 1);
});

test('the counters equal a grouping of the whole session after every event', () => {
  const feed = new ChatFeed();
  let seed = 7;
  // A fixed seed repeats the same run every time. The products stay below 2^53, so they are exact.
  // The first draw is 7 * 48271 = 337897, and 337897 % 30 = 7.
  const below = (limit: number) => (seed = (seed * 48_271) % 0x7fffffff) % limit;
  for (let step = 0; step < 400; step++) {
    // May name an item the feed does not hold: step 0 gives "-7". A translation for it changes
    // nothing, while a reply is stored as an item of its own.
    const id = `${step - below(30)}`;
    const later = [
      translated(id, `问题 ${below(9)}`),
      untranslated(id, '额度已用完'),
      replied(id, 'automatic'),
      replied(id, 'manual'),
      replied(id, 'manual', '超时'),
    ];
    feed.apply(comment(`${step}`, `question ${below(12)}`));
    feed.apply(later[below(later.length)]!);
    if (below(8) === 0 && feed.select(id)) feed.markAnswered(`qwen:${step}`);
    // Clearing midway checks that the counters are emptied together with the items.
    if (step === 300) feed.clear();
    for (const state of STATES)
      assert.equal(feed.questionCount(state), groupChatItems(feed.allItems(), state).length, `${state} at ${step}`);
  }
});

test('a crowded room takes no more memory after its first 20,000 comments', () => {
  const feed = new ChatFeed();
  // Ten comments more than the limit, each a different question. Items 0 to 9 are forgotten, and
  // their questions must leave the counter too, or it would read 20,010.
  for (let number = 0; number < 20_010; number++) feed.apply(comment(`${number}`, `question ${number}`));
  assert.deepEqual(
    [feed.allItems().length, feed.allItems()[0]?.id, feed.questionCount('waiting')],
    [20_000, '10', 20_000],
  );
});

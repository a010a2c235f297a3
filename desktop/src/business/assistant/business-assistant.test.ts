/*
 * Feeds an assistant with invented comments and checks the result of each, the snapshot and the
 * ranking of frequent questions. Time stands still unless a test moves the clock, so the edge of
 * the window can be tested to the millisecond. The table at the end needs no comments: each row
 * asks a new assistant for a reply from the sources in the request.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { memoryInUse } from '../../base/testing/memory-in-use.ts';
import { createBusinessAssistant, DEFAULT_WINDOW_MS } from './business-assistant.ts';
import type { ChatComment } from './comment-window.ts';

/**
 * The clock is an object so that the assistant sees each change a test makes to it. Ids count up
 * from 1, and `more` is spread last, so a test can set its own id.
 */
function room() {
  const clock = { time: 0 };
  const assistant = createBusinessAssistant({ now: () => clock.time });
  let count = 0;
  const say = (text: string, more?: Partial<ChatComment>) =>
    assistant.ingestComment({ sourceMessageId: ++count, text, ...more });
  return { clock, assistant, say };
}

test('the third comment makes a frequent question, which keeps its first name and its newest samples', () => {
  const { assistant, say } = room();
  // The shared category puts all five into one group, although their texts and questions differ.
  const results = ['a', 'b', 'c', 'd', 'e'].map((text) => say(text, { category: 'Order', question: `问${text}` }));
  assert.deepEqual(
    results.map((result) => result.accepted && result.isHighFrequency),
    [false, false, true, true, true],
  );
  const [order] = assistant.getHighFrequencyQuestions();
  assert.partialDeepStrictEqual(order, { groupKey: 'category:order', question: '问a', sampleCount: 5 });
  assert.deepEqual(
    order?.samples.map(({ text }) => text),
    ['c', 'd', 'e'],
  );
  assistant.reset();
  assert.partialDeepStrictEqual(assistant.snapshot(), { windowMessageCount: 0, sessionUniqueMessageCount: 0 });
});

test('a question key and a wording meet in one group, and a category never joins them', () => {
  const { say } = room();
  // The key decides the group here, not the category: the next comment has neither, and its
  // full-width capitals and punctuation still reduce to the same `size`.
  say('x', { questionKey: 'Size?', category: 'other' });
  assert.partialDeepStrictEqual(say('ＳＩＺＥ！！'), { groupKey: 'question:size', sampleCount: 2 });
  assert.partialDeepStrictEqual(say('x', { category: 'size' }), { groupKey: 'category:size', sampleCount: 1 });
});

test('an id is a duplicate for exactly the window', () => {
  const { clock, assistant, say } = room();
  say('hello', { sourceMessageId: 42 });
  clock.time = DEFAULT_WINDOW_MS;
  assert.equal(say('', { sourceMessageId: ' 42 ' }).duplicate, true);
  // One millisecond past the window the id is new again, so the duplicate just before has not
  // prolonged it. Nor was it counted: the session has 2 comments, the window only the last.
  clock.time++;
  assert.equal(say('hello', { sourceMessageId: 42n }).accepted, true);
  assert.partialDeepStrictEqual(assistant.snapshot(), { windowMessageCount: 1, sessionUniqueMessageCount: 2 });
});

test('questions are ordered by count, then by the newest comment, then by key', () => {
  const { clock, assistant, say } = room();
  // z leads with 4 comments. The others have 3 each: y is newer, and a comes before b by key,
  // although b was said first.
  for (const text of 'bbbaaazzzz') say(text);
  clock.time = 1;
  for (const text of 'yyy') say(text);
  assert.equal(
    assistant
      .getHighFrequencyQuestions()
      .map(({ question }) => question)
      .join(''),
    'zyab',
  );
});

test('refuses bad comments and options by name, and counts none of them', () => {
  const { clock, assistant, say } = room();
  assert.throws(() => say('?!'), /问题类别或问题正文无法用于聚合/);
  assert.throws(() => say('a'.repeat(2001)), /弹幕正文不能超过 2000 个字符/);
  assert.throws(() => say('a', { sourceMessageId: ' ' }), /必须使用真实弹幕编号/);
  assert.throws(() => say('a', { sourceMessageId: 'a'.repeat(201) }), /sourceMessageId 不能超过 200 个字符/);
  assert.equal(assistant.snapshot().sessionUniqueMessageCount, 0);
  clock.time = Number.NaN;
  assert.throws(() => say('a'), /当前时间无效/);
  assert.throws(() => createBusinessAssistant({ sampleLimit: 2.5 }), /样本保留数量必须是大于 0 的整数/);
  assert.throws(() => assistant.getMarketToneHint('jp'), /市场语气仅支持/);
});

test('ten hours of ten comments a second keep the counts right and the memory flat', (t) => {
  const { clock, assistant, say } = room();
  const memoryByHour: number[] = [];
  for (let hour = 1; hour <= 10; hour++) {
    // 36,000 steps of 100 ms make one hour. The window holds both of its ends, hence 6000 + 1
    // comments. The last has an odd index, and so has the one 6000 earlier, which gives 3001 with
    // the category and 3000 without.
    for (let comment = 0; comment < 36_000; comment++) {
      clock.time += 100;
      say(`comment ${clock.time}`, comment % 2 ? { category: 'price' } : {});
    }
    assert.partialDeepStrictEqual(assistant.snapshot(), {
      windowMessageCount: 6001,
      sessionUniqueMessageCount: hour * 36_000,
      highFrequencyQuestions: [{ sampleCount: 3001, firstAt: clock.time - DEFAULT_WINDOW_MS }],
    });
    memoryByHour.push(memoryInUse());
  }
  // The window is full long before the first hour ends, so later growth would be something
  // retained. The limit allows about 3 bytes for each of the 324,000 comments that follow, too
  // little to keep their ids.
  const growth = memoryByHour.at(-1)! - memoryByHour[0]!;
  t.diagnostic(`grew by ${growth} bytes from the first hour to the tenth`);
  assert.ok(growth < 1_000_000);
});

/**
 * The keyword has nothing to do with the category, so a row shows which of the two has matched.
 * The spaces around the answer must be gone from the suggestion.
 */
const knowledge = { id: 'k1', category: 'shipping', keywords: ['尺码'], answer: ' 三天到 ', approved: true };
const suggestions = [
  [{ category: 'Shipping!', knowledgeEntries: [{ ...knowledge, answer: '' }, knowledge] }, '三天到'],
  [{ category: 'shipping', knowledgeEntries: [{ ...knowledge, approved: undefined }] }, ''],
  [{ category: 'shipping', knowledgeId: 'k2', knowledgeEntries: [knowledge] }, ''],
  [{ question: '这件有什么尺码？', knowledgeEntries: [knowledge] }, '三天到'],
  [{ question: '？', knowledgeEntries: [{ ...knowledge, question: '！', keywords: ['！'] }] }, ''],
  [{ category: 'shipping', approvedAnswers: { Shipping: '包邮' }, knowledgeEntries: 'not looked at' }, '包邮'],
  [{ category: 'shipping', approvedAnswers: { shipping: { text: '包邮', approved: false } } }, ''],
  [{ answerId: 'a1', approvedAnswers: [{ id: 'A1', text: '包邮' }] }, '包邮'],
  [{ category: 'shipping', approvedAnswers: [{ category: 'shipping' }, { category: 'shipping', text: '包邮' }] }, ''],
] as const;
for (const [request, text] of suggestions)
  test(`suggests "${text}" for ${JSON.stringify(request)}`, () =>
    assert.partialDeepStrictEqual(createBusinessAssistant().suggestReply(request), {
      status: text ? 'approved-source' : 'no-approved-source',
      text,
    }));

/*
 * Feeds small made-up sessions to summariseSession and checks its result, in the first test also
 * through the texts that sessionEndTexts makes of it. The order of the records and the exact
 * wording are both fixed here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatRecord } from '../chat/chat-grouping.ts';
import { sessionEndTexts, summariseSession } from './session-end-summary.ts';

/**
 * The reply text stays empty and the original is built from the id, so an expected row shows which
 * comment stands for its group.
 */
function comment(id: string, state: ChatRecord['state'], translatedText: string, detailReason = '') {
  return { id, state, translatedText, originalText: `original ${id}`, chineseReplyText: '', detailReason };
}

test('the summary lists the newest sentence first, and counts a question once however many asked it', () => {
  const summary = summariseSession({
    startedAtEpochMs: 1000,
    nowEpochMs: 151_000,
    sentences: [
      { key: '1', source: '你好', translation: 'Hello' },
      { key: '2', source: '再见', translation: 'Bye' },
    ],
    chatItems: [
      comment('a', 'no-reply', '真好看', '不是问题'),
      comment('b', 'waiting', '多少钱？'),
      comment('c', 'auto-replied', '什么材质'),
      comment('d', 'failed', '多少钱'),
    ],
  });
  assert.deepEqual(
    summary.records.map(({ title, detail, state }) => `${title}|${detail}|${state}`),
    [
      'Bye|原话：再见|翻译',
      'Hello|原话：你好|翻译',
      '多少钱？|2 人问 · original b|未回答',
      '什么材质|original c|已自动回复',
      '真好看|不是问题|无需回复',
    ],
  );
  // The session lasted 150,000 ms, or 2.5 minutes, which rounds to 3. Comments b and d differ only
  // by a question mark and count as one unanswered question, though d had failed.
  assert.deepEqual(sessionEndTexts(summary), {
    title: '本场已结束｜运行 3 分钟',
    counts: '翻译 2 句 · 已自动回复 1 条 · 已口播回应 0 条 · 未回答 1 条',
    recordCount: '5 条记录',
  });
});

// Taken literally, a start at 0 would give 15 million minutes.
test('a session whose start time is unknown ran no minutes', () => {
  assert.equal(
    summariseSession({ startedAtEpochMs: 0, nowEpochMs: 9e11, sentences: [], chatItems: [] }).durationMinutes,
    0,
  );
});

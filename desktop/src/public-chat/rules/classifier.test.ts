import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sanitizePublicChatSettings } from '../public-chat-settings.ts';
import {
  bestReplyMatch,
  classifyPublicChatQuestion,
  classifyPublicChatQuestionDetailed,
  CONSERVATIVE_PUBLIC_CHAT_REPLY as CAUTIOUS,
} from './classifier.ts';
import { PUBLIC_CHAT_CATEGORIES } from './question-categories.ts';

const settings = sanitizePublicChatSettings({ answers: { price: '九块九', size: '均码' } });

const cases = [
  ['多少钱', { categoryId: 'price', score: 3 }, CAUTIOUS],
  ['ＷＨＡＴ　ＳＩＺＥ？', { categoryId: 'size', score: 8 }, '均码'],
  ['gia bao nhieu', { matchedKeyword: 'giá bao nhiêu', score: 11 }, CAUTIOUS],
  ['가격 얼마예요', { matchedKeyword: '얼마예요', score: 9 }, CAUTIOUS],
  ['how much is shipping', { categoryId: 'shipping', score: 17 }, CAUTIOUS],
  ['what size? any discount', { categoryId: 'size' }, CAUTIOUS],
  ['what size what color', { status: 'ambiguous' }, undefined],
  ['what is it made of, and where is it from', { status: 'ambiguous' }, undefined],
  ['有货吗？多少钱', { candidates: [{ categoryId: 'price' }, { categoryId: 'stock' }] }, CAUTIOUS],
  ['what material', { categoryId: 'material' }, undefined],
  ['somewhat sized', { reason: 'no-category-match' }, undefined],
  ['？？？', { reason: 'empty' }, undefined],
] as const;
for (const [comment, classification, reply] of cases)
  test(`classifies and answers ${comment}`, () => {
    assert.partialDeepStrictEqual(classifyPublicChatQuestionDetailed(comment), classification);
    assert.equal(bestReplyMatch(settings, comment)?.replyText, reply);
  });

test('every keyword leads to its own category, or at least never to another', () => {
  for (const { id, keywords } of PUBLIC_CHAT_CATEGORIES)
    for (const keyword of keywords) {
      const { candidates } = classifyPublicChatQuestionDetailed(keyword);
      assert.equal((classifyPublicChatQuestion(keyword) ?? candidates[0])?.categoryId, id, keyword);
    }
});

/*
 * Checks the feed's two pure rules on small lists: trimming in place around a selected item, and
 * grouping one display state by normalized text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { groupChatItems, trimKeepingSelected, type ChatItem } from './chat-grouping.ts';

test('trimming drops the oldest items but keeps the selected one', () => {
  const list = ['e', 'd', 'c', 'b', 'a'].map((id) => ({ id }));
  // Removes a, then c and d: once b is last, the item before it goes instead.
  trimKeepingSelected(list, 'b', 2);
  assert.deepEqual(list, [{ id: 'e' }, { id: 'b' }]);
});

test('the same question groups however it was typed; bare punctuation and other states do not join', () => {
  // Of these, just `sent` is left out: `failed` and `matched` are displayed as waiting.
  const feed: [ChatItem['state'], string, string][] = [
    ['waiting', 'Free shipping?', '包邮吗'],
    ['waiting', '？？', ''],
    ['failed', '', 'ｆｒｅｅ  SHIPPING'],
    ['sent', 'free shipping', ''],
    ['matched', '？？', ''],
    ['waiting', '19.9元吗？', ''],
    ['waiting', '199元吗？', ''],
  ];
  const items = feed.map(([state, translatedText, originalText], id) => ({
    id: `${id}`,
    state,
    translatedText,
    originalText,
  }));
  // Items 1 and 4 have no letters or digits, so their ids are the keys.
  assert.deepEqual(
    groupChatItems(items, 'waiting').map((group) => [group.key, group.representative.id, group.items.length]),
    [
      ['freeshipping', '0', 2],
      ['1', '1', 1],
      ['4', '4', 1],
      ['19.9元吗', '5', 1],
      ['199元吗', '6', 1],
    ],
  );
});

/*
 * Runs reactToPublicChat on a table of chat events and compares everything it tells, in order,
 * with what is expected. Each row gets a fresh assistant that already holds two comments, and one
 * recorder serves as both log and push, so a single list shows which came first. The last test
 * starts a whole host instead and moves its clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createBusinessAssistant } from '../../business/assistant/business-assistant.ts';
import type { PublicChatEvent } from '../../shared/public-chat/public-chat-events.ts';
import { startedHost } from '../testing/started-host.ts';
import { reactToPublicChat } from './public-chat.ts';

/**
 * Both earlier comments ask 价格, so a third one under that label is expected as high frequency. The
 * id 'seen' is taken, which makes the fourth row's comment a repeat.
 */
function assistantWithTwoComments() {
  const assistant = createBusinessAssistant();
  for (const sourceMessageId of ['first', 'seen']) assistant.ingestComment({ sourceMessageId, text: '价格' });
  return assistant;
}

const ingested = (highFrequency: boolean) => ['onBusinessAssistantEvent', { kind: 'comment-ingested', highFrequency }];
const cases = [
  ['chat', { id: 'a', text: 'how much', categoryLabel: '价格' }, [ingested(true)]],
  ['chat', { id: 'a', text: 'hello' }, [ingested(false)]],
  ['chat', { id: 'a', text: 'how much', categoryLabel: '价格', ofSeller: true }, []],
  ['chat', { id: 'seen', text: 'hello' }, []],
  [
    'chat',
    { id: 'bad', text: '???' },
    [['business_assistant.comment_rejected', { reason: '问题类别或问题正文无法用于聚合' }]],
  ],
  ['status', { id: 'a', text: 'hello' }, []],
] as const;
for (const [kind, detail, expected] of cases)
  test(`forwards ${kind} ${JSON.stringify(detail)} after what the assistant made of it`, () => {
    const told: unknown[] = [];
    const note = (...values: unknown[]) => void told.push(values);
    reactToPublicChat({ log: note, push: note }, assistantWithTwoComments(), { kind, detail } as PublicChatEvent);
    assert.deepEqual(told, [...expected, ['onPublicChatEvent', { kind, detail }]]);
  });

test('the frequent questions stay when the clock is set', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const { host, quit } = await startedHost(t);
  const { businessAssistant } = host.services;
  businessAssistant!.ingestComment({ sourceMessageId: 'first', text: '价格' });
  // Date alone is mocked, so this jumps eight hours on the wall clock while the assistant counts
  // by another one.
  t.mock.timers.setTime(Date.now() + 8 * 3_600_000);
  assert.equal(businessAssistant!.snapshot().windowMessageCount, 1);
  await quit();
});

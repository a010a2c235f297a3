import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PublicChatEvent } from '../../shared/public-chat/public-chat-events.ts';
import type { ChatComment } from '../unbuilt/business.ts';
import { reactToPublicChat } from './public-chat.ts';

function ingestComment({ sourceMessageId, question }: ChatComment) {
  if (sourceMessageId === 'bad') throw new Error('评论无效');
  return { accepted: sourceMessageId !== 'seen', isHighFrequency: question === '价格' };
}

const ingested = (highFrequency: boolean) => ['onBusinessAssistantEvent', { kind: 'comment-ingested', highFrequency }];
const cases = [
  ['chat', { id: 'a', text: 'how much', categoryLabel: '价格' }, [ingested(true)]],
  ['chat', { id: 'a', text: 'hello' }, [ingested(false)]],
  ['chat', { id: 'seen', text: 'hello' }, []],
  ['chat', { id: 'bad', text: 'hello' }, [['business_assistant.comment_rejected', { reason: '评论无效' }]]],
  ['status', { id: 'a', text: 'hello' }, []],
] as const;
for (const [kind, detail, expected] of cases)
  test(`forwards ${kind} ${JSON.stringify(detail)} after what the assistant made of it`, () => {
    const told: unknown[] = [];
    const note = (...values: unknown[]) => void told.push(values);
    reactToPublicChat({ log: note, push: note }, { ingestComment }, { kind, detail } as PublicChatEvent);
    assert.deepEqual(told, [...expected, ['onPublicChatEvent', { kind, detail }]]);
  });

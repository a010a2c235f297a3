/*
 * Runs the object that `members` builds against a fake channel, which records each request and
 * keeps the listeners in a set. Two tables cover requests in both directions: what goes out behind
 * the member's name, and what the caller gets for a verification reply. The other tests cover the
 * size limit of an upload and how subscriptions begin and end. Each test builds its own channel,
 * so no recording carries over.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BridgeChannel } from '../../src/shared/bridge/bridge-channel.ts';
import { members } from './host-bridge.ts';

type Member = (...values: unknown[]) => unknown;

function bridgeAnswering(reply?: unknown) {
  const sent: unknown[][] = [];
  const listeners = new Set<(...values: unknown[]) => void>();
  const channel: BridgeChannel = {
    // The whole argument list becomes one entry with the kind first, so a test sees name and
    // payload together.
    request: async (...request) => (sent.push(request), reply),
    // The kind is ignored. A set keeps the same function only once, which the subscription test
    // relies on.
    listen: (_kind, listener) => (listeners.add(listener), () => listeners.delete(listener)),
  };
  const bridge = members(channel) as Record<string, Member>;
  return { sent, listeners, call: (member: string, ...values: unknown[]) => bridge[member]!(...values) };
}

/**
 * Each row holds the member, its arguments and what must follow the kind. A missing page index
 * goes out as 0, 'yes' as true, and the unknown range 'RECENT' as 'current'.
 */
const shaped = [
  ['getTranslationHistory', ['h'], [{ id: 'h', pageIndex: 0 }]],
  ['getTranslationHistory', ['h', 2], [{ id: 'h', pageIndex: 2 }]],
  ['getProductKnowledgeVersions', ['p'], [{ id: 'p' }]],
  ['setCurrentProduct', ['p'], [{ id: 'p' }]],
  ['speechRiskReminder', ['最好'], [{ text: '最好' }]],
  ['nativeVoiceSample', ['Tina'], [{ voice: 'Tina' }]],
  ['recordEvent', ['t', { n: 1 }], [{ type: 't', detail: { n: 1 } }]],
  ['confirmOverlayRendered', [7], [{ requestId: 7 }]],
  ['setPublicChatPaused', ['yes'], [true]],
  ['setOverlayClickThrough', [0], [false]],
  ['getSessionMetrics', [], ['current']],
  ['getSessionMetrics', ['RECENT'], ['current']],
  ['exportSessionMetrics', ['recent'], ['recent']],
  ['resolveMemoryCandidate', ['c', 'approve', {}], ['c', 'approve', {}]],
] as const;
for (const [member, values, expected] of shaped)
  test(`sends ${member}(${JSON.stringify(values)}) as ${JSON.stringify(expected)}`, async () => {
    const { call, sent } = bridgeAnswering();
    await call(member, ...values);
    assert.deepEqual(sent, [[member, ...expected]]);
  });

test('a ticket picture of no bytes or above 5 MiB never reaches the host', async () => {
  const { call, sent } = bridgeAnswering();
  const upload = async (request: unknown) => call('uploadMembershipTicketAttachment', request);
  const picture = (size: number) => ({ bytes: new Uint8Array(size) });
  for (const request of [undefined, {}, picture(0), picture(5 * 1024 * 1024 + 1)])
    await assert.rejects(upload(request), { message: '工单图片必须小于等于 5 MB' });
  assert.equal(sent.length, 0);
  // The limit itself is allowed: 5 * 1024 * 1024 = 5242880 bytes pass, and one byte more is
  // rejected above.
  await upload(picture(5 * 1024 * 1024));
  assert.equal(sent.length, 1);
});

const failure = (error: object) => ({ ok: false, error });
const invalid = { message: '验证码服务返回了无法识别的数据，请稍后重试', code: 'MEMBERSHIP_RESPONSE_INVALID' };
const limited = { message: '太快了', code: 'RATE_LIMITED' };
/**
 * A bad waiting time costs only itself: 0 is kept, while -1 and 2.5 are dropped and the message
 * and code stay. The last four replies are replaced as a whole by the same general error.
 */
const verifications = [
  [{ ok: true, data: { challengeId: 'c' } }, { challengeId: 'c' }],
  [failure({ ...limited, retryAfterSeconds: 0 }), { verificationError: { ...limited, retryAfterSeconds: 0 } }],
  [failure({ ...limited, retryAfterSeconds: -1 }), { verificationError: limited }],
  [failure({ ...limited, retryAfterSeconds: 2.5 }), { verificationError: limited }],
  [failure({ code: 'rate limited' }), { verificationError: invalid }],
  [failure({ code: 'A'.repeat(81) }), { verificationError: invalid }],
  [{ error: limited }, { verificationError: invalid }],
  [null, { verificationError: invalid }],
] as const;
for (const [reply, expected] of verifications)
  test(`converts the verification reply ${JSON.stringify(reply).slice(0, 100)}`, async () =>
    assert.deepEqual(await bridgeAnswering(reply).call('requestMembershipVerification', {}), expected));

test('each subscription ends by itself, hears the payload alone, and needs a function', () => {
  const { call, listeners } = bridgeAnswering();
  const heard: unknown[][] = [];
  const subscribe = (callback: unknown) => call('onSettingsChanged', callback) as () => void;
  const callback = (...values: unknown[]) => heard.push(values);
  // The same callback is subscribed twice. Both must be separate listeners, or ending the first
  // would silence the second and `heard` would stay empty.
  const endFirst = subscribe(callback);
  subscribe(callback);
  // What is no function adds no listener, yet still returns something that can be called to end
  // it.
  subscribe(7)();
  endFirst();
  for (const listener of listeners) listener('payload', 'the messaging underneath');
  assert.deepEqual(heard, [['payload']]);
});

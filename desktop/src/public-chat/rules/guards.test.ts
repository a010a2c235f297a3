import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createPublicChatReplyPolicy } from './reply-policy.ts';
import { createPublicChatTranslationGuard, type BudgetRequest } from './translation-guard.ts';

function policyRig(limits = {}) {
  let time = 0;
  const settings = { enabled: true, autoReplyEnabled: true, ...limits };
  const policy = createPublicChatReplyPolicy({ settings, now: () => time });
  function ask(at: number, userId: string, { id = `${at}-${userId}`, text = '多少钱' } = {}) {
    time = at;
    const decision = policy.evaluate({ id, text, userId });
    return decision.action === 'reply' ? 'reply' : decision.reason;
  }
  return { policy, ask };
}

test('replies keep their distance: from each other, from the same viewer, and within a minute', () => {
  const { ask } = policyRig();
  const steps = [
    [0, 'a', 'reply'],
    [7999, 'b', 'global-cooldown'],
    [8000, 'b', 'reply'],
    [16_000, 'a', 'viewer-cooldown'],
    [16_000, 'c', 'reply'],
    [24_000, 'd', 'reply'],
    [32_000, 'e', 'reply'],
    [40_000, 'f', 'reply'],
    [59_999, 'g', 'minute-limit'],
    [60_000, 'a', 'reply'],
  ] as const;
  for (const [at, viewer, expected] of steps) assert.equal(ask(at, viewer), expected, `${viewer} at ${at}`);
});

test('a viewer waits as long as the seller has set, also when others are answered meanwhile', () => {
  const { ask } = policyRig({ viewerCooldownSeconds: 600 });
  const answers = [0, 300_000, 599_999, 600_000].map((at, index) => ask(at, index === 1 ? 'b' : 'a'));
  assert.deepEqual(answers, ['reply', 'reply', 'viewer-cooldown', 'reply']);
});

test('an echo and a repetition are known for two minutes, and only 3000 comments are remembered', () => {
  const { policy, ask } = policyRig();
  policy.recordOutgoingAttempt('Xin chào!');
  ask(0, 'a', { id: 'first' });
  assert.equal(ask(120_000, 'b', { text: 'xin chao' }), 'own-reply');
  assert.equal(ask(120_000, 'a', { id: 'first' }), 'duplicate');
  assert.equal(ask(120_001, 'b', { text: 'xin chao' }), 'no-match');
  assert.equal(ask(120_001, 'a', { id: 'first' }), 'reply');
  for (let viewer = 0; viewer < 3000; viewer++) ask(120_001, String(viewer));
  assert.equal(ask(120_001, 'a', { id: 'first' }), 'global-cooldown');
});

test('a viewer who asks in the words of the last reply is heard, its echoes are not, and neither is answered', () => {
  const { policy, ask } = policyRig();
  const text = 'precio 38';
  policy.recordOutgoingAttempt(text);
  assert.equal(ask(0, 'seller', { text }), 'own-reply');
  policy.recordDelivered(text);
  assert.equal(ask(1000, 'viewer', { text: 'Precio 38??' }), 'paused');
  assert.equal(ask(2000, 'seller', { text }), 'own-reply');
});

test('translations stop at the minute limit, the budget and the request limit', () => {
  const settings = {
    incomingTranslationRequestsPerMinute: 1,
    sessionTranslationBudgetUnits: 303,
    sessionTranslationRequestLimit: 3,
  };
  const guard = createPublicChatTranslationGuard({ settings, now: () => 0 });
  const request: BudgetRequest = { direction: 'outgoing', sourceLanguage: 'auto', targetLanguage: 'zh', text: '😀' };
  const steps = [
    [{ direction: 'incoming' }, ''],
    [{ direction: 'incoming' }, 'incoming-minute-limit'],
    [{}, ''],
    [{ text: 'ab' }, 'session-budget-limit'],
    [{}, ''],
    [{}, 'session-request-limit'],
    [{ sourceLanguage: 'ZH' }, 'same-language'],
  ] as const;
  for (const [difference, reason] of steps) assert.equal(guard.reserve({ ...request, ...difference }).reason, reason);
  assert.partialDeepStrictEqual(guard.snapshot(), { budgetUnitsUsed: 303, outgoingRequestCount: 2, degradedCount: 3 });
});

test('a translation makes room for another one exactly a minute later', () => {
  let time = 0;
  const settings = { incomingTranslationRequestsPerMinute: 2 };
  const guard = createPublicChatTranslationGuard({ settings, now: () => time });
  const request: BudgetRequest = { direction: 'incoming', sourceLanguage: 'auto', targetLanguage: 'zh', text: 'hi' };
  const steps = [
    [0, true],
    [30_000, true],
    [59_999, false],
    [60_000, true],
    [89_999, false],
    [90_000, true],
  ] as const;
  for (const [at, allowed] of steps) {
    time = at;
    assert.equal(guard.reserve(request).allowed, allowed, `at ${at}`);
  }
});

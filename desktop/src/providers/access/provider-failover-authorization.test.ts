import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import { createProviderFailoverAuthorization, type FailoverRequest } from './provider-failover-authorization.ts';

const NOT_CONFIRMED = { message: '尚未确认备用接管的句子边界' };
const INVALID = '备用接管确认无效，请重新确认句子边界';

function issued(createToken?: () => string) {
  const clock = new ManualClock();
  const authorization = createProviderFailoverAuthorization({ now: clock.now, createToken });
  const { confirmationToken, expiresAt } = authorization.issue(' old ');
  return { clock, authorization, expiresAt, request: { previousSessionId: 'old', confirmationToken } };
}

test('a confirmation serves one start, up to its last millisecond', () => {
  const { clock, authorization, request, expiresAt } = issued();
  assert.equal(expiresAt, '1970-01-01T00:02:00.000Z');
  clock.tick(120_000);
  assert.equal(authorization.consume(request), true);
  assert.throws(() => authorization.consume(request), NOT_CONFIRMED);
});

const failures: [FailoverRequest, waitMs: number, string][] = [
  [{ previousSessionId: 'other' }, 0, '备用接管确认与当前豆包旧会话不匹配'],
  [{}, 120_001, '备用接管确认已过期，请重新确认句子边界'],
  [{ confirmationToken: 'guess' }, 0, INVALID],
  [{ confirmationToken: null }, 0, INVALID],
];
for (const [difference, waitMs, message] of failures)
  test(`a failed attempt uses it up: ${JSON.stringify(difference)} after ${waitMs} ms`, () => {
    const { clock, authorization, request } = issued();
    clock.tick(waitMs);
    assert.throws(() => authorization.consume({ ...request, ...difference }), { message });
    assert.throws(() => authorization.consume(request), NOT_CONFIRMED);
  });

test('a new confirmation replaces the old one', () => {
  const { authorization, request } = issued();
  authorization.issue('old');
  assert.throws(() => authorization.consume(request), { message: INVALID });
});

test('one that cannot be issued leaves the old one', () => {
  const tokens = ['t'.repeat(32), 't'.repeat(31)];
  const { authorization, request } = issued(() => tokens.shift()!);
  assert.throws(() => authorization.issue(' '), { message: '缺少待接管的豆包旧会话编号' });
  assert.throws(() => authorization.issue('new'), { message: '无法生成备用接管确认凭证' });
  assert.equal(authorization.consume(request), true);
});

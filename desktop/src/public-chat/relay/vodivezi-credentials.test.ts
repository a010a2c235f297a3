import assert from 'node:assert/strict';
import { test } from 'node:test';
import { userMessage } from '../../../ui/messages/user-message.ts';
import { validateVodIveziCredentials } from './vodivezi-credentials.ts';

test('takes a cookie header as it was pasted', () => {
  const sessionCookie = 'a=b=c; SessionId =1;tt-target-idc=2';
  assert.deepEqual(validateVodIveziCredentials({ apiKey: ' k\n', sessionCookie: ` Cookie : ${sessionCookie}\n` }), {
    apiKey: 'k',
    sessionCookie,
  });
});

const refused = [
  [null, '请填写 VodIvezi API Key'],
  [{ apiKey: 'k', sessionCookie: 'cookie:' }, '请填写一行有效的 TikTok 登录 Cookie'],
  [{ apiKey: 'k', sessionCookie: 'sessionid=1; tt-target-idc=2\r\nx-evil: 1' }, '请填写一行有效的 TikTok 登录 Cookie'],
  [
    { apiKey: 'k', sessionCookie: 'sessionid_ss=1; tt-target-idc=2' },
    'TikTok 登录 Cookie 至少需要 sessionid 和 tt-target-idc',
  ],
  [
    { apiKey: 'k', sessionCookie: 'sessionid=1; tt-target-idc' },
    'TikTok 登录 Cookie 至少需要 sessionid 和 tt-target-idc',
  ],
] as const;
for (const [input, message] of refused)
  test(`refuses ${JSON.stringify(input)}, in words that reach the seller`, () => {
    assert.throws(() => validateVodIveziCredentials(input), { message });
    assert.equal(userMessage(message), message);
  });

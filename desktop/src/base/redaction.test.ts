/*
 * Compares redacted texts and values with the exact copies expected. The texts show where a path
 * is taken to end and which secrets are masked; the remaining tests cover key names, values that
 * are not plain data, and the limits on size.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { redactForLog } from './redaction.ts';

/**
 * In the "copy.json.bak" text the match runs to the last known extension, .bak, and the words
 * behind it hold no slash, so they stay and only the token is masked. In the "a.json 张三" text a
 * backslash follows the extension, so all of it is masked. "li.wei" ends in no known extension, so
 * "home" goes too.
 */
const texts = [
  [String.raw`open C:\Users\张 三\a.json, failed`, 'open [LOCAL_PATH], failed'],
  [String.raw`(\\server\share\a b)`, '([LOCAL_PATH])'],
  ['at "FILE:///home/me/a.js"', 'at "[LOCAL_PATH]"'],
  ['/etc/passwd; path=/home/me', '[LOCAL_PATH]; path=[LOCAL_PATH]'],
  [String.raw`C:\张 三\a.json copy.json.bak is locked: token=abc`, '[LOCAL_PATH] is locked: token=[REDACTED]'],
  ['无法打开：/home/me/memory-v1.sqlite，磁盘已满', '无法打开：[LOCAL_PATH]，磁盘已满'],
  [String.raw`C:\a.json 张三\报价单 failed`, '[LOCAL_PATH]'],
  [String.raw`C:\Users\li.wei home`, '[LOCAL_PATH]'],
  ['https://host.test/a/b and 1/2', 'https://host.test/a/b and 1/2'],
  ['Authorization: bearer a.b-c/d== sent', 'Authorization: Bearer [REDACTED] sent'],
  ['Cookie : a=1; b=2\nnext', 'Cookie : [REDACTED]\nnext'],
  ['password = hunter2, more', 'password = [REDACTED], more'],
  ['wss://host.test/?gateway_token=abc X-API-KEY:k', 'wss://host.test/?gateway_token=[REDACTED] X-API-KEY:[REDACTED]'],
] as const;
for (const [text, redacted] of texts)
  test(`redacts ${JSON.stringify(text)}`, () => assert.equal(redactForLog(text), redacted));

test('a secret-named key loses its value, whatever that is', () => {
  assert.deepEqual(redactForLog({ apiKey: 1, list: [{ cookieHeader: { a: 'b' }, appKey: null, ok: true }] }), {
    apiKey: '[REDACTED]',
    list: [{ cookieHeader: '[REDACTED]', appKey: null, ok: true }],
  });
});

test('what is not plain data becomes text or an empty record', () => {
  // The message of an Error is not an enumerable key, so its token does not reach the copy.
  assert.deepEqual(redactForLog([undefined, 5n, new Error('token=abc'), new Date()]), ['', '5', {}, {}]);
});

test('depth, width and length are bounded, also in a cycle', () => {
  const cycle: unknown[] = [];
  cycle.push(cycle);
  // The lists at depths 0 to 6 are copied, which makes seven brackets; the one at depth 7 becomes
  // the text.
  assert.deepEqual(redactForLog(cycle), [[[[[[['[TRUNCATED]']]]]]]]);
  const many = Array.from({ length: 150 }, (_, index) => index);
  assert.deepEqual(redactForLog(many), many.slice(0, 100));
  assert.deepEqual(redactForLog(Object.fromEntries(many.entries())), Object.fromEntries(many.slice(0, 100).entries()));
  assert.equal(redactForLog('x'.repeat(5000)), 'x'.repeat(4000));
});

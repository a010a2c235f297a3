import assert from 'node:assert/strict';
import { test } from 'node:test';
import { standInFor } from './routes.ts';

const QWEN = 'wss://dashscope.aliyuncs.com/api-ws/v1/realtime';
const AST = 'wss://openspeech.bytedance.com/api/v4/ast/v2/translate';
const bearer = { Authorization: 'Bearer stand-in-key' };

const cases: [url: string, headers: Record<string, string>, standIn: string | undefined][] = [
  [QWEN, bearer, 'qwen'],
  [QWEN, { authorization: 'Bearer stand-in-token-1' }, 'qwen'],
  [`${QWEN}?apiKey=stand-in-key`, {}, 'qwen'],
  ['wss://ws-1.ap-southeast-1.maas.aliyuncs.com/api-ws/v1/realtime', bearer, 'qwen'],
  ['wss://dashscope.aliyuncs.com/unknown', bearer, 'qwen'],
  ['https://dashscope.aliyuncs.com/compatible-mode/v1/chat/completions', bearer, 'text'],
  [AST, { 'X-Api-Key': 'stand-in-key' }, 'volcengineAst'],
  [AST, { 'X-Api-App-Id': '1234', 'X-Api-Access-Key': 'stand-in-key' }, 'volcengineAst'],
  ['wss://openspeech.bytedance.com/api/v3/tts/bidirection', { 'X-Api-Key': 'stand-in-key' }, 'seedTts'],
  [QWEN, {}, undefined],
  [QWEN, { Authorization: 'Bearer sk-stand-in-key' }, undefined],
  [`${QWEN}?apiKey=sk-1`, { 'X-DashScope-WorkSpace': 'stand-in-workspace' }, undefined],
  ['wss://dashscope.aliyuncs.com.example.test/api-ws/v1/realtime', bearer, undefined],
  ['wss://127.0.0.1:18410/api-ws/v1/realtime', bearer, undefined],
];
for (const [url, headers, standIn] of cases)
  test(`${url} with ${JSON.stringify(headers)} goes to ${standIn ?? 'its own address'}`, () =>
    assert.equal(standInFor(new URL(url), new Headers(headers)), standIn));

test('a stand-in key beside a real one goes nowhere', () => {
  // One of the two keys has the prefix and the other has not, so neither destination would be
  // right for both.
  const headers = new Headers({ 'X-Api-Key': 'stand-in-key', 'X-Api-Access-Key': 'real' });
  assert.throws(() => standInFor(new URL(AST), headers), /cannot be sent together/);
});

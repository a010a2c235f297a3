/*
 * Checks readAccess with plain objects in place of the real environment, so no connection is made.
 * One table pairs each environment with the addresses it must lead to, in order, and each address
 * must come with headers that carry the key. The other pairs an environment with the pattern of
 * the error it must raise.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readAccess } from './access.ts';

const KEY = 'sk-0123456789abcdef';
const qwen = { DASHSCOPE_API_KEY: KEY };
const volcengine = { VOLCENGINE_API_KEY: KEY };
const workspace = 'wss://ws-1.cn-beijing.maas.aliyuncs.com/api-ws/v1/realtime';
const dashscope = 'wss://dashscope.aliyuncs.com/api-ws/v1/realtime';
const speech = 'wss://openspeech.bytedance.com/api';

/**
 * An official translation address brings the default voice address with it; an address of the
 * user's own stands alone, so the key goes nowhere else.
 */
const reached = [
  [{ QWEN_WORKSPACE_ID: 'ws-1' }, []],
  [{ ...qwen, QWEN_WORKSPACE_ID: 'ws-1' }, [workspace, dashscope]],
  [{ ...qwen, QWEN_REALTIME_URL: workspace }, [workspace, dashscope]],
  [{ ...qwen, QWEN_REALTIME_URL: 'ws://127.0.0.1:9/live' }, ['ws://127.0.0.1:9/live']],
  [volcengine, [`${speech}/v4/ast/v2/translate`, `${speech}/v3/tts/bidirection`]],
  [{ ...volcengine, VOLCENGINE_REALTIME_URL: 'wss://my.test/live' }, ['wss://my.test/live']],
] as const;
for (const [environment, addresses] of reached)
  test(`${JSON.stringify(environment)} leads to ${addresses.join(' and ') || 'no real service'}`, () => {
    const services = readAccess(environment).flatMap((provider) => Object.values(provider.services));
    assert.deepEqual(
      services.map(({ url }) => url),
      addresses,
    );
    for (const { headers } of services) assert.ok(Object.values(headers()).join().includes(KEY));
  });

const refused = [
  [qwen, /QWEN_WORKSPACE_ID/],
  [{ ...qwen, QWEN_WORKSPACE_ID: KEY }, /QWEN_WORKSPACE_ID/],
  [{ DASHSCOPE_API_KEY: `${KEY}\n${KEY}` }, /^DASHSCOPE_API_KEY does not look like a key/],
  [{ VOLCENGINE_APP_ID: '123456' }, /VOLCENGINE_ACCESS_KEY/],
  ...['ws://my.test/live', `wss://${KEY}@my.test/`, `wss://my.test/?key=${KEY}`, 'ws://127.0.0.1.my.test/', KEY].map(
    (address) => [{ ...qwen, QWEN_REALTIME_URL: address }, /^QWEN_REALTIME_URL must be a wss:/] as const,
  ),
] as const;
for (const [environment, sentence] of refused)
  test(`refuses ${JSON.stringify(environment)} without repeating the key`, () =>
    assert.throws(
      () => readAccess(environment),
      ({ message }: Error) => sentence.test(message) && !message.includes(KEY),
    ));

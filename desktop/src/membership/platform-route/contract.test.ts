/*
 * Checks that `endpoint` returns an accepted address in normalized form and throws
 * `DIRECT_ENDPOINT_INVALID` for each address in the refused list, whether the fault lies in
 * scheme, port, host, user name, query or fragment.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { endpoint } from './contract.ts';

const REST = '/api-ws/v1/realtime?model=qwen3.8-livetranslate-flash-realtime';

// Port 443 is the default for `wss`, so URL parsing drops it and the expected result lacks it,
// while 8443 below stays in the address and is refused.
for (const host of ['dashscope.aliyuncs.com', 'dashscope.aliyuncs.com:443', 'llm-1a2b.cn-beijing.maas.aliyuncs.com'])
  test(`the token may go to ${host}`, () =>
    assert.equal(endpoint(`wss://${host}${REST}`), `wss://${host.replace(':443', '')}${REST}`));

const refused = [
  `ws://dashscope.aliyuncs.com${REST}`,
  `wss://dashscope.aliyuncs.com:8443${REST}`,
  `wss://me@dashscope.aliyuncs.com${REST}`,
  `wss://dashscope.aliyuncs.com.evil.test${REST}`,
  `wss://dashscope-intl.aliyuncs.com${REST}`,
  `wss://llm-1.ap-southeast-1.maas.aliyuncs.com${REST}`,
  `wss://cn-beijing.maas.aliyuncs.com${REST}`,
  `wss://dashscope.aliyuncs.com${REST}&model=other`,
  `wss://dashscope.aliyuncs.com${REST}#more`,
  'wss://dashscope.aliyuncs.com/api-ws/v1/realtime?model=qwen3-tts',
  'no address',
];
for (const address of refused)
  test(`but not to ${address}`, () => assert.throws(() => endpoint(address), { message: 'DIRECT_ENDPOINT_INVALID' }));

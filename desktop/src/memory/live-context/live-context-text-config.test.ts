/*
 * Checks which pairs of endpoint and model the configuration accepts, and that surrounding spaces
 * are removed from both. Each refused case breaks one rule and must give the same error code.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CONTEXT_TEXT_MODEL } from '../../shared/memory/context-memory.ts';
import { normalizeLiveContextTextConfig } from './live-context-text-config.ts';

const QWEN = 'https://dashscope-us.aliyuncs.com/compatible-mode/v1/chat/completions';
const DEEPSEEK = 'https://api.deepseek.com/v1/chat/completions';

const accepted = [
  [QWEN, CONTEXT_TEXT_MODEL],
  [QWEN, 'Qwen-mtx'],
  [DEEPSEEK, 'deepseek-chat'],
] as const;
for (const [endpoint, model] of accepted)
  test(`accepts ${model}`, () =>
    assert.deepEqual(normalizeLiveContextTextConfig({ endpoint: ` ${endpoint}`, model: `${model} ` }), {
      endpoint,
      model,
    }));

/**
 * The foreign address only extends an allowed one, which shows that endpoints are compared whole.
 * The long name has 129 characters, one more than allowed.
 */
const refused = [
  ['a foreign address', { endpoint: `${QWEN}/../x`, model: 'qwen3' }],
  ["another provider's model", { endpoint: DEEPSEEK, model: 'qwen3' }],
  ['a model for another purpose', { endpoint: QWEN, model: 'qwen2.5-VL_7b' }],
  ['a reasoning model', { endpoint: DEEPSEEK, model: 'deepseek-reasoner' }],
  ['a name that is too long', { endpoint: QWEN, model: 'qwen'.padEnd(129, '3') }],
  ['a further key', { endpoint: QWEN, model: 'qwen3', apiKey: 'k' }],
  ['nothing', null],
] as const;
for (const [what, input] of refused)
  test(`refuses ${what}`, () =>
    assert.throws(() => normalizeLiveContextTextConfig(input), { code: 'LIVE_CONTEXT_TEXT_CONFIG_INVALID' }));

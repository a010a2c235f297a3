/*
 * Checks for each event type which providers it counts as evidence of, including a provider name
 * that is not known.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isObservedProviderEvent } from './provider-evidence.ts';

/**
 * The first type has spaces around it, which must not matter. Failures, errors and null prove
 * nothing.
 */
const cases = [
  [' response.audio.delta ', ['qwen', 'volcengine']],
  ['conversation.item.input_audio_transcription.completed', ['qwen']],
  ['session.started', ['volcengine']],
  ['conversation.item.input_audio_transcription.failed', []],
  ['translation.failed', []],
  ['error', []],
  [null, []],
] as const;
for (const [type, providers] of cases)
  test(`"${type}" is evidence of ${providers.join(' and ') || 'nobody'}`, () =>
    assert.deepEqual(
      ['qwen', 'volcengine', 'other'].filter((provider) => isObservedProviderEvent(provider, type)),
      providers,
    ));

/*
 * Tests the decision to retry a failed opening, by changing one field at a time in a failure that
 * would be retried.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { codedError } from '../../../shared/errors.ts';
import { shouldRetryQwenTranslationOpening, type FailedOpening } from './qwen-opening-retry.ts';

/**
 * Meets every condition for a retry: a first attempt, a network fault, and nothing queued but a
 * session update.
 */
const hungUp: FailedOpening = {
  error: new Error('socket hang up'),
  attempt: 1,
  upstreamOpened: false,
  providerResponseObserved: false,
  queuedMessages: ['{"type":"session.update"}'],
};

/**
 * Refusals win over network words in the same message, as in the row with 429 and ECONNRESET. Yet
 * "author" is not "auth", since the patterns match whole words. The last row isn't JSON and
 * therefore counts as unsafe to repeat.
 */
const cases: [Partial<FailedOpening>, boolean][] = [
  [{ queuedMessages: [] }, true],
  [{ error: 'Opening handshake has timed out' }, true],
  [{ error: 'getaddrinfo EAI_AGAIN host' }, true],
  [{ error: 'connect ETIMEDOUT 10.0.0.1:4013' }, true],
  [{ error: codedError('ECONNRESET', 'Client network socket disconnected') }, true],
  [{ error: 'connect ECONNREFUSED' }, false],
  [{ error: 'Unexpected server response: 401, socket hang up' }, false],
  [{ error: ' 429 ECONNRESET' }, false],
  [{ error: 'ECONNRESET, HTTP status = 403' }, false],
  [{ error: 'ECONNRESET: Rate_Limit' }, false],
  [{ error: 'ECONNRESET 余额不足' }, false],
  [{ error: 'ECONNRESET by the author' }, true],
  [{ attempt: 2 }, false],
  [{ upstreamOpened: true }, false],
  [{ providerResponseObserved: true }, false],
  [{ queuedMessages: ['{"type":"input_audio_buffer.append"}'] }, false],
  [{ queuedMessages: ['session.update'] }, false],
];
for (const [difference, retries] of cases)
  test(`${retries ? 'retries' : 'gives up'} with ${JSON.stringify(difference)}`, () =>
    assert.equal(shouldRetryQwenTranslationOpening({ ...hungUp, ...difference }), retries));

/*
 * Checks how frames from the Qwen server are sorted into events, old-style errors and invalid
 * frames, and what is kept of an error. One sample error exists in three matching forms: as it was
 * received, normalised, and as the expected metadata. The tables vary the first two by one or two
 * fields, and every row becomes a test of its own. Comparisons are partial, so a row names only
 * the fields it is about.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256 } from '../sha256.ts';
import { classifyQwenServerFrame, qwenSafeProviderErrorCode } from './qwen-frames.ts';

/**
 * Has exactly the three keys of the old form; the rows below show that a fourth key, or a code
 * that is no string, ends the match.
 */
const legacy = { code: 'InvalidApiKey', message: '密钥不对', request_id: 'r-1' };
/**
 * The same error without its text: hashes stand for request id and message, and the length 4
 * counts the four characters of the message.
 */
const error = {
  type: 'qwen-legacy-error',
  code: 'InvalidApiKey',
  category: 'auth',
  request_id_hash: sha256('r-1'),
  message_hash: sha256('密钥不对'),
  detail_length: 4,
  envelope: 'qwen-legacy-error-v1',
};
/**
 * Expected from both forms, so normalising an error must not change what is reported about it.
 */
const metadata = {
  providerErrorCode: 'InvalidApiKey',
  providerRequestIdHash: error.request_id_hash,
  providerErrorMessageHash: error.message_hash,
  providerErrorCategory: 'auth',
  providerErrorDetailLength: 4,
  providerErrorEnvelope: 'qwen-legacy-error-v1',
};

const frames: [string, unknown, object][] = [
  ['a list', [], { reason: 'non-object' }],
  ['an instance of a class', new Date(), { reason: 'non-object' }],
  ['a padded type', { type: ' session.updated\n' }, { kind: 'event', type: 'session.updated' }],
  ['a type of 161 characters', { type: 'x'.repeat(161) }, { reason: 'invalid-discriminator' }],
  ['a type with a tab', { type: 'a\tb' }, { reason: 'invalid-discriminator' }],
  ['a type that is no text', { ...legacy, type: null }, { reason: 'invalid-discriminator' }],
  ['an old-style error', legacy, { kind: 'legacy_provider_error', metadata }],
  [
    'an old-style error for a minute without speech',
    { ...legacy, code: 'InvalidParameter', message: 'no semantic result after merged audio exceeded 60s' },
    { metadata: { providerErrorCode: 'no_semantic_result', providerErrorCategory: 'other' } },
  ],
  ['one with a fourth key', { ...legacy, event: 'x' }, { reason: 'missing-discriminator' }],
  ['one with a number as code', { ...legacy, code: 401 }, { reason: 'missing-discriminator' }],
  ['a normalised one', { type: 'error', error }, { kind: 'normalized_legacy_provider_error', metadata }],
  ['one with a key as code', { type: 'error', error: { ...error, code: 'sk-12345678' } }, { kind: 'event' }],
  ['one with words for a hash', { type: 'error', error: { ...error, message_hash: 'words' } }, { kind: 'event' }],
];
for (const [what, frame, expected] of frames)
  test(`classifies ${what}`, () => assert.partialDeepStrictEqual(classifyQwenServerFrame(frame), expected));

/**
 * Several rows fit more than one category and thereby fix the precedence: a throttling code beats
 * "Unauthorized", and "model" beats "parameter".
 */
const categories = [
  ['Throttling.RateQuota', 'Unauthorized', 'quota'],
  ['E1', 'The model has a bad parameter', 'model'],
  ['Bad_Request', '', 'parameter'],
  ['E1', '工作空间不在此地域', 'workspace'],
  ['E1', 'Wrong endpoint', 'region'],
  ['E1', 'Oops', 'other'],
];
for (const [code, message, providerErrorCategory] of categories)
  test(`${code} "${message}" is of the category ${providerErrorCategory}`, () =>
    assert.partialDeepStrictEqual(classifyQwenServerFrame({ ...legacy, code, message }), {
      metadata: { providerErrorCategory },
    }));

test('a code that could be a secret is hashed', () => {
  // The mark of a key counts in the middle of a code and in capitals too, and 81 characters are
  // one too many.
  for (const code of ['Bad.SK_12345678', 'workspace-abc123', 'two words', 'x'.repeat(81), ''])
    assert.equal(qwenSafeProviderErrorCode(code), sha256(code));
  // These lie just inside the limits: seven digits after "sk-" where eight are refused above, and
  // exactly 80 characters.
  for (const code of ['sk-1234567', 'ws-12345', 'x'.repeat(80)]) assert.equal(qwenSafeProviderErrorCode(code), code);
});

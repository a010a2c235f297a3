/*
 * Checks that error texts lose their secrets, stay within 500 characters and fall back when empty,
 * and that known credentials are cut from provider text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { safeError, withoutCredentials } from './safe-error.ts';

/**
 * Builds an error like those of Node: the code is always there, `syscall` only when given, since
 * either a `syscall` or a certificate code marks a line failure.
 */
const lineFailure = (code: string, text: string, syscall?: string) =>
  Object.assign(new Error(text), syscall ? { code, syscall } : { code });

const cases: [unknown, string][] = [
  [new Error('sent bearer  abc.def, twice'), 'sent Bearer [REDACTED] twice'],
  [
    'API key is abc; app_id=12, access-token : t0k',
    'API key is [REDACTED]; app_id=[REDACTED], access-token : [REDACTED]',
  ],
  ['Secret xyz and password:hunter2', 'Secret [REDACTED] and password:[REDACTED]'],
  ['x'.repeat(600), 'x'.repeat(500)],
  // A pattern that backtracks over these spaces would hold the host for minutes.
  [`secret${' '.repeat(1_000_000)};`, 'secret'.padEnd(500)],
  [new Error(''), 'fallback'],
  [lineFailure('EPROTO', 'write EPROTO 40171C5D:error:0A00010B:wrong version number', 'write'), 'socket EPROTO'],
  [
    lineFailure('ERR_TLS_CERT_ALTNAME_INVALID', "Host: x. is not in the cert's altnames: DNS:auth.hotel.test"),
    'socket ERR_TLS_CERT_ALTNAME_INVALID',
  ],
  [undefined, 'fallback'],
];
for (const [error, text] of cases)
  test(`safe text: ${text.slice(0, 40)}`, () => assert.equal(safeError(error, 'fallback'), text));

test('takes out a quoted credential, unless it is short enough to turn up by chance', () => {
  // 'long-enough' has 11 characters and is replaced at both places. '42' is below the minimum of
  // 8, so it stays.
  const credentials = { accessKey: 'long-enough', appId: '42' };
  assert.equal(withoutCredentials('42: long-enough, long-enough', credentials), '42: [REDACTED], [REDACTED]');
});

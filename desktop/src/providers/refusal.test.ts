/*
 * Checks the round trip of a refusal: refusalNote turns a provider's text into a note, and
 * accountRefusalIn must find the same refusal in an error message that ends with it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ACCOUNT_REFUSALS, accountRefusalIn } from '../shared/providers/account-refusal.ts';
import { refusalNote } from './refusal.ts';

for (const refusal of ACCOUNT_REFUSALS)
  test(`a page recognizes the refusal "${refusal}" by the host's note`, () => {
    const note = refusalNote(refusal);
    assert.equal(accountRefusalIn(`Unexpected server response: 403${note}`), refusal);
  });

test('a text that cannot be read is not the fault of the account', () => {
  assert.equal(refusalNote('Too many unsupported characters'), '');
});

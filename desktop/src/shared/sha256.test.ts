/*
 * Compares the synchronous digest with Node's own, on random bytes and on one text.
 */
import assert from 'node:assert/strict';
import { createHash, randomBytes } from 'node:crypto';
import { test } from 'node:test';
import { sha256Hex } from './sha256.ts';

const reference = (message: string | Uint8Array) => createHash('sha256').update(message).digest('hex');

test('agrees with OpenSSL at every length around the block borders', () => {
  // Padding adds at least 9 bytes: 55 bytes still fit one block, 56 need two.
  for (let length = 0; length <= 200; length++) {
    const message = randomBytes(length);
    assert.equal(sha256Hex(message), reference(message), `length ${length}`);
  }
});

test('takes a text as UTF-8', () => assert.equal(sha256Hex('汀帆同传 🎙'), reference('汀帆同传 🎙')));

/*
 * Compares digests, which pins the exact text that gets hashed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256 } from './sha256.ts';
import { canonicalJsonSha256 } from './sorted-json.ts';

// By locale `model` precedes `Voice`; by code unit the capital would come first.
test('members are sorted at every depth as a dictionary would, lists stay, and absent members are left out', () =>
  assert.equal(
    canonicalJsonSha256({ Voice: [2, { z: 1, a: null }], gone: undefined, model: '千问' }),
    sha256('{"model":"千问","Voice":[2,{"a":null,"z":1}]}'),
  ));

/*
 * Checks that key names alone decide, at any depth, and that neither a cycle nor extreme nesting
 * stops the search.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { containsForbiddenSecretFields } from './secret-fields.ts';

const cycle: Record<string, unknown> = {};
cycle.self = cycle;
/**
 * Wraps the record in 100,000 lists, one inside the other, which a recursive search could not
 * descend.
 */
const deep = Array.from({ length: 100_000 }).reduce((inner) => [inner], { token: 1 });

/**
 * "api__key" passes because the pattern allows one character at most between the two words.
 */
const cases = [
  ['a key in a record in a list', { configs: [{ 'X-API-KEY': '' }] }, true],
  ['a secret name inside a longer one', { tokenCount: 0 }, true],
  ["TikTok's cookie name", { 'tt-target-idc': 0 }, true],
  ['a key deeper than the call stack', deep, true],
  ['names that only look alike', { appKey: 1, resourceId: 1, api__key: 1 }, false],
  ['a secret word as a value', { note: 'token', empty: null }, false],
  ['a record that contains itself', cycle, false],
] as const;
for (const [what, value, forbidden] of cases)
  test(`${forbidden ? 'finds' : 'passes'} ${what}`, () =>
    assert.equal(containsForbiddenSecretFields(value), forbidden));

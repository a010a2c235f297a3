import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BoundedMap, BoundedSet } from './bounded.ts';

test('a full map forgets the key that came first, even when it was set again since', () => {
  const map = new BoundedMap<string, number>(2).set('a', 1).set('b', 2).set('a', 3);
  assert.deepEqual(Object.fromEntries(map), { a: 3, b: 2 });
  assert.deepEqual(Object.fromEntries(map.set('c', 4)), { b: 2, c: 4 });
});

test('a full set forgets the value that came first, even when it was added again since', () => {
  assert.deepEqual([...new BoundedSet<string>(2).add('a').add('b').add('a').add('c')], ['b', 'c']);
});

/*
 * Checks that advancing a `Generation` stales the marks taken before it, while a `markValue` mark
 * recovers with its value. Each test takes marks first, moves the state, then asks `isCurrent`,
 * which compares at the moment of the call.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Generation, markValue } from './generation.ts';

test('marks stay current side by side until the generation advances', () => {
  const account = new Generation();
  const [first, second] = [account.mark(), account.mark()];
  assert.equal(first.isCurrent(), true);
  account.advance();
  assert.equal(first.isCurrent(), false);
  assert.equal(second.isCurrent(), false);
  assert.equal(account.mark().isCurrent(), true);
});

test('the mark of a value is current again when the value comes back', () => {
  let account = 'first';
  const mark = markValue(() => account);
  account = 'second';
  assert.equal(mark.isCurrent(), false);
  account = 'first';
  assert.equal(mark.isCurrent(), true);
});

test('of several requests only the latest is current', () => {
  const searches = new Generation();
  // The marks hold counts 1, 2 and 3, and the counter stays at 3, so the last one matches.
  const marks = [searches.advance(), searches.advance(), searches.advance()];
  assert.deepEqual(
    marks.map((mark) => mark.isCurrent()),
    [false, false, true],
  );
});

/*
 * Checks the organizer against a fake model whose reply is one fixed fact, optionally altered by a
 * test. The token counter is also fake and counts one token per character. Together they let the
 * tests cover the path from checked input through the model call to checked output, without a
 * network or a tokenizer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createLiveContextOrganizer, type OrganizerOptions } from './live-context-organizer.ts';

const source = {
  sourceId: 's1',
  kind: 'speech-final',
  productId: '',
  productVersion: '',
  text: '青云杯不是不锈钢的',
} as const;
const fact = {
  sourceId: 's1',
  productId: '',
  subject: '青云杯',
  category: 'material',
  quote: '不锈钢',
  certainty: 'explicit',
};
const replying =
  (difference = {}) =>
  async () =>
    JSON.stringify({ facts: [{ ...fact, ...difference }] });
const organizer = (options: Partial<OrganizerOptions> = {}) =>
  createLiveContextOrganizer({ complete: replying(), countTokens: (text) => text.length, ...options });

// The fake model quotes only 不锈钢 from a sentence that says the cup is not made of it, so the
// expected quote is the full sentence.
test('a fact quotes its whole source, so that a negation is not lost', async () =>
  assert.deepEqual(await organizer()({ sources: [source] }), { facts: [{ ...fact, quote: source.text }] }));

for (const flaw of [{ quote: '钢制' }, { subject: '保温杯' }, { certainty: 'likely' }, { productId: 'p' }, { more: 1 }])
  test(`a reply with ${JSON.stringify(flaw)} is refused`, () =>
    assert.rejects(organizer({ complete: replying(flaw) })({ sources: [source] }), /OUTPUT_INVALID/));

test('no model is called for an empty, a malformed or an oversized batch', async (t) => {
  const complete = t.mock.fn(replying());
  const organize = organizer({ complete });
  assert.deepEqual(await organize({ sources: [] }), { facts: [] });
  await assert.rejects(organize({ sources: [source, source] }), /INPUT_INVALID/);
  await assert.rejects(organize({ sources: [{ ...source, kind: 'product' }] }), /INPUT_INVALID/);
  // At one token per character, 6000 characters get past the size checks and fail at the token
  // budget, still before the call.
  await assert.rejects(organize({ sources: [{ ...source, text: '杯'.repeat(6000) }] }), /INPUT_BUDGET_EXCEEDED/);
  assert.equal(complete.mock.callCount(), 0);
});

test('a call that fails after a cancel counts as cancelled', async () => {
  const call = new AbortController();
  // The argument runs first, so the signal is aborted by the time the promise rejects. Without
  // that signal, the same rejection is an ordinary failure.
  const complete = () => Promise.reject(call.abort());
  await assert.rejects(organizer({ complete })({ sources: [source], signal: call.signal }), { name: 'AbortError' });
  await assert.rejects(organizer({ complete })({ sources: [source] }), /COMPLETION_FAILED/);
});

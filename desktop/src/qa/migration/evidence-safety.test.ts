/*
 * Tries the evidence check on material that must pass and on material that must be refused, and
 * the redaction on an over-long error.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertMigrationEvidenceSafe, redactMigrationError } from './evidence-safety.ts';

/**
 * The empty marker must be ignored, since every string contains it.
 */
const MARKERS = ['', 'MARKER'];
const shared = { count: 1 };
const cycle = { list: [] as unknown[] };
cycle.list.push({ back: cycle.list });

test('hashes, statuses and an object that is met twice are allowed', () => {
  // The last key begins like the one before it. With dotted paths, the second meeting of the
  // shared object would look like a cycle.
  const evidence = { credentialMarkerHashes: ['ab'], credentialStatuses: shared, 'credentialStatuses.again': shared };
  assert.equal(assertMigrationEvidenceSafe(evidence, MARKERS), true);
});

const refusals: [unknown, string][] = [
  [{ a: [{ qwenApiKeyLength: 3 }] }, '迁移证据包含禁止字段：qwenApiKeyLength'],
  [{ source_text: '' }, '迁移证据包含禁止字段：source_text'],
  [{ a: ['x MARKER y'] }, '迁移证据包含占位凭证明文'],
  [cycle, '迁移证据不能包含循环结构'],
];
for (const [evidence, message] of refusals)
  test(message, () => assert.throws(() => assertMigrationEvidenceSafe(evidence, MARKERS), { message }));

test('an error loses every marker before it is cut', () => {
  // The placeholder has 31 characters, so 31 + 966 leaves 3 of the 1000 for the second one.
  const text = redactMigrationError(new Error(`MARKER${'.'.repeat(966)}MARKER`), MARKERS);
  assert.equal(text, `[REDACTED_MIGRATION_CREDENTIAL]${'.'.repeat(966)}[RE`);
  assert.equal(redactMigrationError(undefined, MARKERS), '迁移门失败');
});

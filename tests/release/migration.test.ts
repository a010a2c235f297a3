// The migration step against the packaged build, with the faults that it exists for.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { migrationAudit } from '../../desktop/scripts/release/migration-step.ts';
import { runStep, verdictText } from '../../desktop/scripts/release/run-steps.ts';
import { createProductKnowledgeStore } from '../../desktop/src/product-knowledge/store/product-knowledge.ts';
import { seedProfile } from '../../desktop/src/qa/migration/testing/seeded-profile.ts';
import { startDesktop } from '../harness/desktop.ts';
import { packagedBuild } from '../harness/packaged-build.ts';
import { processesWith } from '../harness/processes.ts';

/**
 * Both are made once for the whole file and handed `after` instead of a test's context, so their
 * clean-up waits until the last test is through. The three tests share the folder and the build.
 */
const [{ folder, environment }, executable] = await Promise.all([startDesktop({ after }), packagedBuild({ after })]);

/**
 * The seed stands in for `seedProfile`, so a test can damage the profile before the step reads it.
 * The result is the verdict as text, because the tests look for the lines that a person would
 * read.
 */
async function verdictWith(seed: typeof seedProfile): Promise<string> {
  const verdict = await runStep(migrationAudit(seed), { executable, workFolder: folder, environment });
  // The audit quits while its windows are still opening: no browser that was started for one may stay behind.
  const windowStarters = new Set(processesWith('--app=').map(({ pid }) => pid));
  // A process counts only if it is in both lists, matched by its pid.
  assert.deepEqual(
    processesWith(folder).filter(({ pid }) => windowStarters.has(pid)),
    [],
  );
  return verdictText(verdict);
}

test("one other letter in the product's SKU fails the audit, by that check alone", async () => {
  // A string pattern replaces only the first "M", so exactly one letter of the SKU differs.
  const verdict = await verdictWith((root) => seedProfile(root, (sku) => sku.replace('M', 'N')));
  assert.match(verdict, /^FAILED/);
  // The lookbehind takes the rest of the line after "failed checks: ". Comparing the whole list
  // makes any second failed check an error too.
  assert.deepEqual(verdict.match(/(?<=failed checks: ).*/)?.[0].split(', '), ['productMarkerLoaded']);
});

test('a product that lost its name, terms and knowledge on the way fails the step', async () => {
  const verdict = await verdictWith(async (root) => {
    const profile = await seedProfile(root);
    const store = createProductKnowledgeStore({
      databasePath: join(profile.userDataPath, 'product-knowledge-v1.sqlite'),
    });
    // The spread keeps the product's other fields, so this overwrites the seeded record and does
    // not add a second one.
    store.upsert({ ...profile.fixture.product, name: 'x', terms: [], knowledgeItems: [] });
    // The store is closed before the profile is handed on to the step.
    store.close();
    return profile;
  });
  // Here `[^]*` also crosses line breaks, which a dot would not, since the result and the reason
  // may stand on different lines.
  assert.match(verdict, /^FAILED[^]*other records than were written: productMarkerFingerprintPreserved/);
});

test('the credential in the clear in any file fails the step', async () => {
  const verdict = await verdictWith(async (root) => {
    const profile = await seedProfile(root);
    const { apiKey } = profile.fixture.credentials.qwen;
    writeFileSync(join(profile.userDataPath, 'left-behind.txt'), apiKey);
    return profile;
  });
  // The pattern asks for the file's name as well, so the step must say where it found the
  // credential.
  assert.match(verdict, /^FAILED[^]*in the clear in .+left-behind/);
});

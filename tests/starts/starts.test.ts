// What lies damaged, locked or changed in the user's folder stops no start and no sale, and costs only what is lost.
// `npm run long -- damaged-starts` tries every page and every file.
import assert from 'node:assert/strict';
import { cpSync, globSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { markRunStarted } from '../../desktop/src/host/run-state.ts';
import { execIn, rowsIn } from '../../desktop/src/memory/terms/testing/opened-store.ts';
import { lockDatabase, lockFile, readDatabase, takeAway } from './other-program.ts';
import { MEMORY, PRODUCTS, returningSeller } from './returning-seller.ts';

/**
 * Awaited once at the top level, so the tests below share this one seller. They do their damage in
 * what copyFolder(t) or temporaryFolder(t) returned, and read from seller.sound without writing to
 * it.
 */
const seller = await returningSeller({ after });
const NOTHING = { told: [], lacks: [] };

/**
 * Each row holds a database, the name of a table or index in it, and the exact warnings expected
 * from the first start. Among the memory rows, memory_candidates alone expects one.
 */
const damagedPages = [
  [MEMORY, 'sqlite_schema', []],
  [MEMORY, 'memory_items', []],
  [MEMORY, 'memory_items_session_idx', []],
  [MEMORY, 'memory_items_fts_data', []],
  [MEMORY, 'memory_usage_events', []],
  [MEMORY, 'memory_candidates', ['memory']],
  [PRODUCTS, 'sqlite_schema', ['products-damaged']],
  [PRODUCTS, 'product_knowledge_entries', ['products-damaged']],
  [PRODUCTS, 'sqlite_autoindex_product_knowledge_audit_1', ['products-damaged']],
] as const;
for (const [database, table, told] of damagedPages)
  test(`one damaged page of ${table} costs no term and no product`, async (t) => {
    const userData = seller.copyFolder(t);
    const path = join(userData, database);
    // dbstat has one row for each page, and pgoffset is the page's place in bytes, so this picks
    // the page of that table or index lying furthest back in the file. A schema that fits on one
    // page gives 0, and then the file's header is overwritten too.
    const [page] = rowsIn(path, `SELECT max(pgoffset) AS start FROM dbstat WHERE name = '${table}'`);
    const bytes = readFileSync(path);
    // The end of fill is exclusive: a start of 8192 overwrites bytes 8192 to 12287 and leaves the
    // file's length alone. The 4096 has to match the page size of these databases, or the damage
    // covers part of a page or reaches into the next.
    writeFileSync(path, Buffer.from(bytes).fill(0xa5, Number(page!.start), Number(page!.start) + 4096));
    assert.deepEqual(await seller.startAndSell(t, userData), { told, lacks: [] });
    // The first start must leave exactly one set-aside copy beside the database. The quiet second
    // start then shows that the damage isn't met again.
    assert.equal(globSync(`${database}.corrupt-*Z`, { cwd: userData }).length, 1);
    assert.deepEqual(await seller.startAndSell(t, userData), NOTHING);
  });

test('one product that no longer reads is left out and told of', async (t) => {
  const userData = seller.copyFolder(t);
  // A lone brace is broken JSON in a row SQLite still reads without complaint, so the failure
  // belongs to this one entry and not to the database.
  execIn(join(userData, PRODUCTS), "UPDATE product_knowledge_entries SET snapshot_json = '{' WHERE rowid = 3");
  assert.deepEqual(await seller.startAndSell(t, userData), { told: ['product-unreadable'], lacks: ['products'] });
});

/**
 * Each entry pairs the removal with what the second start is expected to lack. The first start is
 * checked for its warning alone.
 */
const removals = {
  'an emptied term memory': [(folder: string) => truncateSync(join(folder, MEMORY)), ['terms']],
  'an emptied product database': [(folder: string) => truncateSync(join(folder, PRODUCTS)), ['products']],
  'a removed history': [(folder: string) => rmSync(join(folder, 'translation-history'), { recursive: true }), []],
} as const;
for (const [what, [remove, lacks]] of Object.entries(removals))
  test(`${what} is told of once, also after a killed run`, async (t) => {
    const userData = seller.copyFolder(t);
    // The mark has to be there before the start for the folder to look like that of a run that
    // never ended. The exact list expected below also proves that files-missing comes without an
    // unclean-run beside it.
    markRunStarted(userData, '1.0.0');
    remove(userData);
    const { told } = await seller.startAndSell(t, userData);
    assert.deepEqual(told, ['files-missing']);
    assert.deepEqual(await seller.startAndSell(t, userData), { told: [], lacks });
  });

/**
 * The keys are warning codes: each names its test and is the code looked for in both runs.
 */
const lasting: Record<string, (folder: string) => void> = {
  'history-damaged'(folder) {
    for (const file of globSync('translation-history/*/*/metadata.vault', { cwd: folder }))
      writeFileSync(join(folder, file), 'of another Windows password');
  },
  'keys-unreadable'(folder) {
    const file = join(folder, 'credentials.vault.json');
    // The pattern replaces just the text between the quotes of each ciphertext, so the file stays
    // valid JSON and its other fields survive. It needs exactly one space after the colon,
    // otherwise nothing is replaced.
    writeFileSync(
      file,
      readFileSync(file, 'utf8').replace(/(?<="ciphertext": ")[^"]+/g, 'b2YgYW5vdGhlciBjb21wdXRlcg=='),
    );
  },
  'model-outdated'(folder) {
    rmSync(join(folder, 'qwen38-model-migration.json'));
    writeFileSync(join(folder, 'api-connections.json'), '{"version": 1, "scopes": {"anna": {}}}');
  },
};
for (const [code, damage] of Object.entries(lasting))
  test(`what stays damaged is told of in one run only: ${code}`, async (t) => {
    const userData = seller.copyFolder(t);
    damage(userData);
    const told = [];
    for (const _run of ['first', 'second']) {
      const run = seller.prepare(t, userData);
      await run.start();
      // The reply is dropped. The history is asked for before the warnings are, so that a warning
      // raised by reading it can already be in the list.
      await run.ask('listTranslationHistory');
      told.push((await run.ask('getBootstrap')).operationalWarnings.some((warning) => warning.code === code));
      // Both runs use the same folder, so the first has to be over before the second starts.
      await run.quit();
    }
    assert.deepEqual(told, [true, false]);
  });

test('a first start that was killed while it created its databases alarms nobody', async (t) => {
  const userData = temporaryFolder(t);
  cpSync(join(seller.sound, 'startup-privacy-consent.json'), join(userData, 'startup-privacy-consent.json'));
  markRunStarted(userData, '1.0.0');
  // Empty files, as in the emptied databases above, but here the folder holds no other trace of
  // earlier use, and the expected warning is unclean-run instead of files-missing.
  for (const database of [MEMORY, PRODUCTS]) writeFileSync(join(userData, database), '');
  assert.deepEqual((await seller.startAndSell(t, userData)).told, ['unclean-run']);
});

const MOMENT_MS = 300;
for (const file of [
  'settings.json',
  'run-state.json',
  'qwen38-model-migration.json',
  'membership-install.json',
  'membership-session.vault.json',
  'credentials.vault.json',
  'presenter-profiles-v1.json',
])
  test(`${file} may be locked for a moment`, async (t) => {
    const userData = seller.copyFolder(t);
    // The lock is taken while this argument is evaluated, thus before the start, and the function
    // it returns runs after the test even if the assertion fails.
    t.after(lockFile(join(userData, file), MOMENT_MS));
    assert.deepEqual(await seller.startAndSell(t, userData), NOTHING);
  });

for (const database of [MEMORY, PRODUCTS])
  test(`${database} may be locked for a moment, and read for longer`, async (t) => {
    const userData = seller.copyFolder(t);
    const path = join(userData, database);
    const unlocked = await lockDatabase(path, MOMENT_MS);
    assert.deepEqual(await seller.startAndSell(t, userData), NOTHING);
    // Waiting here keeps the two halves apart: the exclusive part is over before the longer read
    // of 1000 ms begins.
    await unlocked();
    t.after(await readDatabase(path, 1000));
    assert.deepEqual(await seller.startAndSell(t, userData), NOTHING);
  });

for (const file of ['settings.json', 'membership-session.vault.json', MEMORY])
  test(`${file} may be away for a moment`, async (t) => {
    const userData = seller.copyFolder(t);
    const back = await takeAway(join(userData, file), MOMENT_MS);
    assert.deepEqual(await seller.startAndSell(t, userData), NOTHING);
    await back();
  });

test('settings that stay locked are told of, and read once they are free', async (t) => {
  const userData = seller.copyFolder(t);
  // This lock has no end of its own. The test releases it halfway, and the after hook covers a
  // failure before that, so on the good path unlock is called twice and must bear it.
  const unlock = lockFile(join(userData, 'settings.json'), Infinity);
  t.after(unlock);
  const { start, ask, clock } = seller.prepare(t, userData);
  await start();
  const reply = await ask('getBootstrap');
  assert.partialDeepStrictEqual(reply.operationalWarnings, [{ code: 'settings-locked' }]);
  // The file names the-cable, as the second reply shows. While it can't be read the application
  // has to work with another device.
  assert.equal(reply.settings.outputDeviceId, 'the-loudspeakers');
  unlock();
  // Moves the run's own clock on instead of waiting. The same run must then pick up the settings,
  // without a restart.
  await clock.advance(2000);
  const { settings, operationalWarnings } = await ask('getBootstrap');
  assert.equal(settings.outputDeviceId, 'the-cable');
  assert.deepEqual(operationalWarnings, []);
});

const newer = {
  'presenter-profiles-v1.json': ['{"schemaVersion": 2, "shows": {}}', 'profiles'],
  'credentials.vault.json': ['{"version": 3, "accounts": []}', 'key'],
} as const;
for (const [file, [content, missing]] of Object.entries(newer))
  test(`after a roll-back, a newer ${file} is told of and stays for the next update`, async (t) => {
    const userData = seller.copyFolder(t);
    writeFileSync(join(userData, file), content);
    assert.deepEqual(await seller.startAndSell(t, userData), { told: ['files-newer'], lacks: [missing] });
    // The text must be unchanged to the letter: a start that rewrote the file in its own format
    // would cost the newer version its data.
    assert.equal(readFileSync(join(userData, file), 'utf8'), content);
  });

test('after a roll-back, a newer term memory is only read, and keeps the voice off until the seller knows', async (t) => {
  const userData = seller.copyFolder(t);
  // user_version is a number SQLite keeps for the application in the file's header. Changing it
  // leaves the tables and the 60 terms as they were.
  execIn(join(userData, MEMORY), 'PRAGMA user_version = 3');
  assert.deepEqual(await seller.startAndSell(t, userData), { told: ['memory'], lacks: [] });
  assert.deepEqual(rowsIn(join(userData, MEMORY), 'SELECT count(*) AS terms FROM memory_items'), [{ terms: 60 }]);
});

// Documents through the bridge of a real host, with the real reader process and stand-ins for the two local programs.
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { signedInHost } from '../../desktop/src/host/testing/signed-in-host.ts';
import * as made from '../../desktop/src/product-knowledge/documents/testing/made-documents.ts';
import { productImportRuntimeDir } from '../../desktop/src/product-knowledge/import/local-recognition.ts';
import { admin } from '../../desktop/src/product-knowledge/testing/products.ts';
import { layOutRuntime } from '../../stand-ins/local-ai/runtime-folder.ts';
import { programStarts, type LocalAiScript } from '../../stand-ins/local-ai/script.ts';

const english = { targetLanguage: 'en' };

/**
 * The runtime is laid out in the home folder before the host starts. `TMPDIR` is changed only
 * after that, so the folder holds just what the work of the test itself creates, and
 * `assertNothingLeft` can demand that it is empty. The mock ends with the test.
 */
async function hostWithLocalAi(t: TestContext, script: LocalAiScript) {
  const userData = temporaryFolder(t);
  const { runtimeDir, manifest } = await layOutRuntime(productImportRuntimeDir(join(userData, 'home')), script);
  const run = await signedInHost(t, { userData, localAiManifest: manifest });
  const tempRoot = temporaryFolder(t);
  t.mock.property(process, 'env', { ...process.env, TMPDIR: tempRoot });
  return {
    ...run,
    // Resolves once at least one program has noted its start, which makes sure that a cancel or
    // quit hits a running program.
    programStarted: () => until(() => programStarts(runtimeDir).length),
    // Writes the file and makes it the answer of the next file dialog.
    choose(name: string, bytes: Buffer): void {
      run.platform.dialogs.chosenFile = join(userData, name);
      writeFileSync(run.platform.dialogs.chosenFile, bytes);
    },
    preflight: () => run.ask('preflightProductKnowledgeImport', { actor: admin }),
    // A process has its folder in `/proc` until it has ended and been collected by its parent, so
    // a killed but forgotten child is found as well.
    assertNothingLeft(): void {
      assert.ok(
        programStarts(runtimeDir).every(({ pid }) => !existsSync(`/proc/${pid}`)),
        'a program still runs',
      );
      assert.deepEqual(readdirSync(tempRoot), []);
    },
  };
}

test('a scanned leaflet becomes a draft, and is reviewed, committed and approved', async (t) => {
  const { ask, choose, preflight, pushed, assertNothingLeft } = await hostWithLocalAi(t, { lines: made.PRICE_TAG });
  // The upper-case ending and the Chinese name belong to the test: the file kind must be
  // recognised all the same.
  choose('传单.PDF', await made.scanOf(made.PRICE_TAG));
  const draft = await preflight();
  assert.ok('draftToken' in draft, JSON.stringify(draft));
  assert.deepEqual(draft.models, { ocr: 'PP-OCRv4', extractor: 'Qwen3-4B-Q4_K_M' });
  const progress = pushed('onProductImportProgress');
  // The stages must come in exactly this order, with none missing. `extracting` appears twice, and
  // the check below reads the second one, which reports one of one as completed.
  assert.equal(
    progress.map(({ stage }) => stage).join(),
    'read,ocr,extract,verifying-runtime,model-loading,extracting,extracting,ready',
  );
  assert.deepEqual(progress.at(-2), {
    stage: 'extracting',
    phase: 'extracting',
    message: '正在本地整理商品资料，请稍候',
    completed: 1,
    total: 1,
  });
  // Checked before the review, because the programs and the page pictures must be gone as soon as
  // the draft is there.
  assertNothingLeft();

  const { draftToken, entries } = draft;
  // The store is still empty at revision 0. The review changes nothing, so the commit uses the
  // same number. The commit leads to revision 1, which the approval has to name.
  const change = { actor: admin, confirmed: true, expectedRevision: 0 };
  const passed = await ask('reviewProductKnowledgeImport', { ...change, draftToken, entries });
  assert.ok(passed.ok, JSON.stringify(passed));
  const { id } = (await ask('commitProductKnowledgeImport', { ...change, token: passed.token })).snapshot.entries[0]!;
  await ask('approveProductKnowledge', { ...change, id, expectedRevision: 1 });
  // The versions come newest first, so the first one is the approved state.
  const { entry } = (await ask('getProductKnowledgeVersions', { id }))[0]!;
  assert.partialDeepStrictEqual(entry, { status: 'approved', name: '云朵保温杯', sku: 'CUP-500', price: null });
  assert.match(entry.knowledgeItems[0]!.sourceReference, /第 1 页图片文字/);
});

test('a ZIP bomb is refused in plain words while the host answers', async (t) => {
  const { ask, choose, preflight, pushed, assertNothingLeft } = await hostWithLocalAi(t, {});
  // The entry merely declares 3,000,000,000 bytes, so the refusal has to come from the declared
  // size and not from unpacking.
  choose('炸弹.xlsx', made.zipOf([{ name: 'a', declaredSize: 3e9 }]));
  // The expectation is attached at once and awaited later, so the rejection is handled whenever it
  // comes.
  const refused = assert.rejects(preflight(), /办公文档加密或解压后超出限制/);
  await until(() => pushed('onProductImportProgress').length);
  // Once the reading has begun, a plain question must be answered before the refusal arrives. A
  // host blocked by the archive would lose this race.
  assert.equal(await Promise.race([refused, ask('getProductKnowledge').then(() => 'answered')]), 'answered');
  await refused;
  assertNothingLeft();
});

test('a bilingual table becomes a translation material, also without the local programs', async (t) => {
  const { ask, platform } = await signedInHost(t);
  platform.dialogs.chosenFile = made.officeFile('terms.xls');
  assert.partialDeepStrictEqual((await ask('addTranslationMaterial', english)).files[0]?.entries, [
    { sourceText: '保温杯', targetText: 'vacuum flask' },
    { sourceText: '不粘锅', targetText: 'non-stick pan' },
  ]);
  // The same file is still chosen. A product import reports the missing programs as a result, not
  // as an error.
  assert.partialDeepStrictEqual(await ask('preflightProductKnowledgeImport', { actor: admin }), {
    runtimeMissing: true,
  });
  platform.dialogs.chosenFile = made.officeFile('leaflet.pdf');
  // This leaflet needs its text recognised from a picture, so without the programs the request
  // fails.
  await assert.rejects(ask('addTranslationMaterial', english), /本机图片识字未完成/);
});

test('a cancel in the middle of a recognition ends its program', async (t) => {
  const run = await hostWithLocalAi(t, { fault: 'silence' });
  run.choose('a.docx', readFileSync(made.officeFile('leaflet.docx')));
  const preparing = run.preflight();
  await run.programStarted();
  await run.ask('cancelProductKnowledgeImport');
  // There is no waiting here: by the time the cancel is answered, the program must have ended and
  // its files must be gone.
  run.assertNothingLeft();
  // The interrupted preflight resolves with a result of its own and does not reject.
  assert.deepEqual(await preparing, { canceled: true });
});

for (const name of ['words.doc', 'words.docx'])
  test(`every term of the list in ${name} arrives whole`, async (t) => {
    const { ask, choose } = await hostWithLocalAi(t, {});
    choose(name, readFileSync(made.officeFile(name)));
    const [file] = (await ask('addTranslationMaterial', english)).files;
    // Five pairs and the rows 0 to 39 make 45 entries, compared in order. Two source words share
    // the target `vacuum flask`, and neither may be dropped as a duplicate.
    assert.deepEqual(
      file?.entries.map(({ sourceText, targetText }) => `${sourceText}=${targetText}`),
      [
        '保温杯=vacuum flask',
        '保温壶=vacuum flask',
        '茶杯=teacup',
        '炒锅=non-stick pan',
        '套装=gift set',
        ...Array.from(
          { length: 40 },
          (_, row) => `第${row}号青松牌不锈钢保温水壶=Evergreen stainless steel thermos kettle no. ${row}`,
        ),
      ],
    );
  });

for (const member of ['preflightProductKnowledgeImport', 'addTranslationMaterial'] as const)
  test(`a quit in the middle of ${member} leaves no program and no picture behind`, async (t) => {
    const run = await hostWithLocalAi(t, { fault: 'silence' });
    run.choose('a.docx', readFileSync(made.officeFile('leaflet.docx')));
    // `allSettled` accepts either outcome, since the quit may cut the request off, and it leaves
    // no rejection unhandled. The one argument carries what both members need: an actor for the
    // import and a language for the material.
    const ended = Promise.allSettled([run.ask(member, { actor: admin, ...english })]);
    await run.programStarted();
    await run.quit();
    run.assertNothingLeft();
    await ended;
  });

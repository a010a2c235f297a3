import assert from 'node:assert/strict';
import { readFileSync, renameSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { layOutRuntime } from '../../../../stand-ins/local-ai/runtime-folder.ts';
import { programStarts, type LocalAiScript } from '../../../../stand-ins/local-ai/script.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { until } from '../../base/testing/until.ts';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import type { Timers } from '../../shared/timers.ts';
import { blankImage, PRICE_TAG } from '../documents/testing/made-documents.ts';
import type { FailureKind } from './failures.ts';
import { SHIPPED_MANIFEST } from './manifest.ts';
import type { LocalAiOptions } from './operation.ts';
import { createLocalAi, extractProducts, getAvailability } from './product-local-ai.ts';
import { RECEIPT_FILE } from './runtime-files.ts';

const { layout } = SHIPPED_MANIFEST;
const blocks = [{ id: 's1', label: '正文', text: PRICE_TAG.join('\n') }];
const failsWith = (kind: FailureKind) => ({ code: `PRODUCT_LOCAL_AI_${kind}` });

/** When an operation has settled, in whatever way, its program must be gone. */
async function installed(t: TestContext, script?: LocalAiScript, timers?: Timers) {
  const { runtimeDir, manifest } = await layOutRuntime(temporaryFolder(t), script);
  const localAi = createLocalAi(manifest, timers);
  const image = join(runtimeDir, 'image.png');
  await blankImage(8, 8).toFile(image);
  const starts = () => programStarts(runtimeDir);
  // Signal 0 kills nothing and merely asks whether the process exists; ESRCH is the answer for one
  // that is gone. Since this runs in finally, a surviving program replaces the operation's own
  // result or failure with the assertion error, and the test fails either way.
  const noneRuns = () => {
    for (const { pid } of starts())
      assert.throws(() => process.kill(pid, 0), { code: 'ESRCH' }, 'a program still runs');
  };
  return {
    runtimeDir,
    localAi,
    starts,
    recognize: (options?: LocalAiOptions) =>
      localAi.recognizeImage(image, { runtimeDir, ...options }).finally(noneRuns),
    extract: (options?: LocalAiOptions, input = blocks) =>
      localAi.extractProducts(input, { runtimeDir, ...options }).finally(noneRuns),
  };
}

test('an image becomes lines, whatever the progress listener throws', async (t) => {
  const { recognize, starts } = await installed(t, { lines: PRICE_TAG });
  // The listener throws on each call, and the recognition still has to succeed because report
  // swallows the error.
  const { lines, model } = await recognize({ onProgress: () => assert.fail('a broken listener') });
  assert.deepEqual(
    lines.map(({ text }) => text),
    PRICE_TAG,
  );
  assert.equal(model, 'PP-OCRv4');
  // The program must not inherit the user's environment: HOME is absent and the search path holds
  // nothing but the system folder.
  assert.equal(starts()[0]!.env.HOME, undefined);
  assert.match(starts()[0]!.env.PATH!, /^C:\\Windows\\System32$/i);
});

test('an image without text has no lines', async (t) => {
  assert.deepEqual((await (await installed(t)).recognize()).lines, []);
});

test('blocks become products batch by batch, on a server with a key of its own', async (t) => {
  // This is the largest prompt that is accepted; the table of faults shows that 6329 tokens are
  // already too many.
  const { extract, starts } = await installed(t, { promptTokens: 6328 });
  const progress: string[] = [];
  // s2 repeats the text of s1 and adds no product of its own. The text of s3 has 6 + 4000
  // characters, more than a part may hold, so it is split; parts with the same id cannot share a
  // batch, which gives the two batches in the progress below.
  const input = [
    ...blocks,
    { ...blocks[0]!, id: 's2' },
    { id: 's3', label: '', text: `品名：炒锅\n${'字'.repeat(4000)}` },
  ];
  const { products, model } = await extract(
    { onProgress: ({ phase, completed, total }) => progress.push(`${phase} ${completed}/${total}`) },
    input,
  );
  assert.partialDeepStrictEqual(products, [
    { name: '云朵保温杯', sku: 'CUP-500', priceText: '199元' },
    { name: '炒锅' },
  ]);
  assert.equal(products.length, 2);
  assert.equal(model, 'Qwen3-4B-Q4_K_M');
  assert.equal(progress.join(), 'verifying-runtime 0/1,model-loading 0/1,extracting 0/2,extracting 1/2,extracting 2/2');
  assert.match(starts()[0]!.env.LLAMA_API_KEY!, /^[0-9a-f]{64}$/);
  assert.match(starts()[0]!.args.join(' '), /--host 127\.0\.0\.1 /);
});

test('a model server whose port another program has taken is started again', async (t) => {
  const { extract, starts } = await installed(t, { isPortTaken: true });
  assert.equal((await extract()).products.length, 1);
  assert.ok(starts().length > 1);
});

const point = [0, 0];
/**
 * Builds a valid reply with one entry and lets the given fields overwrite the valid ones, so that
 * a test has a single thing wrong.
 */
const entry = (difference: object) => ({
  ocrReply: JSON.stringify({ code: 100, data: [{ text: 'a', score: 1, box: Array(4).fill(point), ...difference }] }),
});
const reply = (message: object) => ({ choice: { message: { content: '{"products":[]}', ...message } } });

/**
 * Each row names the operation, what its program does and the expected code. The same misbehaviour
 * can have different codes: a program that exits is PROCESS_FAILED for an image, but
 * MODEL_START_FAILED for an extraction.
 */
const faults: readonly ['recognize' | 'extract', LocalAiScript, FailureKind][] = [
  ['recognize', { fault: 'exit' }, 'PROCESS_FAILED'],
  ['recognize', { fault: 'flood' }, 'OUTPUT_TOO_LARGE'],
  ['recognize', { ocrReply: '{broken' }, 'OUTPUT_INVALID'],
  ['recognize', { ocrReply: '{"code":299,"data":[]}' }, 'OCR_FAILED'],
  ['recognize', entry({ score: 1.2 }), 'OUTPUT_INVALID'],
  ['recognize', entry({ box: Array(3).fill(point) }), 'OUTPUT_INVALID'],
  ['extract', { fault: 'exit' }, 'MODEL_START_FAILED'],
  ['extract', { fault: 'flood' }, 'OUTPUT_TOO_LARGE'],
  ['extract', { promptTokens: 6329 }, 'INPUT_BUDGET_EXCEEDED'],
  ['extract', { choice: { finish_reason: 'length' } }, 'OUTPUT_INVALID'],
  ['extract', reply({ tool_calls: [{}] }), 'OUTPUT_INVALID'],
  ['extract', reply({ content: '{"products":[{"name":"金杯"}]}' }), 'OUTPUT_UNGROUNDED'],
];
for (const [operation, script, kind] of faults)
  test(`${operation} fails as ${kind} with ${JSON.stringify(script)}`, async (t) =>
    assert.rejects((await installed(t, script))[operation](), failsWith(kind)));

// The OCR limit covers the whole operation and gives TIMEOUT, while a silent model server is
// already given up as one that did not start.
for (const [operation, afterTwoMinutes] of [
  ['recognize', 'TIMEOUT'],
  ['extract', 'MODEL_START_FAILED'],
] as const) {
  test(`a silent program in ${operation} keeps others out, and ends with a cancel`, async (t) => {
    const rig = await installed(t, { fault: 'silence' });
    const controller = new AbortController();
    const running = rig[operation]({ signal: controller.signal });
    // The cancel must hit a running program, so the test waits for its start and does not cancel
    // during the verification.
    await until(() => rig.starts().length);
    // This is the instance built on the shipped manifest, not the one of the rig, so BUSY shows
    // that the guard is shared between instances. An empty input needs no program and is answered
    // even now.
    await assert.rejects(extractProducts(blocks), failsWith('BUSY'));
    assert.deepEqual((await extractProducts([])).products, []);
    controller.abort();
    await assert.rejects(running, { ...failsWith('ABORTED'), name: 'AbortError' });
    // RUNTIME_MISSING in place of BUSY shows that the cancelled operation has released the guard;
    // without a runtime folder the call cannot get any further.
    await assert.rejects(extractProducts(blocks), failsWith('RUNTIME_MISSING'));
  });

  test(`a silent program in ${operation} is given up after two minutes`, async (t) => {
    const clock = new ManualClock();
    const rig = await installed(t, { fault: 'silence' }, clock);
    const running = rig[operation]();
    await until(() => rig.starts().length);
    // The clock is moved by hand, so the two minutes pass at once.
    clock.tick(120_000);
    await assert.rejects(running, failsWith(afterTwoMinutes));
  });
}

const rewrite = (change: (text: string) => string) => (path: string) =>
  writeFileSync(path, change(readFileSync(path, 'utf8')));
const plant = (path: string) => writeFileSync(path, '');
/**
 * The content stays reachable under the old path, so only the comparison of real paths can notice
 * the change. On Windows a junction can be made without special rights; other systems ignore the
 * type.
 */
function linkElsewhere(path: string): void {
  renameSync(path, `${path}-moved`);
  symlinkSync(`${path}-moved`, path, 'junction');
}

/**
 * The damages are chosen so that different checks must catch them. Swapping one letter keeps the
 * size and leaves the difference to the digest, while the truncated model already fails by its
 * size. The receipt padded with blanks is still valid JSON and fails by its length alone, 70,000
 * against 65,536 bytes. An empty receipt cannot be parsed and counts as missing, not as invalid.
 */
const damages = [
  ['one changed byte', layout.ocr.det, rewrite((text) => text.replace('A', 'B')), 'recognize', 'RUNTIME_INVALID'],
  ['a short model', layout.model, (path: string) => truncateSync(path, 9), 'extract', 'RUNTIME_INVALID'],
  ['a library beside the OCR program', `${layout.ocr.exe}/../ggml.DLL`, plant, 'recognize', 'RUNTIME_INVALID'],
  ['one more library beside the server', `${layout.llama.exe}/../x.dll`, plant, 'extract', 'RUNTIME_INVALID'],
  ['a link on the way', `${layout.llama.exe}/..`, linkElsewhere, 'extract', 'RUNTIME_INVALID'],
  ['a missing file', layout.ocr.keys, rmSync, 'recognize', 'RUNTIME_MISSING'],
  [
    'a receipt of another version',
    RECEIPT_FILE,
    rewrite((text) => text.replace('ai-1', 'ai-0')),
    'extract',
    'RUNTIME_INVALID',
  ],
  ['a huge receipt', RECEIPT_FILE, rewrite((text) => text.padEnd(70_000)), 'recognize', 'RUNTIME_INVALID'],
  ['a receipt that is not JSON', RECEIPT_FILE, plant, 'recognize', 'RUNTIME_MISSING'],
] as const;
for (const [what, path, damage, operation, kind] of damages)
  test(`with ${what} nothing is started`, async (t) => {
    const rig = await installed(t);
    damage(join(rig.runtimeDir, path));
    await assert.rejects(rig[operation](), failsWith(kind));
    // The verification has to fail before any program is launched, and the availability check must
    // report the same code.
    assert.deepEqual(rig.starts(), []);
    assert.partialDeepStrictEqual(await rig.localAi.getAvailability(rig.runtimeDir), {
      ready: false,
      ...failsWith(kind),
    });
  });

// The same folder is judged twice: by the manifest it was laid out for, and by the shipped one,
// which must not accept it.
test('a runtime is ready only for the manifest that pins it', async (t) => {
  const { localAi, runtimeDir } = await installed(t);
  assert.equal((await localAi.getAvailability(runtimeDir)).code, 'READY');
  assert.equal((await getAvailability(runtimeDir)).ready, false);
});

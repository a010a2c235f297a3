/*
 * Exercises the agreement flow on an in-memory platform with real files. `installation` copies the
 * shipped texts, and each `start` runs the flow anew over the same folder, so a receipt written by
 * one start is what the next one finds. Tests answer as the page would, through `ask`, and then
 * check the decision, the window and the receipt on disk. The tests at the end drive
 * `runPrivacyBoundary`, which needs no window, and record the order of its steps.
 */
import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { appendFileSync, cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { inRepository } from '../../../scripts/repository.ts';
import type { PageWindow } from '../../platform/platform.ts';
import { createMemoryPlatform } from '../../platform/testing/memory-platform.ts';
import { PRIVACY_VERSION, privacyRequestKind } from '../../shared/host/agreements.ts';
import { builtAppPath } from '../windows/testing/built-app-path.ts';
import { createPrivacyReceipt, loadPrivacyDocuments, privacyReceiptMatches } from './privacy-documents.ts';
import { ensureStartupPrivacy, runPrivacyBoundary } from './startup-privacy.ts';

const SHIPPED = inRepository('desktop/src/legal');
/**
 * Loaded while the module is evaluated, so an unfinished shipped text stops the whole file here
 * and not in a single test.
 */
const documents = loadPrivacyDocuments(SHIPPED);
/**
 * Only the message is compared; the `cause` that names the faulty text plays no part.
 */
const NOT_READY = { message: 'LEGAL_DOCUMENT_NOT_READY' };

function installation(t: TestContext) {
  const appPath = builtAppPath(t);
  const documentsPath = join(appPath, 'legal');
  const receiptPath = join(appPath, 'startup-privacy-consent.json');
  cpSync(SHIPPED, documentsPath, { recursive: true });

  function start(display = { width: 1920, height: 1040 }) {
    const displays = [{ id: '1', workArea: { x: 0, y: 0, ...display } }] as const;
    const platform = createMemoryPlatform({ userData: appPath, appPath, displays });
    const handed: (PageWindow | null)[] = [];
    const setWindow = (window: PageWindow | null) => void handed.push(window);
    // Not awaited: the function runs synchronously until its window exists and its handlers are
    // registered, so the next line can already find the window. With a matching receipt there is
    // none, and `ask` would throw.
    const decision = ensureStartupPrivacy({ platform, receiptPath, documentsPath, setWindow });
    const window = platform.window('agreement')!;
    return { platform, decision, window, handed, ask: (name: string) => window.request(privacyRequestKind(name)) };
  }
  return { appPath, documentsPath, receiptPath, userText: join(documentsPath, 'user.txt'), start };
}

test('the shipped texts name their title and the version that the receipt binds', () => {
  // A new `PRIVACY_VERSION` without the same change at the head of each text fails here.
  for (const { title, version, body } of Object.values(documents))
    assert.ok(body.startsWith(`汀帆同传${title}\n版本：${version}\n`));
});

test('the window is no larger than a small display with large text, so its buttons stay in sight', (t) => {
  // The height 464 is below both the preferred 690 and the minimum 560, so it replaces both. The
  // width 911 exceeds 680 and 520, so those stay.
  const { bounds, minimumSize } = installation(t).start({ width: 911, height: 464 }).window.options;
  assert.deepEqual(bounds, { width: 680, height: 464 });
  assert.deepEqual(minimumSize, { width: 520, height: 464 });
});

/**
 * Each entry breaks `isFinished` in one way. The byte-order mark fails because `trim` would remove
 * it, and the last text is one character over the limit.
 */
const unfinished = [
  '',
  '正文\n',
  ' 正文',
  '正\r\n文',
  '\ufeff正文',
  '于【发布当日填写】',
  '【待补：地址】',
  '文'.repeat(15_001),
];
for (const text of unfinished)
  test(`nobody can accept ${JSON.stringify(text.slice(0, 12))}`, (t) => {
    const { documentsPath, userText } = installation(t);
    // Only one text is spoiled, yet the whole set must be refused.
    writeFileSync(userText, text);
    assert.throws(() => loadPrivacyDocuments(documentsPath), NOT_READY);
  });

const receipt = createPrivacyReceipt(documents);
/**
 * Each change is laid over a valid receipt, so a single field decides. The string `'true'` is not
 * the boolean, the upper-case digest shows that the comparison is exact, and null in place of the
 * digests must give false and not an exception.
 */
const staleReceipts = [
  { version: '2025' },
  { accepted: 'true' },
  { acceptedAt: 'some day' },
  { documents: { ...receipt.documents, privacy: receipt.documents.privacy.toUpperCase() } },
  { documents: null },
];
for (const change of staleReceipts)
  test(`a receipt with ${JSON.stringify(change).slice(0, 30)} does not count`, () =>
    assert.equal(privacyReceiptMatches({ ...receipt, ...change }, documents), false));

test('asks once, and again when a text has changed', async (t) => {
  const { receiptPath, userText, start } = installation(t);
  const first = start();
  assert.deepEqual(await first.ask('documents'), { version: PRIVACY_VERSION, ready: true, documents });
  // Sent without waiting for one another. The first accept writes the receipt and settles the
  // decision, the decline then resolves a promise that is already settled, and the second accept
  // is refused because `decided` is set.
  await Promise.all([first.ask('accept'), first.ask('decline'), assert.rejects(first.ask('accept'), NOT_READY)]);
  const { accepted, close } = await first.decision;
  assert.deepEqual([accepted, first.window.visible, first.window.destroyed], [true, false, false]);
  // The handlers are removed as soon as the decision settles, although the hidden window still
  // exists.
  await assert.rejects(first.ask('documents'), /No handler/);
  close();
  // `close` destroys the window, and its `closed` event hands over the null.
  assert.deepEqual(first.handed, [first.window, null]);

  const second = start();
  assert.deepEqual([(await second.decision).accepted, second.window], [true, undefined]);

  // The brackets alone do not make a placeholder, and `padEnd` brings the text to exactly 15,000
  // characters, the longest that is still accepted.
  writeFileSync(userText, '【新】'.padEnd(15_000, '文'));
  await start().ask('accept');
  // The digest in the receipt equals the hash of the file's own bytes, so it can be recomputed
  // from the file.
  assert.equal(JSON.parse(readFileSync(receiptPath, 'utf8')).documents.user, hash('sha256', readFileSync(userText)));
});

for (const way of ['declining', 'closing the window'])
  test(`${way} writes nothing`, async (t) => {
    const { receiptPath, start } = installation(t);
    const { ask, window, decision } = start();
    if (way === 'declining') await ask('decline');
    else window.close();
    assert.deepEqual([(await decision).accepted, existsSync(receiptPath)], [false, false]);
  });

test('an unfinished text keeps out even those who accepted before', async (t) => {
  const { userText, start } = installation(t);
  await start().ask('accept');
  // One line feed at the end makes the text unfinished, and without finished documents the earlier
  // receipt is not even read.
  appendFileSync(userText, '\n');
  const { ask } = start();
  assert.partialDeepStrictEqual(await ask('documents'), { ready: false, documents: null });
  await assert.rejects(ask('accept'), NOT_READY);
});

test('a receipt that cannot be written leaves the decision open', async (t) => {
  const { receiptPath, start } = installation(t);
  // A folder in the receipt's place makes the write fail; the error code depends on the operating
  // system.
  mkdirSync(receiptPath);
  const { ask, decision } = start();
  // The write comes before `decide`, so its exception leaves `decided` false and the handlers in
  // place, and the second accept can succeed.
  await assert.rejects(ask('accept'), /EISDIR|EPERM/);
  rmSync(receiptPath, { recursive: true });
  await ask('accept');
  assert.equal((await decision).accepted, true);
});

test('no other frame, address or window is answered, and the page gets neither network nor microphone', async (t) => {
  const { platform, window } = installation(t).start();
  const other = platform.windows.create({ ...window.options, role: 'main' });
  // Each sender differs from the right one in a single respect. The added `?x` shows that the
  // whole address is compared.
  for (const sender of [{ topFrame: false }, { address: `${window.address}?x` }, { window: other }])
    await assert.rejects(window.requestFrom(sender, privacyRequestKind('accept')), /PRIVACY_SENDER_DENIED/);
  const rules = platform.rules.get(window.options.profile)!;
  assert.equal(rules.allowRequest('http://127.0.0.1:80/'), false);
  // Refused even to the agreement page itself, in its top frame and at its own address.
  assert.equal(rules.allowMicrophone({ window, topFrame: true, address: window.address }), false);
});

test('a missing page fails the start', async (t) => {
  const { appPath, start } = installation(t);
  // The texts lie under `legal`, outside the removed folder, so they still load. The failed page
  // load rejects the decision, which would otherwise wait for an answer that cannot come.
  rmSync(join(appPath, 'desktop'), { recursive: true });
  await assert.rejects(start().decision, /No such page/);
});

/**
 * Title, stored receipt, answer to the request for consent, and the steps expected in order. The
 * first row answers false to show that a matching receipt makes the question unnecessary.
 */
const boundaries = [
  ['a matching receipt', receipt, false, ['initialize']],
  ['consent', null, true, ['save', 'initialize']],
  ['a refusal', null, false, []],
  ['an answer that is only truthy', null, { accepted: false }, []],
] as const;
for (const [title, stored, consents, expected] of boundaries)
  test(`the flow without a window, given ${title}`, async () => {
    const steps: string[] = [];
    const passed = await runPrivacyBoundary({
      documents,
      readReceipt: () => stored,
      requestConsent: async () => consents,
      // A receipt that does not match is not recorded, so it would show up as a missing step.
      saveReceipt: (saved) => privacyReceiptMatches(saved, documents) && steps.push('save'),
      initialize: () => steps.push('initialize'),
    });
    assert.deepEqual([passed, steps], [expected.length > 0, expected]);
  });

test('the flow without a window asks nobody to accept an incomplete set of texts', async () => {
  const { user, privacy } = documents;
  // If a step ran, its failure would carry another message than `NOT_READY`, and the test would
  // fail.
  const never = () => assert.fail('Nothing may be read, asked or saved');
  const steps = { readReceipt: never, requestConsent: never, saveReceipt: never, initialize: never };
  for (const incomplete of [
    { user, privacy },
    { ...documents, user: { ...user, sha256: 'none' } },
  ])
    await assert.rejects(runPrivacyBoundary({ documents: incomplete as typeof documents, ...steps }), NOT_READY);
});

/*
 * Builds the Windows folder once and runs the content check on it twice, first untouched and then
 * with a fault planted in each of several files. The plants are written into the shared folder and
 * never undone, so the test of the sound build has to come first. The tests of settings and
 * addresses below use plain objects and do not touch the build.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { temporaryFolder } from '../../src/base/testing/temporary-folder.ts';
import { buildWindowsFolder } from '../packaging/windows-folder.ts';
import { contentProblems, reservedAddresses, settingProblems } from './shipped-content.ts';

/**
 * Given the file's own `after` hook in place of a test's context, so the folder outlives each
 * single test.
 */
const folder = temporaryFolder({ after });
const host = join(folder, 'host.cjs');
await buildWindowsFolder(folder);

// This covers the settings of this source too, since `contentProblems` also checks `buildConfig`
// and the payment flags.
test('a sound build has no problem', () => assert.deepEqual(contentProblems(folder, host), []));

const empty = () => '';
const also = (text: string) => (before: string) => `${before}${text}`;
/**
 * Each row must cause exactly one problem. The false voice sample has 26 × 9 = 234 bytes, more
 * than the 45 that the WAV pattern needs, so it is its missing `RIFF` that gives it away. The
 * planted key has 32 characters after `sk-`, where 16 are enough. Of the two local addresses, one
 * is found by its port and reported without its scheme, the other by its scheme alone.
 */
const plants: [file: string, alter: (text: string) => string, problem: string][] = [
  ['desktop/build/pages/overlay.css', empty, 'missing or empty: desktop/build/pages/overlay.css'],
  ['desktop/build/pages/startup-privacy-ui.js', empty, 'missing or empty: desktop/build/pages/startup-privacy-ui.js'],
  ['document-reader/reader-process.mjs', empty, 'missing or empty: document-reader/reader-process.mjs'],
  [
    'desktop/build/pages/assets/setup/boat-at-dawn.svg',
    empty,
    'missing or empty: desktop/build/pages/assets/setup/boat-at-dawn.svg',
  ],
  ['desktop/src/assets/voices/tina.wav', () => '<html>404 Not Found</html>'.repeat(9), 'no voice sample: Tina'],
  ['desktop/src/assets/.env', also('KEY=1'), 'not for a seller: desktop/src/assets/.env'],
  [
    'desktop/src/assets/qwen-context-tokenizer/tokenizer_config.json',
    also(' '),
    'the tokenizer: tokenizer_config.json differs from its pin',
  ],
  ['desktop/src/legal/user.txt', also('【待补】'), 'the agreements: LEGAL_DOCUMENT_NOT_READY'],
  ['desktop/build/pages/index.js', also(`"sk-${'0f'.repeat(16)}"`), 'a key stands in index.js'],
  ['host.cjs', also('"ws://127.0.0.1:9000"'), 'a local address stands in host.cjs: 127.0.0.1:9000'],
  [
    'desktop/build/pages/overlay.js',
    also('"http://10.0.0.5/"'),
    'a local address stands in overlay.js: http://10.0.0.5',
  ],
];
test('finds every planted fault, and nothing else', () => {
  for (const [file, alter] of plants) {
    const path = join(folder, file);
    // The `.env` file does not exist in a sound build, so its old text counts as empty and the
    // write creates it.
    writeFileSync(path, alter(existsSync(path) ? readFileSync(path, 'utf8') : ''));
  }
  // Paths in the messages have backslashes on Windows, while the table is written with slashes.
  const found = contentProblems(folder, host).map((problem) => problem.replaceAll('\\', '/'));
  // Both sides are sorted, as the check groups its problems by kind and not in the table's order.
  // Full equality also fails on a problem nobody planted.
  assert.deepEqual(found.sort(), plants.map(([, , problem]) => problem).sort());
});

/**
 * A valid set, from which each row below changes one value. The port 8443 shows that an address
 * may carry one.
 */
const settings = {
  webOrigin: 'https://www.a.example',
  membershipUrl: 'https://b.example:8443',
  chatRelayHost: 'c.example',
  payments: false,
};
const wrongSettings: [difference: object, problem: string][] = [
  [
    { membershipUrl: 'http://127.0.0.1:47831' },
    'membershipUrl is no public address such as https://www.name.cn: http://127.0.0.1:47831',
  ],
  [{ membershipUrl: 'https://b.cn/' }, 'membershipUrl is no public address such as https://www.name.cn: https://b.cn/'],
  [{ webOrigin: 'https://localhost' }, 'webOrigin is no public address such as https://www.name.cn: https://localhost'],
  [
    { webOrigin: 'https://www.A.example' },
    'webOrigin is no public address such as https://www.name.cn: https://www.A.example',
  ],
  [{ chatRelayHost: 'localhost' }, 'chatRelayHost is no public address such as https://www.name.cn: https://localhost'],
  [{ payments: true }, 'payments are switched on'],
];
// The expected list has a single entry, so the values left unchanged must not be reported.
for (const [difference, problem] of wrongSettings)
  test(`finds: ${problem}`, () => assert.deepEqual(settingProblems({ ...settings, ...difference }), [problem]));

// Only the ending counts, so a mail address is recognised like a web address.
test('names each address that a release has still to set', () =>
  assert.deepEqual(reservedAddresses({ webOrigin: 'https://a.cn', complaintAddress: 'help@b.example' }), [
    'complaintAddress is still to be set: help@b.example',
  ]));

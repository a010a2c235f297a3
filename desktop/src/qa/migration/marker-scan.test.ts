/*
 * Tries the folder search on small files written into a temporary folder, and the backup list on a
 * few paths. Markers sit where a search can miss them: across the edge of a block, inside base64
 * text, and behind links.
 */
import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { noFileLinks } from '../../base/testing/file-links.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { isAllowedBackupRelativePath, scanDirectoryForSensitiveMarkers } from './marker-scan.ts';

/**
 * Has to equal the block size in the scanner, which does not export it. With another value the
 * padding below would no longer put a marker across the edge of a read.
 */
const BLOCK = 1024 * 1024;

// 2 * BLOCK - 7 dots and eight letters make 2 * BLOCK + 1 bytes, so the final R arrives alone in
// the third read.
test('a marker is found at any depth, across two blocks and in base64, but not behind a link', (t) => {
  const root = temporaryFolder(t);
  const at = (name: string) => join(root, name);
  mkdirSync(at('logs'));
  writeFileSync(at('logs/short'), '密钥');
  writeFileSync(at('one-byte-over'), `${'.'.repeat(2 * BLOCK - 7)}A_MARKER`);
  writeFileSync(at('one-byte-before'), `${'.'.repeat(BLOCK - 1)}A_MARKER`);
  writeFileSync(at('clean'), `${'.'.repeat(BLOCK - 4)}A_MARKE`);
  for (const before of ['', 'k', 'ke']) writeFileSync(at(`vault${before}`), btoa(`${before}ANOTHER_MARKER.`));
  symlinkSync(at('logs'), at('linked-folder'), 'junction');
  if (!noFileLinks) symlinkSync(at('logs/short'), at('linked-file'));

  const found = scanDirectoryForSensitiveMarkers(root, ['', '密钥', 'A_MARKER', 'ANOTHER_MARKER']);
  const expected = ['logs/short', 'one-byte-before', 'one-byte-over', 'vault', 'vaultk', 'vaultke'];
  assert.deepEqual(found, expected.map(at));
  assert.deepEqual(scanDirectoryForSensitiveMarkers(root, ['']), []);
  assert.deepEqual(scanDirectoryForSensitiveMarkers(at('missing'), ['A_MARKER']), []);
});

test('a backup carries only the listed bare names', () => {
  const names = ['settings.json', 'logs/settings.json', 'a\\settings.json', 'credentials.vault.json'];
  assert.deepEqual(names.filter(isAllowedBackupRelativePath), ['settings.json']);
});

/*
 * Starts and ends runs in a temporary folder and checks what each start reports about the one
 * before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { writeFiles } from '../base/testing/folder-files.ts';
import { temporaryFolder } from '../base/testing/temporary-folder.ts';
import { markRunEnded, markRunStarted } from './run-state.ts';

test('a run is unclean only when it started and never ended', (t) => {
  const folder = temporaryFolder(t);
  const startFindsUnclean = () => markRunStarted(folder, '1.0.0').previousRunUnclean;
  assert.equal(startFindsUnclean(), false);
  assert.equal(startFindsUnclean(), true);
  markRunEnded(folder, '1.0.0');
  assert.equal(startFindsUnclean(), false);
  // None of these yields a `clean` of false, so none counts as a crash. Each start writes a sound
  // marker again, hence the new damage every time.
  for (const damaged of ['{', 'null', '[]']) {
    writeFiles(folder, { 'run-state.json': damaged });
    assert.equal(startFindsUnclean(), false);
  }
});

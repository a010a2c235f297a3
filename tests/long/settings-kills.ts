// Kills a process that is saving settings, again and again, and checks what each next start finds.
// By hand: `npm run long -- settings-kills [kills]`.
import assert from 'node:assert/strict';
import { mkdtempDisposableSync, readdirSync, readFileSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { markRunEnded, markRunStarted } from '../../desktop/src/host/run-state.ts';
import { openStoredSettings } from '../../desktop/src/host/testing/stored-settings.ts';
import { killWhileWriting } from '../harness/kill-while-writing.ts';

const numberIn = (file: string) => Number(JSON.parse(readFileSync(file, 'utf8')).microphoneId);

function assertStartFinds(folder: string, number: number, recoveryKind: string): void {
  const { settings } = openStoredSettings(folder);
  assert.deepEqual([settings.current().microphoneId, settings.recovery().kind], [String(number), recoveryKind]);
}

/** After every other kill the file is also cut off, as a failing disk would leave it. */
export async function killWhileSaving(folder: string, kills: number) {
  const file = join(folder, 'settings.json');
  openStoredSettings(folder).change({ microphoneId: '0' });
  for (let round = 0; round < kills; round++) {
    const reported = Number((await killWhileWriting('tests/settings/settings-saver.ts', [folder])).at(-1));
    const [saved, backedUp] = [numberIn(file), numberIn(`${file}.bak`)];
    assert.ok(saved === reported || saved === reported + 1, `${reported} was reported, but the file holds ${saved}`);
    assert.ok(backedUp === saved || backedUp === saved - 1, `the file holds ${saved}, but its backup ${backedUp}`);
    assertStartFinds(folder, saved, 'none');
    assert.equal(markRunStarted(folder, '1.0.0').previousRunUnclean, true);
    markRunEnded(folder, '1.0.0');
    if (round % 2 === 0) continue;
    truncateSync(file, Math.floor(Math.random() * 1000));
    assertStartFinds(folder, backedUp, 'backup-restored');
  }
  // A temporary file stays behind only when the kill fell inside a write.
  return {
    kills,
    saves: numberIn(file),
    temporaryFiles: readdirSync(folder).filter((name) => name.endsWith('.tmp')).length,
  };
}

if (import.meta.main) {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'tingfan-kills-'));
  console.log(await killWhileSaving(folder.path, Number(process.argv[2] ?? 200)));
}

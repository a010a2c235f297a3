// Kills a host that is saving terms, again and again, and checks what each next start finds.
// By hand: `npm run long -- memory-kills [kills]`.
import assert from 'node:assert/strict';
import { cpSync, mkdtempDisposableSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { inRepository } from '../../desktop/scripts/repository.ts';
import { builtAppPath } from '../../desktop/src/host/windows/testing/built-app-path.ts';
import { createMemoryStore } from '../../desktop/src/memory/terms/memory-store.ts';
import { rowsIn } from '../../desktop/src/memory/terms/testing/opened-store.ts';
import { killWhileWriting } from '../harness/kill-while-writing.ts';

const LEGAL = 'desktop/src/legal';

/** Save number N makes one version with the text "item N". Returns how many saves the database holds. */
function checkedSaves(filePath: string): number {
  const store = createMemoryStore({ filePath });
  const { revision, recovery, entries } = store.getSnapshot();
  const texts = new Set(entries.flatMap(({ id }) => store.getVersions(id).map(({ targetText }) => targetText)));
  store.close();
  assert.equal(recovery.kind, 'none');
  assert.deepEqual(texts, new Set(Array.from({ length: revision }, (_, number) => `item ${number}`)));
  assert.deepEqual(rowsIn(filePath, 'PRAGMA integrity_check'), [{ integrity_check: 'ok' }]);
  return revision;
}

export async function killWhileSavingTerms(userData: string, kills: number) {
  using cleanUps = new DisposableStack();
  const appPath = builtAppPath({ after: (cleanUp) => cleanUps.defer(cleanUp) });
  cpSync(inRepository(LEGAL), join(appPath, LEGAL), { recursive: true });
  let saves = 0;
  for (let round = 0; round < kills; round++) {
    const lines = await killWhileWriting('tests/memory/term-saver.ts', [userData, appPath, String(saves)]);
    const answered = saves + lines.length;
    saves = checkedSaves(join(userData, 'memory-v1.sqlite'));
    assert.ok(saves === answered || saves === answered + 1, `${answered} saves were answered, but ${saves} are stored`);
  }
  return { kills, saves };
}

if (import.meta.main) {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'tingfan-kills-'));
  console.log(await killWhileSavingTerms(folder.path, Number(process.argv[2] ?? 200)));
}

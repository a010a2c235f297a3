// Kills a process that is recording a transcript, again and again, and checks what each next start finds.
// By hand: `npm run long -- history-kills [kills]`.
import assert from 'node:assert/strict';
import { mkdtempDisposableSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { killWhileWriting } from '../harness/kill-while-writing.ts';
import { ENTRIES_PER_APPEND, openHistory } from '../memory/history-recorder.ts';

/** Most of a round is the start of its process, so several folders are worked on side by side. */
const AT_ONCE = 4;

export async function killWhileRecording(directory: string, kills: number) {
  let entries = 0;
  for (let round = 1; round <= kills; round++) {
    const answers = await killWhileWriting('tests/memory/history-recorder.ts', [directory]);
    const store = openHistory(directory);
    const records = await store.list();
    assert.equal(records.length, round);
    const { id, status, pageCount, entryCount } = records.find((record) => record.id === answers[0])!;
    assert.equal(status, 'interrupted');
    const texts: string[] = [];
    for (let page = 0; page < pageCount; page++)
      texts.push(...(await store.get(id, page)).entries.map(({ text }) => text));
    assert.ok(entryCount >= answers.length * ENTRIES_PER_APPEND, 'an answered append is lost');
    assert.deepEqual(
      texts.slice(0, entryCount),
      Array.from({ length: entryCount }, (_, index) => `第${index}句`),
    );
    entries += entryCount;
  }
  return { kills, entries };
}

if (import.meta.main) {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'tingfan-kills-'));
  const kills = Math.ceil(Number(process.argv[2] ?? 200) / AT_ONCE);
  const lanes = Array.from({ length: AT_ONCE }, (_, lane) => killWhileRecording(join(folder.path, `${lane}`), kills));
  console.table(await Promise.all(lanes));
}

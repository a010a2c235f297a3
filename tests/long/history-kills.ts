// Kills a process that is recording a transcript, again and again, and checks what each next start finds.
// By hand: `npm run long -- history-kills [kills]`.
import assert from 'node:assert/strict';
import { mkdtempDisposableSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { killWhileWriting } from '../harness/kill-while-writing.ts';
import { ENTRIES_PER_APPEND, openHistory } from '../memory/history-recorder.ts';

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
  console.log(await killWhileRecording(folder.path, Number(process.argv[2] ?? 200)));
}

// The term memory through the bridge of a whole host: backups, and the files that an import refuses.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { startedHost } from '../../desktop/src/host/testing/started-host.ts';
import { fileOf, term } from '../../desktop/src/memory/terms/testing/opened-store.ts';
import { killWhileSavingTerms } from '../long/memory-kills.ts';

// Drives the term memory through started hosts: saving and recalling, carrying an export from one
// host to another, imports that must be refused, and a kill in the middle of saving. The first
// three tests start hosts of their own, so their counts and revisions begin afresh. The file
// dialog gives back a path that the test has set, which lets the test decide what lies on the disk
// when an import reads it.
test('a saved term is in the term list and in the recall', async (t) => {
  const { ask } = await startedHost(t);
  await ask('upsertMemory', term('青云杯', 'Qingyun Cup'));
  await assert.rejects(ask('upsertMemory', term('', 'cup')), /中文原词不能为空/);
  assert.equal((await ask('getMemorySessionContext', 'en')).phrases['青云杯'], 'Qingyun Cup');
  const { phrases } = await ask('recallMemoryForSentence', { targetLanguage: 'en', sourceText: '这是青云杯' });
  assert.deepEqual(phrases, { 青云杯: 'Qingyun Cup' });
});

test('an export from one user-data folder is imported into another, and reaches its sessions', async (t) => {
  const [first, second] = [await startedHost(t), await startedHost(t)];
  await first.ask('upsertMemory', term('青云杯', 'Qingyun Cup'));
  await first.ask('createMemoryCandidate', term('杯盖', 'lid'));
  // No file has been chosen yet, so the export ends as cancelled, which is a normal answer and not
  // an error.
  assert.deepEqual(await first.ask('exportMemory'), { canceled: true });
  first.platform.dialogs.chosenFile = second.platform.dialogs.chosenFile = join(temporaryFolder(t), '备份.json');
  await first.ask('exportMemory');

  // The saved term and the candidate are counted apart, and only the saved one becomes active.
  assert.partialDeepStrictEqual(await second.ask('importMemory'), { imported: 1, candidates: 1, replaced: 0 });
  assert.equal((await second.ask('getBootstrap')).memory.summary.active, 1);
  const { phrases } = await second.ask('getMemorySessionContext', 'en');
  assert.partialDeepStrictEqual(phrases, { 青云杯: 'Qingyun Cup', 家人们: 'Everyone' });
});

test('an import refuses GBK, a huge file, and a session that started while its dialog was open', async (t) => {
  const { host, ask, platform } = await startedHost(t);
  const path = (platform.dialogs.chosenFile = join(temporaryFolder(t), 'terms.json'));
  // Written as latin1, the two characters become the bytes B1 AD, which are not valid UTF-8.
  const json = JSON.stringify(fileOf([term('\xb1\xad', 'cup')]));
  writeFileSync(path, json, 'latin1');
  await assert.rejects(ask('importMemory'), { message: '导入文件不是有效 JSON' });
  // Trailing spaces leave the JSON valid, so only the size can be the reason to refuse. The text
  // has 2,097,152 characters, and the two outside ASCII take two bytes each in UTF-8, which puts
  // the file over 2 MiB.
  writeFileSync(path, json.padEnd(2 * 1024 * 1024));
  await assert.rejects(ask('importMemory'), { message: '导入文件超过 2 MB，已拒绝读取' });

  writeFileSync(path, json);
  // The session starts while the dialog is open, so a check made only before the dialog would let
  // this import through.
  t.mock.method(platform.dialogs, 'openFile', async () => {
    host.runtime.start();
    return { canceled: false, filePaths: [path] };
  });
  await assert.rejects(ask('importMemory'), { message: '真实同传运行中不能导入记忆；请先安全停止' });
  // Revision 0 shows that none of the refused imports has changed the memory.
  assert.equal((await ask('getMemory')).revision, 0);
});

test('a host that is killed while it saves terms has lost none that it answered', async (t) => {
  await killWhileSavingTerms(temporaryFolder(t), 2);
});

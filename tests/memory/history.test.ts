// The translation history through the bridge of a whole host, and under kills.
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { killWhileRecording } from '../long/history-kills.ts';
import { sessionHost } from '../session-control/session-host.ts';

test("a session's transcript is exported with both languages, and is unreadable on disk", async (t) => {
  const { ask, start, platform, userData } = await sessionHost(t, 'byok');
  const { id: sessionId, historyAvailable } = await start();
  assert.equal(historyAvailable, true);
  // Both entries have the id `1` and are told apart by their kind. The times are cut down to whole
  // seconds and minutes run past the hour: 3,725,900 ms is 62 minutes and 5.9 seconds, shown as
  // `[62:05]`. The entry that is not final is marked as unfinished.
  const entries = [
    { id: '1', kind: 'source', text: '家人们晚上好', final: true, atMs: 1000 },
    { id: '1', kind: 'translation', text: 'Good evening', final: false, atMs: 3_725_900 },
  ];
  await ask('appendTranslationHistory', { sessionId, entries });
  await ask('stopRuntime');

  const { id } = (await ask('listTranslationHistory'))[0]!;
  // No file has been chosen yet, so the export counts as canceled.
  assert.deepEqual(await ask('exportTranslationHistory', id), { canceled: true });
  const path = (platform.dialogs.chosenFile = join(temporaryFolder(t), '记录.txt'));
  await ask('exportTranslationHistory', id);
  // Only the start time depends on the clock, so it is masked before the whole text is compared.
  assert.equal(
    readFileSync(path, 'utf8').replace(/\d{4}-\d\d-\d\d \d\d:\d\d/, 'TIME'),
    '\uFEFF汀帆翻译记录\n开始时间：TIME\n翻译方向：中文 → 英语\n状态：已结束\n\n' +
      '【原文 · 中文】\n[00:01] 家人们晚上好\n\n【译文 · 英语】\n[62:05]（未完成） Good evening\n',
  );
  const files = globSync('translation-history/*/*/*', { cwd: userData });
  assert.equal(files.length, 2);
  for (const file of files) assert.doesNotMatch(readFileSync(join(userData, file), 'utf8'), /晚上好|evening/);
});

// The recorder prints a line only after an append was answered, so each line stands for 50 entries
// that must survive the kill.
test('a recording that is killed is listed as interrupted, with all that was answered as saved', async (t) => {
  await killWhileRecording(temporaryFolder(t), 2);
});

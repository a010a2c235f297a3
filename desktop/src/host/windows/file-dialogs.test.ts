/*
 * Checks the file dialogs against a fake platform that gives one fixed answer and records the
 * proposed save paths. It covers the proposed name and how an answer becomes a path or undefined.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { createFileDialogs } from './file-dialogs.ts';

const request = { title: '导出商品资料', filters: [{ name: '商品资料', extensions: ['json'] }] };

function dialogsAnswering(canceled: boolean, filePath: string) {
  const proposed: string[] = [];
  const files = createFileDialogs({
    platform: {
      lifecycle: { documents: 'documents' },
      dialogs: {
        openFile: async () => ({ canceled, filePaths: [filePath] }),
        async saveFile({ defaultPath }) {
          proposed.push(defaultPath);
          return { canceled, filePath };
        },
      },
    },
    mainWindow: () => null,
    // 07:00 at +08:00 is 23:00 UTC on the day before, so the UTC date is 2026-02-28 and a local
    // date would show.
    now: () => Date.parse('2026-03-01T07:00:00+08:00'),
  });
  return { files, proposed };
}

test('the proposed name lies in the documents folder, and its date is that of UTC', async () => {
  const { files, proposed } = dialogsAnswering(true, '');
  await files.chooseFileToSave({ ...request, fileName: '模板.csv' });
  await files.chooseFileToSave({ ...request, fileName: (date) => `商品-${date}.json` });
  assert.deepEqual(proposed, [join('documents', '模板.csv'), join('documents', '商品-2026-02-28.json')]);
});

// Both dialogs must agree on each row: a cancelled dialog gives undefined even with a path, and so
// does an empty path.
for (const [canceled, filePath, chosen] of [
  [false, 'a.json', 'a.json'],
  [true, 'a.json', undefined],
  [false, '', undefined],
] as const)
  test(`a dialog that answers ${JSON.stringify({ canceled, filePath })} gives ${chosen}`, async () => {
    const { files } = dialogsAnswering(canceled, filePath);
    assert.equal(await files.chooseFileToOpen(request), chosen);
    assert.equal(await files.chooseFileToSave({ ...request, fileName: 'b.json' }), chosen);
  });

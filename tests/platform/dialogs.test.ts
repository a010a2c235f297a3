// The Chromium platform's dialogs, answered as a user would.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { startDesktop } from '../harness/desktop.ts';
import { setStage } from './stage.ts';

const desktop = await startDesktop({ after });
const stage = await setStage(desktop);
const { screen } = desktop;
const { dialogs, lifecycle } = stage.platform;

/**
 * An answer is the index of a button, so 0, 1 and 2 tell a pressed button, the default and the
 * cancel apart. The markup in the texts would vanish or take effect if they were inserted as HTML.
 */
const question = {
  kind: 'warning',
  title: '确认地址',
  message: '使用 <b>这个</b> 地址吗？',
  detail: '第一行\n</p><script>第二行',
  buttons: ['使用', '稍后', '取消'],
  defaultButton: 1,
  cancelButton: 2,
} as const;
const choice = { title: '导入术语', filters: [{ name: '术语表', extensions: ['json'] }] };
const existing = join(desktop.folder, '术语.json');
writeFileSync(existing, '{}');

/** Once it would take keys. */
async function focusedDialog() {
  const page = await stage.dialog();
  // The role is the first label of the host name: `main.localhost` gives 'main'.
  const role = new URL(page.url()).hostname.split('.')[0]!;
  // Two kinds of focus are needed. The window must have it to get keys, and an element in the page
  // must have it for Enter to press something.
  await until(
    async () => (await screen.window(role))?.focused && page.evaluate('document.activeElement !== document.body'),
  );
  return { page, role };
}

test('an error box needs no window, and its end is not the end of all windows', async () => {
  let allClosed = false;
  lifecycle.on('allWindowsClosed', () => (allClosed = true));
  const shown = dialogs.showError('会员后台未就绪', '端口被占用');
  // `pressDialogButton` gives the text of the dialog that it answered, so one call both reads and
  // ends it.
  assert.match(await stage.pressDialogButton('确定'), /会员后台未就绪\s+端口被占用/);
  await shown;
  assert.equal(allClosed, false);
});

test('a question shows its texts as they stand and holds the window under it still', async (t) => {
  // Each click adds a '1' to the empty title. The full height makes the corner clicked below part
  // of the element that listens.
  const { window, page } = await stage.open(t, {}, '<html style="height: 100%" onclick="document.title += 1">');
  const corner = { x: window.bounds().x + 5, y: window.bounds().y + 5 };
  window.show();
  const answer = dialogs.ask({ ...question, over: window });
  await focusedDialog();
  // Clicked while the question is open. The title must still be empty afterwards, so the click
  // never reached the page.
  await screen.click(corner);
  assert.match(await stage.pressDialogButton('使用'), /使用 <b>这个<\/b> 地址吗？\s+第一行\n<\/p><script>第二行/);
  assert.deepEqual([await answer, await page.title()], [0, '']);
  // Clicks and then reads the title, over and over, until the window takes clicks again and the
  // title is no longer empty.
  await until(async () => (await screen.click(corner), page.title()));
});

const dismissals = [
  ['Enter presses the default button', () => screen.input('key', 'Return'), 1],
  ['Escape cancels', () => screen.input('key', 'Escape'), 2],
  ['the close button cancels', (role: string) => screen.close(role), 2],
] as const;
for (const [name, act, expected] of dismissals)
  test(name, async () => {
    const answer = dialogs.ask(question);
    const { page, role } = await focusedDialog();
    await act(role);
    assert.equal(await answer, expected);
    // The answer can come before the dialog is gone. Waiting keeps it from being found by the next
    // test.
    await until(() => page.isClosed());
  });

test('the open dialog gives the real path of a picked file, or nothing', async () => {
  const picked = dialogs.openFile(choice);
  const page = await stage.dialog();
  // The wait for the chooser starts before the click, or the event could pass unheard.
  const [picker] = await Promise.all([page.waitForEvent('filechooser'), page.getByText('浏览…').click()]);
  // The dialog may close before Playwright hears that the file is set.
  picker.setFiles(existing).catch(() => {});
  assert.deepEqual(await picked, { canceled: false, filePaths: [existing] });
  await until(() => page.isClosed());

  const cancelled = dialogs.openFile(choice);
  await stage.pressDialogButton('取消');
  assert.deepEqual(await cancelled, { canceled: true, filePaths: [] });
});

test('the save dialog asks before it names a file that exists', async () => {
  const saved = dialogs.saveFile({ ...choice, defaultPath: existing });
  // The default path exists, so saving brings up a second dialog. Cancelling that one returns to
  // the first, which is still unanswered and then takes the new name.
  await stage.pressDialogButton('保存');
  assert.match(await stage.pressDialogButton('取消'), /“术语.json”已经存在/);
  await stage.chooseFile(join(desktop.folder, '新.json'));
  assert.deepEqual(await saved, { canceled: false, filePath: join(desktop.folder, '新.json') });
});

test('an address goes to the default browser as one argument', async () => {
  // A shell would split this at `&` and run `$(id)`. The recorded address must be whole, and the
  // only one: '--help' would be read as an option and is refused beforehand.
  await dialogs.openAddress('https://example.test/download.html?a=1&b=$(id)');
  await assert.rejects(dialogs.openAddress('--help'));
  await until(() => desktop.openedAddresses().length > 0);
  assert.deepEqual(desktop.openedAddresses(), ['https://example.test/download.html?a=1&b=$(id)']);
});

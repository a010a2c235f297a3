// The computer itself misbehaves: its disk fills up, or its clock is set back.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { SALE } from '../live/sale.ts';
import { beginEvening, picture } from './evening.ts';
import { installMovableClock } from './movable-clock.ts';

/** A real file system. Empty, it has more room than the log demands. */
function smallDisk() {
  // The folder is only the mount point. The file system mounted on it covers it, so `rmdirSync`
  // finds it empty again once that is detached.
  const folder = mkdtempSync(join(tmpdir(), 'tingfan-disk-'));
  const ballast = join(folder, 'ballast');
  // The size limit makes the kernel itself refuse writes with ENOSPC, so nothing has to be mocked.
  // The process needs the right to mount.
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=128m', 'tmpfs', folder]);
  after(() => {
    // A plain `umount` fails while some process still has a file open there. The lazy one detaches
    // at once.
    execFileSync('umount', ['--lazy', folder]);
    rmdirSync(folder);
  });
  return {
    userData: join(folder, 'user-data'),
    // One write asks for as much as the whole disk holds, so it must fail, and what did fit stays
    // in the ballast. Appending lets a second call take up space that was freed since. Truncating
    // would first give the old ballast back.
    fill: () =>
      assert.throws(() => writeFileSync(ballast, Buffer.alloc(128 * 2 ** 20), { flag: 'a' }), { code: 'ENOSPC' }),
    // This throws if there is no ballast, so a `fill` has to come before it.
    free: () => rmSync(ballast),
  };
}
const disk = smallDisk();

test('the disk is full: at a save, in mid-sale, at a start, at the next sale, and nothing is lost', async (t) => {
  const launch = { environment: { TINGFAN_USER_DATA: disk.userData } };
  const { seller, shell, launchAgain } = await beginEvening(t, 'qwen', { launch });
  disk.fill();
  await shell.press('设置');
  await shell.press('专用词');
  // The browser still deletes journals of its own, and the save would fit into their place.
  const refilling = setInterval(disk.fill, 50);
  // This covers a failure before the interval is cleared below. A live interval would keep the
  // process running and the disk full.
  t.after(() => clearInterval(refilling));
  await seller.main.getByRole('checkbox', { name: '内置带货常用说法' }).click();
  await shell.sees('磁盘空间不足，这次操作没有完成', 'disk-full-at-save');
  // The refilling must end before `free`, or its next tick would fill the disk again within 50 ms.
  clearInterval(refilling);
  await shell.press('返回');
  disk.free();

  await shell.start();
  await shell.sell(0);
  disk.fill();
  await shell.sell(1);
  await shell.sees('本场翻译记录未能完整保存');
  await shell.sees('磁盘快满或无法写入', 'disk-full-in-sale');
  await shell.press('知道了');
  disk.free();
  // The warning has to vanish by itself once a sentence can be written again.
  await shell.sell(2);
  await shell.noLongerSees('本场翻译记录未能完整保存');
  await shell.stop();
  disk.fill();
  await seller.quit();

  // The test's browser hardly starts on a full disk, so its own files move to another one.
  const [profile, elsewhere] = [join(disk.userData, 'pages'), join(seller.desktop.folder, 'pages')];
  // `mv` also works from one file system to another, where a rename fails.
  execFileSync('mv', [profile, elsewhere]);
  symlinkSync(elsewhere, profile);
  // Moving the profile away has given space back, so the disk is filled once more before the
  // start.
  disk.fill();
  const full = await seller.desktop.launch({ ...launch, standIns: seller.standIns });
  const main = await full.page('main');
  await main.getByText('磁盘快满或无法写入').first().waitFor();
  await main.getByRole('button', { name: '开始翻译' }).waitFor();
  await picture(main, 'disk-full-at-start');
  await full.quit();

  disk.free();
  const next = (await launchAgain()).shell;
  await next.openTranscript();
  // The second of these three was said while the disk was full, so it must have been kept until
  // there was room.
  for (const { translation } of SALE.slice(0, 3)) await next.sees(translation);
  await next.press('汀帆同传');
  disk.fill();
  await next.start();
  await next.sell(3);
  disk.free();
  await next.sell(4);
  await next.noLongerSees('翻译记录未');
  await next.stop();
  await next.openTranscript();
  for (const { translation } of SALE.slice(3, 5)) await next.sees(translation);
});

for (const road of ['platform', 'volcengine'] as const)
  test(`the clock is set back an hour: the sale, its timer and its transcript go on (${road})`, async (t) => {
    // `--import` has Node load the module into the host before the host's own code runs.
    const environment = { NODE_OPTIONS: `--import=${import.meta.resolve('./host-clock.ts')}` };
    const { seller, shell } = await beginEvening(t, road, { launch: { environment }, pageScript: installMovableClock });
    await shell.start();
    await shell.sell(0);
    // The host and the page are separate processes, and each has its clock moved in its own way.
    process.kill(seller.pid, 'SIGUSR2');
    await seller.main.evaluate('setClockBack()');
    await shell.sell(1);
    // This matches 00:10 to 00:59, so a timer that stuck at 00:00 or jumped by an hour would not
    // pass.
    await shell.sees(/^00:[1-5]\d$/, `clock-set-back-${road}`);
    await shell.stop();
    const [record] = await seller.ask('listTranslationHistory');
    // A sale that starts at 20:00:00 and ends 30 seconds later is recorded as ending at 19:00:30,
    // before its start.
    assert.ok(record!.endedAt! < record!.startedAt, 'The host’s clock has not moved');
    await shell.openTranscript();
    await shell.sees(SALE[0]!.translation);
    await shell.sees(SALE[1]!.translation, `clock-set-back-transcript-${road}`);
    await shell.press('汀帆同传');
    await shell.press('返回直播台');
    await shell.start();
    await shell.sell(2);
    assert.deepEqual(seller.takeProblems(), []);
  });

// The application as a process of its own, through real windows: a declined agreement, and a crash.
import assert from 'node:assert/strict';
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import { readLog } from '../../desktop/src/host/testing/started-host.ts';
import { startDesktop } from '../harness/desktop.ts';
import { pressClosingButton } from '../harness/pages.ts';
import { launchAccepted } from '../harness/started-application.ts';

// The tests can run side by side because each starts its own desktop with its own user data.
describe('the life of the application', { concurrency: true }, () => {
  test("declining the agreement leaves only the platform's own files, and is no failure", async (t) => {
    const desktop = await startDesktop(t);
    const application = await desktop.launch();
    const agreement = await application.page('agreement');
    await agreement.getByRole('button', { name: '不同意' }).click();
    await pressClosingButton(agreement, '退出应用');
    // The exit code is awaited before the folder is read, so nothing is still being written.
    assert.equal(await application.exited, 0);
    assert.deepEqual(readdirSync(desktop.userData).sort(), ['instance.lock', 'pages']);
  });

  test('after a kill and a damaged settings file the next start recovers, and reports both', async (t) => {
    const desktop = await startDesktop(t);
    const killed = await launchAccepted(desktop);
    const { settings } = await killed.ask('getBootstrap');
    // Two saves are needed: the second puts 50 into the settings file and leaves 40 as the backup.
    // The recovery below must therefore bring back 40, neither the last value nor a default.
    for (const subtitleFontSize of [40, 50]) await killed.ask('saveSettings', { ...settings, subtitleFontSize });
    // A kill gives the host no chance to mark its end, which the next start reports as
    // `previousRunUnclean`.
    await killed.kill();
    // JSON that breaks off in the middle of a key, like a write that was cut short.
    writeFileSync(join(desktop.userData, 'settings.json'), '{"subtitleFo');

    const next = await launchAccepted(desktop);
    assert.partialDeepStrictEqual(await next.ask('getBootstrap'), {
      previousRunUnclean: true,
      settingsRecovery: { kind: 'backup-restored', performed: true },
      settings: { subtitleFontSize: 40 },
    });
    assert.equal(await next.quit(), 0);
    // The comparison is partial, so the log may hold other entries and further fields.
    assert.partialDeepStrictEqual(readLog(desktop.userData), [
      { type: 'settings.recovered' },
      { type: 'app.ready', detail: { previousRunUnclean: true } },
    ]);
  });
});

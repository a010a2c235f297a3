// The application as a process of its own, through real windows: its first start, a second launch, and a crash.
import assert from 'node:assert/strict';
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { readLog } from '../../desktop/src/host/testing/started-host.ts';
import { startDesktop } from '../harness/desktop.ts';
import { pressClosingButton } from '../harness/pages.ts';
import { launchAccepted } from '../harness/started-application.ts';

describe('the life of the application', { concurrency: true }, () => {
  test("declining the agreement leaves only the platform's own files, and is no failure", async (t) => {
    const desktop = await startDesktop(t);
    const application = await desktop.launch();
    const agreement = await application.page('agreement');
    await agreement.getByRole('button', { name: '不同意' }).click();
    await pressClosingButton(agreement, '退出应用');
    assert.equal(await application.exited, 0);
    assert.deepEqual(readdirSync(desktop.userData).sort(), ['instance.lock', 'pages']);
  });

  test('accepting opens the main window, a second launch brings it back, and closing it quits', async (t) => {
    const desktop = await startDesktop(t);
    const { screen } = desktop;
    const application = await desktop.launch();
    await pressClosingButton(await application.page('agreement'), '同意');
    await application.page('main');

    // Again and again: a window that is still coming to the front undoes it.
    const { id } = await until(() => screen.window('main'));
    await until(async () => (await screen.input('windowminimize', id), (await screen.window('main'))?.minimized));
    assert.equal(await (await desktop.launch()).exited, 0);
    await until(async () => (await screen.window('main'))?.focused);
    assert.deepEqual(
      (await screen.windows()).map(({ role }) => role),
      ['main'],
    );

    await screen.close('main');
    assert.equal(await application.exited, 0);
    assert.ok(readLog(desktop.userData).some(({ type }) => type === 'app.second-instance-blocked'));
  });

  test('after a kill and a damaged settings file the next start recovers, and reports both', async (t) => {
    const desktop = await startDesktop(t);
    const killed = await launchAccepted(desktop);
    const { settings } = await killed.ask('getBootstrap');
    for (const subtitleFontSize of [40, 50]) await killed.ask('saveSettings', { ...settings, subtitleFontSize });
    await killed.kill();
    writeFileSync(join(desktop.userData, 'settings.json'), '{"subtitleFo');

    const next = await launchAccepted(desktop);
    assert.partialDeepStrictEqual(await next.ask('getBootstrap'), {
      previousRunUnclean: true,
      settingsRecovery: { kind: 'backup-restored', performed: true },
      settings: { subtitleFontSize: 40 },
    });
    assert.equal(await next.quit(), 0);
    assert.partialDeepStrictEqual(readLog(desktop.userData), [
      { type: 'settings.recovered' },
      { type: 'app.ready', detail: { previousRunUnclean: true } },
    ]);
  });
});

/*
 * Takes a host through its start on a test platform, from the agreement to the open main window,
 * and checks what the seller, the log, the exit code and the data folder show afterwards.
 * `prepareHost` leaves room to damage files or replace platform functions before `start`, while
 * `startedHost` has already started. Several cases run from tables, one test for each row. Where a
 * folder is handed on to a second host, the first has to quit before, so that its marker and files
 * are complete.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import fs, { existsSync, globSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { startTestStandIns } from '../../../stand-ins/testing/test-stand-ins.ts';
import { readJson, writeJsonAtomic } from '../base/durable-json.ts';
import { temporaryFolder } from '../base/testing/temporary-folder.ts';
import { until } from '../base/testing/until.ts';
import { DEMO_LOGIN } from '../membership/testing/member.ts';
import { ENABLE_FLAG, PATH_PREFIX } from '../qa/modes/packaged-smoke-user-data.ts';
import { privacyRequestKind } from '../shared/host/agreements.ts';
import { prepareHost, startedHost, type TestHostOptions } from './testing/started-host.ts';
import { pageFiles } from './windows/page-files.ts';

/**
 * Starts a host and stops at the agreement window. The start is still pending then, as it waits
 * for the answer, so its promise is handed back inside the object, where `await` does not wait for
 * it.
 */
async function atAgreement(t: TestContext) {
  const run = prepareHost(t, { firstStart: true });
  const started = run.start();
  return { ...run, started, agreement: await until(() => run.platform.window('agreement')) };
}

test('accepting the agreement opens the main window before the agreement closes, so the application stays', async (t) => {
  const { platform, agreement, started, userData, log, quit } = await atAgreement(t);
  assert.deepEqual(readdirSync(userData), []);
  await agreement.request(privacyRequestKind('accept'));
  const host = await started;
  // The start does not wait for the page to load, and the window becomes visible only after that.
  await until(() => platform.window('main')?.visible);
  // Closing the last window ends the application, so `quitting` would be true here had the
  // agreement closed before the main window opened.
  assert.deepEqual([agreement.destroyed, host.quitting], [true, false]);
  await quit();
  // The whole list is compared, in order: an entry added to a plain start or quit has to be added
  // here too. The last one comes from the shutdown.
  assert.deepEqual(
    log().map(({ type }) => type),
    [
      'qwen.model-upgraded',
      'memory.database_ready',
      'product_knowledge.database_ready',
      'membership.local_service',
      'membership.client_initialized',
      'direct.gateway.started',
      'app.ready',
      'public_chat.stopped',
    ],
  );
});

type AtAgreement = Awaited<ReturnType<typeof atAgreement>>;
/**
 * Three ways to leave without accepting. Each ends before `businessInitialized` is set, so the
 * shutdown skips its steps and writes no marker either.
 */
const refusals: [string, (run: AtAgreement) => unknown][] = [
  ['declining', ({ agreement }) => agreement.request(privacyRequestKind('decline'))],
  ['closing the agreement', ({ agreement }) => agreement.close()],
  ['a quit at the agreement', ({ platform }) => platform.lifecycle.quit()],
];
for (const [name, refuse] of refusals)
  test(`${name} writes nothing and is no failure`, async (t) => {
    const run = await atAgreement(t);
    await refuse(run);
    await run.platform.exited;
    // With `exitCode` left undefined, Node ends a process with 0.
    assert.deepEqual([readdirSync(run.userData), run.process.exitCode], [[], undefined]);
  });

test('a second launch brings the agreement to the front', async (t) => {
  const { platform, agreement } = await atAgreement(t);
  await until(() => agreement.visible);
  agreement.hide();
  platform.events.emit('secondLaunch');
  assert.ok(agreement.focused);
});

test('a second launch brings the main window to the front and is logged', async (t) => {
  const { platform, quit, log } = await startedHost(t);
  const main = platform.window('main')!;
  await until(() => main.visible);
  main.hide();
  platform.events.emit('secondLaunch');
  assert.ok(main.focused);
  await quit();
  assert.partialDeepStrictEqual(log(), [{ type: 'app.second-instance-blocked', detail: { outcome: 'passed' } }]);
});

test('a launch while the first process still quits opens the application again afterwards', async (t) => {
  const { host, platform } = await startedHost(t);
  const gateway = host.services.providerGateway!;
  const slow = Promise.withResolvers<void>();
  // Holds the shutdown at its gateway step until `slow` resolves, so that both launches below
  // arrive while the process is still quitting.
  Object.assign(host.services, { providerGateway: { ...gateway, close: () => slow.promise.then(gateway.close) } });
  platform.window('main')!.close();
  platform.events.emit('secondLaunch');
  platform.events.emit('secondLaunch');
  slow.resolve();
  await platform.exited;
  // Two launches came in, but the application may open only once.
  assert.equal(platform.relaunches(), 1);
});

test('the second process leaves its evidence at the first path named, and the data folder alone', async (t) => {
  const evidence = join(temporaryFolder(t), 'probe.json');
  // The first path is in quotes, which must not become part of the file name. The second must be
  // ignored.
  const argv = [`--second-instance-probe="${evidence}"`, `--second-instance-probe=${evidence}.other`];
  const { platform, process, userData } = await startedHost(t, { secondLaunch: true, firstStart: true, argv });
  await platform.exited;
  assert.partialDeepStrictEqual(readJson(evidence, null), { lockAcquired: false, outcome: 'passed' });
  assert.deepEqual([readdirSync(userData), process.exitCode], [[], undefined]);
});

test('the second process fails when its evidence cannot be written', async (t) => {
  // The path leads through this test file as if it were a folder, so nothing can be created there.
  const argv = [`--second-instance-probe=${join(import.meta.filename, 'probe.json')}`];
  const { platform, process } = await startedHost(t, { secondLaunch: true, argv });
  await platform.exited;
  assert.equal(process.exitCode, 1);
});

test('a launch that gets no lock because its folder takes no files says so', async (t) => {
  // A folder below a file can neither be created nor written to, which gives the same result on
  // every system and for every user.
  const userData = join(import.meta.filename, '汀帆同传');
  const { platform, process } = await startedHost(t, { secondLaunch: true, firstStart: true, userData });
  await platform.exited;
  assert.match(platform.dialogs.errors[0]!.message, /^数据文件夹无法写入.*汀帆同传$/);
  assert.equal(process.exitCode, 1);
});

test('a second launch says nothing while the first process runs on a disk that has become full', async (t) => {
  const run = prepareHost(t, { secondLaunch: true });
  // The lock file shows that a first process uses the folder, so the missing lock is not the
  // folder's fault.
  writeFileSync(join(run.userData, 'lockfile'), '');
  // `assert.fail` throws an error with this text, so an attempt to create a trial folder fails as
  // on a full disk.
  t.mock.method(fs, 'mkdtempSync', () => assert.fail('ENOSPC: no space left on device, mkdtemp'));
  await run.start();
  await run.platform.exited;
  assert.deepEqual([run.platform.dialogs.errors, run.process.exitCode], [[], undefined]);
});

/**
 * A second launch speaks only if the marker is unclean, its process is alive and its version
 * differs. `process.pid` is the test's own process and therefore alive, while the one from
 * `spawnSync` has ended by the time the call returns. Without an error box the joined messages are
 * an empty string, which `/^$/` matches.
 */
const runs = {
  'another version runs': [
    { clean: false, pid: process.pid, version: '0.9.0' },
    /^汀帆同传 0\.9\.0 正在运行，所以 1\.0\.0 没有打开/,
  ],
  'the same version runs': [{ clean: false, pid: process.pid, version: '1.0.0' }, /^$/],
  'the first process has yet to mark its run': [{ clean: true, pid: process.pid, version: '0.9.0' }, /^$/],
  'the marker is that of a killed run': [
    { clean: false, pid: spawnSync(process.execPath, ['--version']).pid, version: '0.9.0' },
    /^$/,
  ],
} as const;
for (const [what, [marker, message]] of Object.entries(runs))
  test(`what a second launch tells while ${what}`, async (t) => {
    const run = prepareHost(t, { secondLaunch: true, version: '1.0.0' });
    writeJsonAtomic(join(run.userData, 'run-state.json'), marker);
    await run.start();
    await run.platform.exited;
    assert.match(run.platform.dialogs.errors.map((error) => error.message).join(), message);
  });

test('an incomplete set of blind-test variables stops the start before anything is written', async (t) => {
  // One variable alone makes the set incomplete.
  const env = { MORVIK_H1_EXPECTED_SOURCE_INVENTORY_SHA256: 'a'.repeat(64) };
  const { platform, process, userData } = await startedHost(t, { env, firstStart: true });
  await platform.exited;
  assert.deepEqual(process.printed, ['H1 盲测启动承诺不完整\n']);
  assert.deepEqual([readdirSync(userData), process.exitCode], [[], 1]);
});

test('a main page that cannot be loaded is told to the seller, and ends the application', async (t) => {
  const { platform, process, start } = prepareHost(t);
  rmSync(pageFiles(platform.lifecycle).mainPage);
  await start();
  // `start` has resolved by now, because the load of the main page is watched separately in
  // `endIfMainPageFails`. The failure has to be waited for.
  await until(() => process.exitCode === 1);
  assert.match(platform.dialogs.errors[0]!.message, /^主界面未能打开/);
  await platform.exited;
});

test('an agreement page that cannot be loaded fails the start, and the seller is told', async (t) => {
  const { platform, process, start } = prepareHost(t, { firstStart: true });
  rmSync(pageFiles(platform.lifecycle).agreementPage);
  // Unlike the main page, the agreement is awaited by the start itself, so its failure takes the
  // general advice.
  await start();
  await platform.exited;
  assert.match(platform.dialogs.errors[0]!.message, /^软件未能启动/);
  assert.equal(process.exitCode, 1);
});

test('no box waits for a seller where a release test fails to start', async (t) => {
  const profile = join(temporaryFolder(t), 'test-results/packaged-crash-recovery-1/profile');
  mkdirSync(profile, { recursive: true });
  // The flag and the profile path together give this run a data folder of its own, and
  // `handleStartupFailure` then shows no box.
  const argv = [ENABLE_FLAG, PATH_PREFIX + profile];
  const userData = join(temporaryFolder(t), '汀帆同传');
  const { platform, process, start } = prepareHost(t, { firstStart: true, argv, userData });
  rmSync(pageFiles(platform.lifecycle).agreementPage);
  await start();
  await platform.exited;
  assert.deepEqual([platform.dialogs.errors, process.exitCode], [[], 1]);
});

/**
 * `/./` matches any text, so the second row asks only that the failure was logged with some
 * detail, whatever its wording.
 */
const failures: [string, RegExp, TestHostOptions][] = [
  ['a plain-http membership address', /必须使用 HTTPS/, { env: { MORVIK_MEMBERSHIP_URL: 'http://members.test' } }],
  ['a version of another form', /./, { version: '1.0' }],
];
for (const [name, reason, options] of failures)
  test(`${name} ends the start with 1, with a box in place of the window, and the log tells why`, async (t) => {
    const { platform, process, start, log } = prepareHost(t, options);
    await start();
    await platform.exited;
    assert.deepEqual([process.exitCode, platform.window('main')], [1, undefined]);
    assert.match(platform.dialogs.errors[0]!.message, /^软件未能启动，请重启电脑/);
    assert.match(JSON.stringify(log().find(({ type }) => type === 'app.startup_failed')?.detail), reason);
  });

/**
 * In turn: an empty file, JSON cut off in the middle, two valid JSON values that are no records, a
 * record with a version far ahead, and bytes that are not valid UTF-8. They are written as
 * `latin1`, which turns each character into exactly one byte.
 */
const contents = ['', '{"cut": "of', 'null', '[1]', '{"schemaVersion": 99, "version": 99}', '\0\xff'];
for (const file of [
  'settings.json',
  'run-state.json',
  'provider-endpoint-consents.json',
  'api-connections.json',
  'qwen38-model-migration.json',
])
  test(`starts and serves its record whatever ${file} holds`, async (t) => {
    const { userData, quit } = await startedHost(t);
    await quit();
    // The same folder serves all contents one after another, so every run must quit before the
    // next content is written.
    for (const content of contents) {
      writeFileSync(join(userData, file), content, 'latin1');
      const run = await startedHost(t, { userData });
      // A marker that cannot be read is no proof of a crash, so the seller is not told of one.
      assert.equal((await run.ask('getBootstrap')).previousRunUnclean, false, content);
      await run.quit();
    }
  });

const irreplaceable = [
  ['presenter-profiles-v1.json', 'profiles-damaged'],
  ['credentials.vault.json', 'keys-unreadable'],
  ['product-knowledge-v1.sqlite', 'products-damaged'],
] as const;
// Five of the six contents are tried on the JSON files and four on the database. Each gets a new
// host, so no earlier run has left a record of the file.
for (const [file, code] of irreplaceable)
  test(`a damaged ${file} is set aside and told of, also on a first start`, async (t) => {
    // To SQLite an empty file is a new database.
    for (const content of contents.filter((text) => !text.includes('99') && (text || !file.endsWith('.sqlite')))) {
      const { userData, start, ask, quit } = prepareHost(t);
      writeFileSync(join(userData, file), content, 'latin1');
      await start();
      assert.partialDeepStrictEqual((await ask('getBootstrap')).operationalWarnings, [{ code }], content);
      await quit();
      const [aside] = globSync(`${file}.corrupt-*`, { cwd: userData });
      // Compared byte for byte, as the copy set aside is all that is left to recover from.
      assert.equal(readFileSync(join(userData, aside!), 'latin1'), content);
    }
  });

test('a damaged sign-in is left as it is, and told of until the next one', async (t) => {
  const { membership, close } = await startTestStandIns();
  t.after(close);
  const { userData, start, ask, pushed } = prepareHost(t, { env: { MORVIK_MEMBERSHIP_URL: membership.url } });
  const file = join(userData, 'membership-session.vault.json');
  writeFileSync(file, '{"cut": "of');
  await start();
  assert.partialDeepStrictEqual((await ask('getBootstrap')).operationalWarnings, [{ code: 'sign-in-unreadable' }]);
  // Unlike the files above, this one is neither renamed nor rewritten by the start.
  assert.equal(readFileSync(file, 'utf8'), '{"cut": "of');
  await ask('loginMembership', DEMO_LOGIN);
  assert.deepEqual((await ask('getBootstrap')).operationalWarnings, []);
  // The open page has already shown the warning, so it must be told to take it back. A new record
  // without it would not be enough.
  assert.deepEqual(pushed('onOperationalWarningWithdrawn'), [{ code: 'sign-in-unreadable' }]);
});

test('a history that cannot be listed stops no start', async (t) => {
  const userData = temporaryFolder(t);
  // A file in the place of the folder makes listing it fail.
  writeFileSync(join(userData, 'translation-history'), '');
  assert.equal((await startedHost(t, { userData })).process.exitCode, undefined);
});

test('nothing is missing when a cleaning program has removed the empty folder of a history without records', async (t) => {
  const { userData, quit } = await startedHost(t);
  const history = join(userData, 'translation-history');
  // Created before the quit, because the shutdown notes which files are present for the next start
  // to compare. A folder that holds no records must not count among them.
  mkdirSync(join(history, 'account'), { recursive: true });
  await quit();
  rmSync(history, { recursive: true });
  assert.deepEqual((await (await startedHost(t, { userData })).ask('getBootstrap')).operationalWarnings, []);
});

test('a full disk stops no start, and a save names it', async (t) => {
  const { start, ask } = prepareHost(t);
  // Replaced only after `prepareHost`, so that the preparation itself can still write. From here
  // on each `fs.writeFileSync` throws.
  t.mock.method(fs, 'writeFileSync', () => assert.fail('ENOSPC: no space left on device, write'));
  await start();
  const { settings } = await ask('getBootstrap');
  // The start swallowed the same error, but a save has to pass it on, or the seller would believe
  // the settings were kept.
  await assert.rejects(ask('saveSettings', settings), /^Error: ENOSPC/);
});

test('a failed start names the file, also where the log takes out its whole path', async (t) => {
  const { platform, start, log } = prepareHost(t);
  const path = 'C:\\Users\\王\\AppData\\gateway.json';
  platform.windows.create = () => {
    // Built like an error from Node's file functions, with the path both in the message and as a
    // property. `failedFile` reads only the property and keeps its last part, `gateway.json`.
    throw Object.assign(new Error(`EPERM: operation not permitted, open '${path}'`), { path });
  };
  await start();
  await platform.exited;
  assert.match(platform.dialogs.errors[0]!.message, /出错的文件：gateway\.json$/);
  assert.partialDeepStrictEqual(log().find(({ type }) => type === 'app.startup_failed')?.detail, {
    file: 'gateway.json',
  });
});

test('a fresh installation tells the page its defaults', async (t) => {
  // Without a settings file, the proxy address from the environment becomes the default.
  const env = { MORVIK_PROXY_URL: 'https://proxy.test' };
  const { ask, userData } = await startedHost(t, { argv: ['--supported'], env });
  const record = await ask('getBootstrap');
  // The counts pin the size of the record: a field added or removed has to be counted here as
  // well.
  assert.equal(Object.keys(record).length, 34);
  assert.equal(Object.keys(record.capabilityBoundary).length, 37);
  assert.partialDeepStrictEqual(record, {
    supportModeAllowed: false,
    settings: { apiSource: 'platform', proxyBaseUrl: 'https://proxy.test' },
    settingsRecovery: { kind: 'missing', performed: false },
    previousRunUnclean: false,
    membership: { configured: true, authenticated: false },
    apiConnections: { selection: { unifiedConnectionId: null }, resolved: { voiceConnectionId: null } },
  });
  // Reading the defaults must not save them, or the next start would no longer find the settings
  // missing.
  assert.equal(existsSync(join(userData, 'settings.json')), false);
  // `--supported` above begins with the real switch but must not set it, so the argument has to
  // match as a whole.
  assert.equal((await (await startedHost(t, { argv: ['--support'] })).ask('getBootstrap')).supportModeAllowed, true);
});

test('the pages reach the gateway and the proxy of the moment, and nothing else', async (t) => {
  const { ask, platform } = await startedHost(t);
  const { directGateway, settings } = await ask('getBootstrap');
  // Asks the rules anew on each call, so the same three addresses can be tried before and after
  // the save.
  const reachable = () =>
    [directGateway.baseUrl, 'https://proxy.test/a', 'https://other.test'].map((address) =>
      platform.rules.get('')!.allowRequest(address),
    );
  assert.deepEqual(reachable(), [true, false, false]);
  await ask('saveSettings', { ...settings, proxyBaseUrl: 'https://proxy.test' });
  // The new proxy is allowed without a restart, and the third address stays closed.
  assert.deepEqual(reachable(), [true, true, false]);
});

test('an uncaught exception is logged', async (t) => {
  const { process, quit, log } = await startedHost(t);
  // Node emits this event before an uncaught exception ends the process. Emitting it by hand tests
  // the logging without a crash.
  process.emit('uncaughtExceptionMonitor', new RangeError('too far'));
  await quit();
  assert.partialDeepStrictEqual(log(), [
    { type: 'process.uncaught_exception', detail: { name: 'RangeError', message: 'too far' } },
  ]);
});

test('a failed start prints its whole reason, with paths but without secrets', async (t) => {
  const { platform, process, start } = prepareHost(t);
  platform.lifecycle.ready = () =>
    Promise.reject(new Error('The browser /usr/bin/b did not start: no display token=abc'));
  await start();
  // The path is kept here, although the log would take it out: whoever ran the command needs it.
  // Only the token's value is replaced.
  assert.deepEqual(process.printed, ['The browser /usr/bin/b did not start: no display token=[REDACTED]\n']);
});

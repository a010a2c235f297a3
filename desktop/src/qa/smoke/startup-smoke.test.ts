// The pages are scripted here; `tests/release` runs the smoke against the real ones.
import assert from 'node:assert/strict';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { until } from '../../base/testing/until.ts';
import { prepareHost, startedHost } from '../../host/testing/started-host.ts';
import { pageFiles } from '../../host/windows/page-files.ts';
import { asRecord } from '../../shared/values.ts';
import { readRecord, skipShortPauses } from '../testing/mode-hosts.ts';

/** What a seller would find at the next start. */
async function sellersData(t: TestContext, userData: string) {
  // Starts a host on the folder, asks for its bootstrap data as a page would, and quits before
  // returning, so that the next host finds the folder free.
  const { ask, quit } = await startedHost(t, { userData });
  const { settings, memory, presenterProfiles } = await ask('getBootstrap');
  await quit();
  // The update check runs beside the smoke, as in any start.
  return {
    settings: { ...settings, updateLastCheckedAt: 0 },
    memoryEnabled: memory.enabled,
    terms: memory.entries,
    profiles: presenterProfiles.profiles,
  };
}

/**
 * Fills a folder with values that the smoke has to change and put back: another provider, a term,
 * a profile and a memory that is switched off.
 */
async function usedFolder(t: TestContext): Promise<string> {
  const { host, userData, quit } = await startedHost(t);
  const { settings, memoryStore, presenterProfileStore } = host.services;
  // A size of 35 makes testSettingsFrom choose 36, so settings that were not restored would show
  // up in the comparison.
  const saved = settings!.saveSettings({ ...settings!.current(), provider: 'volcengine', subtitleFontSize: 35 });
  presenterProfileStore!.save({ name: '晚场', settings: saved });
  memoryStore!.upsert({ sourceText: '保温杯', targetText: 'thermos', targetLanguage: 'en' });
  // With the memory off, the smoke must switch it on for its trial and off again afterwards.
  memoryStore!.setEnabled(false);
  await quit();
  return userData;
}

/**
 * Starts a host with the smoke's switches and scripted pages. `new-folder` does not exist yet, so
 * the run has to create it for its output.
 */
async function startSmoke(t: TestContext, { holdMs = 0, userData = temporaryFolder(t) } = {}) {
  const evidencePath = join(temporaryFolder(t), 'new-folder', 'smoke.json');
  const run = prepareHost(t, { userData, argv: [`--smoke-test=${evidencePath}`, `--smoke-hold-ms=${holdMs}`] });
  // The pauses between page readings pass without the test's help, while a hold waits until the
  // test advances the clock.
  skipShortPauses(run.clock);
  const { services } = await run.start();
  const main = run.platform.window('main')!;
  // Just the two fields that readProductUi waits for, so its first reading is enough, but too few
  // for the product conditions.
  main.answerScript = () => ({ windowStarted: true, presenterStyle: 'gentle' });
  // The background script gets two transparent colours joined as the real script joins them. Other
  // scripts, such as the one for the start mark, get true.
  run.platform.window('overlay')!.answerScript = (script) =>
    script.includes('getComputedStyle') ? 'rgba(0, 0, 0, 0)|rgba(0, 0, 0, 0)' : true;
  return {
    ...run,
    services,
    main,
    // The log is copied immediately before the hold begins, so the copy's existence tells that the
    // run has reached that point.
    holding: () => until(() => existsSync(`${evidencePath}.exported-log.jsonl`)),
    // The record is read only after the platform has exited, when the run has written it.
    evidence: () => run.platform.exited.then(() => readRecord(evidencePath)),
  };
}

type Smoke = Awaited<ReturnType<typeof startSmoke>>;

/**
 * Turns the record of checks into the names of those that did not pass.
 */
const failedChecks = async ({ evidence }: Smoke) =>
  Object.entries(asRecord((await evidence()).checks)).flatMap(([name, passed]) => (passed ? [] : [name]));

test("tries every service on a seller's folder and leaves it as it was; a page without its controls fails", async (t) => {
  const userData = await usedFolder(t);
  const before = await sellersData(t, userData);
  const smoke = await startSmoke(t, { userData });
  // The scripted page lacks the product's controls, so this one check fails. That the list holds
  // no other name shows that the services passed.
  assert.deepEqual(await failedChecks(smoke), ['unifiedProductIdentity']);
  assert.equal((await smoke.evidence()).outcome, 'failed');
  assert.equal(smoke.process.exitCode, 1);
  assert.equal(smoke.main.visible, false);
  // Compares the folder as a later start reads it, which also shows that the restored state
  // reached the disk.
  assert.deepEqual(await sellersData(t, userData), before);
});

test('neither a second launch nor an activation shows the hidden window', async (t) => {
  // The clock is never advanced here, so the run is still holding when the events arrive.
  const { platform, main, holding } = await startSmoke(t, { holdMs: 15_000 });
  await holding();
  platform.events.emit('secondLaunch');
  platform.events.emit('activated');
  assert.equal(main.visible, false);
});

test('reads a slow page again until it shows the style, but not for ever', async (t) => {
  // In the first case the first four answers say "natural" and the fifth says "gentle". In the
  // second the style never comes, so the reading limit ends the loop and the last answer is the
  // result.
  for (const [drawnAtReading, presenterStyle] of [
    [5, 'gentle'],
    [Infinity, 'natural'],
  ] as const) {
    const { main, evidence } = await startSmoke(t);
    let readings = 0;
    const read = (style: string) => ({ windowStarted: true, presenterStyle: style });
    main.answerScript = () => read(++readings < drawnAtReading ? 'natural' : 'gentle');
    assert.deepEqual((await evidence()).productUi, read(presenterStyle));
  }
});

for (const secondLaunch of [true, false])
  test(`a hold ${secondLaunch ? 'with' : 'without'} a second launch decides the check of the lock`, async (t) => {
    const smoke = await startSmoke(t, { holdMs: 5000 });
    await smoke.holding();
    // The event has to come before the clock moves on, because the log is read as soon as the hold
    // is over.
    if (secondLaunch) smoke.platform.events.emit('secondLaunch');
    await smoke.clock.advance(5000);
    assert.equal((await failedChecks(smoke)).includes('singleInstanceLock'), !secondLaunch);
  });

/**
 * Resolves when the main page is next given a script. The page's answer is a promise that nobody
 * settles, so the run stays waiting for it.
 */
const asked = ({ main }: Smoke) => new Promise((resolve) => (main.answerScript = () => new Promise(resolve)));
const killPage = ({ main }: Smoke) => main.events.emit('pageGone', { reason: 'oom', exitCode: 1 });
/**
 * Each row holds a test name, the expected error, and the step that disturbs the run.
 */
const interruptions: [string, RegExp, (smoke: Smoke) => unknown][] = [
  ['a page that dies', /页面进程已退出/, (smoke) => asked(smoke).then(() => killPage(smoke))],
  [
    'a page that dies during the hold',
    /页面进程已退出/,
    async (smoke) => {
      await smoke.holding();
      // The page dies before the hold is over. Advancing the clock afterwards must not turn the
      // run into a pass.
      killPage(smoke);
      await smoke.clock.advance(5000);
    },
  ],
  ['a page that hangs', /页面没有响应/, (smoke) => asked(smoke).then(() => smoke.clock.advance(60_000))],
  ['a quit during the hold', /测试结束前退出/, (smoke) => smoke.holding().then(smoke.quit)],
];
for (const [name, error, interrupt] of interruptions)
  test(`${name} fails the run, and the seller's data is as before`, async (t) => {
    const userData = await usedFolder(t);
    const before = await sellersData(t, userData);
    const smoke = await startSmoke(t, { userData, holdMs: 5000 });
    await interrupt(smoke);
    const evidence = await smoke.evidence();
    assert.match(String(evidence.error), error);
    // The checks enter the evidence together after the last exercise, so an interrupted run still
    // has the empty object it began with.
    assert.deepEqual(evidence.checks, {});
    assert.equal(smoke.process.exitCode, 1);
    assert.deepEqual(await sellersData(t, userData), before);
  });

test('a store that refuses half-way leaves nothing of the run behind', async (t) => {
  const userData = await usedFolder(t);
  const filling = await startedHost(t, { userData });
  const profiles = filling.host.services.presenterProfileStore!;
  // usedFolder has already saved one profile, so counting from 1 fills the store exactly: a
  // maximum of 3 would add two more.
  for (let count = 1; count < profiles.snapshot().maxProfiles; count++)
    profiles.save({ name: `方案${count}`, settings: {} });
  await filling.quit();
  const before = await sellersData(t, userData);
  // The smoke's own profile is now one too many. Its save throws after the settings were changed
  // and the term was tried, so those must be undone on the way out.
  assert.match(String((await (await startSmoke(t, { userData })).evidence()).error), /最多保存/);
  assert.deepEqual(await sellersData(t, userData), before);
});

test('a page that cannot be loaded fails the run', async (t) => {
  const evidencePath = join(temporaryFolder(t), 'smoke.json');
  const { platform, start } = prepareHost(t, { argv: [`--smoke-test=${evidencePath}`] });
  // Deleted after the host is prepared and before it starts, so that loading the overlay fails.
  rmSync(pageFiles(platform.lifecycle).overlayPage);
  await start();
  await platform.exited;
  assert.match(String(readRecord(evidencePath).error), /overlay\.html/);
});

// The acceptance checklist and the A/B observation over the bridge, and through the workbench's hidden card.
import assert from 'node:assert/strict';
import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { inRepository } from '../../desktop/scripts/repository.ts';
import { sha256Digest } from '../../desktop/src/base/digest.ts';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { startedHost } from '../../desktop/src/host/testing/started-host.ts';
import { TEMPLATE_COLUMNS } from '../../desktop/src/qa/ab/ab-csv.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';

/**
 * A file of the repository, so its digest can be computed here and its folder must not show up in
 * an export.
 */
const RECORDING = inRepository('tests/fixtures/speech/welcome.wav');
/**
 * Two rows that form one pair, control and assistant. They differ in the tenth field, 100 against
 * 150, with 10 in the field before it: 100 / 10 = 10 and 150 / 10 = 15, which gives the difference
 * of 5 that the analysis must report.
 */
const ONE_PAIR = 'c,p,control,h,s,o,US,en,10,100,1,1,1,0,0\na,p,assistant,h,s,o,US,en,10,150,1,1,1,0,0\n';

test('an operator records a real recording, exports the checklist, and has a filled A/B template analysed', async (t) => {
  const folder = temporaryFolder(t);
  const { main, chooseFile } = await launchAccepted(await startDesktop(t));
  // Waiting for "attached" and not for "visible" is what lets this work on a card that is never
  // displayed.
  const shows = (selector: string, hasText: string) =>
    main.locator(selector, { hasText }).waitFor({ state: 'attached' });
  // No view displays the card, so its controls get their events directly.
  const press = (id: string) => main.dispatchEvent(`#${id}:enabled`, 'click');
  const enter = (id: string, value: string) =>
    main.locator(`#${id}`).evaluate((field: HTMLInputElement, text) => {
      // Setting a value from a script fires no event, so the change event has to be sent by hand
      // for the page to notice it.
      field.value = text;
      field.dispatchEvent(new Event('change'));
    }, value);
  // Answers one file dialog for each path, in order, and needs at least one path. The last path is
  // the file that gets written. It is read only after the page's message names it, because the
  // press returns before the file is there.
  async function saveWith(button: string, ...paths: string[]): Promise<string> {
    await press(button);
    for (const path of paths) await chooseFile(path);
    await shows('#runtime-message', paths.at(-1)!);
    return readFileSync(paths.at(-1)!, 'utf8');
  }

  await shows('#acceptance-checkpoint-list li.untested', '本地音频路由');
  await enter('acceptance-status-select', 'passed');
  await enter('acceptance-tester', '小王');
  await press('acceptance-evidence-button');
  await chooseFile(RECORDING);
  // The chosen path reaches the field some time after the dialog closes. Saving earlier would send
  // an update without evidence.
  await main.waitForFunction(() => document.querySelector<HTMLInputElement>('#acceptance-evidence-path')!.value);
  await press('acceptance-real-attestation');
  await press('acceptance-save');
  await shows('#runtime-message', '该项已按真实证据记录为通过');
  // After a reload the page has lost its own state, so a passed item can only come from what was
  // stored.
  await main.reload();
  await shows('#acceptance-checkpoint-list li.passed', '本地音频路由');

  const exported = await saveWith('acceptance-export', join(folder, 'acceptance.json'));
  assert.partialDeepStrictEqual(JSON.parse(exported).state.checkpoints.local_audio_route, {
    tester: '小王',
    evidence: { fileName: 'welcome.wav', sha256: sha256Digest(readFileSync(RECORDING)) },
  });
  // The export carries the file's name and digest, but not the folder on the operator's disk.
  assert.equal(exported.includes(dirname(RECORDING)), false);

  const sessions = join(folder, 'sessions.csv');
  assert.equal(Buffer.byteLength(await saveWith('ab-template-button', sessions)), 169);
  // The rows go straight behind the template's header, so the template has to end with a line
  // break.
  appendFileSync(sessions, ONE_PAIR);
  const report = await saveWith('ab-analyze-button', sessions, join(folder, 'report.json'));
  // One pair gives one difference, and it is too little for a conclusion, which the next message
  // says.
  assert.deepEqual(JSON.parse(report).pairedDeltas.averageWatchSeconds.values, [5]);
  await shows('#runtime-message', '结论状态为 INSUFFICIENT_DATA');
});

test('"passed" needs the statement, a real file and the account, and only a stored update is logged', async (t) => {
  const { ask, quit, log, userData, platform } = await startedHost(t);
  // The dialog's answer is set first, then the host is asked to open the dialog.
  async function choose(path: string): Promise<void> {
    platform.dialogs.chosenFile = path;
    await ask('chooseLiveAcceptanceEvidence');
  }
  // A complete update that would be accepted. Each call below overrides only the members that it
  // wants to spoil.
  const update = (difference: object) =>
    ask('updateLiveAcceptanceCheckpoint', {
      checkpointId: 'tiktok_true_push',
      status: 'passed',
      evidencePath: RECORDING,
      tester: '小王',
      attestedRealObservation: true,
      tiktokAccountAvailable: true,
      ...difference,
    });
  // The string 'true' is not the boolean. The path is empty as well, yet the message is about the
  // statement, so that check comes first.
  await assert.rejects(update({ attestedRealObservation: 'true', evidencePath: '' }), /记录通过前必须确认/);
  const remote = String.raw`\\server\share\route.wav`;
  await choose(remote);
  // After the network path was chosen, both are refused: the recording because it has not been
  // chosen yet, the share although it has.
  for (const evidencePath of [RECORDING, remote]) await assert.rejects(update({ evidencePath }), /必须选择当前电脑上/);
  await choose(import.meta.filename);
  await choose(RECORDING);
  // The test's own source was chosen before the recording and still gets past the check for a
  // chosen file, so a later choice does not cancel an earlier one. It then fails by its type,
  // before the unavailable account is looked at.
  await assert.rejects(update({ evidencePath: import.meta.filename, tiktokAccountAvailable: false }), /只接受 MP4/);
  // The number 1 is truthy, but only a real `true` counts as an available account.
  await assert.rejects(update({ tiktokAccountAvailable: 1 }), /TikTok 账号尚未明确可用/);
  // With null there is no id to name, so the message ends right after its colon.
  await assert.rejects(ask('updateLiveAcceptanceCheckpoint', null), /未知验收检查点：$/);
  // None of the refusals above may have created the store's file.
  assert.equal(existsSync(join(userData, 'live-acceptance-v1.json')), false);

  // Both updates run at once, and the counts below show that neither overwrites the other.
  await Promise.all([update({}), update({ checkpointId: 'public_chat_send', status: 'failed' })]);
  const { state, summary } = await ask('getLiveAcceptance', { tiktokAccountAvailable: true });
  assert.deepEqual(summary.counts, { untested: 5, passed: 1, failed: 1, blocked: 0 });
  // The failed item was sent with the recording's path too, but evidence is kept out of its
  // record.
  assert.equal(state.checkpoints.public_chat_send.evidencePath, '');
  await quit();
  // Exactly two entries, so the refused updates left none. The item marked as failed is logged
  // first, although it was requested second.
  assert.deepEqual(
    log().flatMap(({ type, detail }) => (type === 'acceptance.checkpoint_updated' ? [detail] : [])),
    [
      { checkpointId: 'public_chat_send', status: 'failed', realEvidenceRequired: false },
      { checkpointId: 'tiktok_true_push', status: 'passed', realEvidenceRequired: true },
    ],
  );
});

test('a cancelled dialog does nothing, and the A/B file must hold between one byte and 2 MiB', async (t) => {
  const { ask, platform } = await startedHost(t);
  // No file has been set for the dialog yet, which counts as a cancellation.
  assert.deepEqual(await ask('chooseLiveAcceptanceEvidence'), { canceled: true, filePath: '' });
  for (const member of ['exportLiveAcceptance', 'writeAbExperimentTemplate', 'analyzeAbExperiment'] as const)
    assert.deepEqual(await ask(member), { canceled: true });

  const path = join(temporaryFolder(t), 'sessions.csv');
  function analyze(content: string) {
    writeFileSync(path, content);
    platform.dialogs.chosenFile = path;
    return ask('analyzeAbExperiment');
  }
  // Padded with spaces to exactly 2 * 1024 * 1024 = 2,097,152 characters. The spaces follow the
  // last line break, so they must not count as another row.
  const largest = `${TEMPLATE_COLUMNS.join(',')}\n${ONE_PAIR}`.padEnd(2 * 1024 * 1024);
  // The two sizes just outside the range: nothing at all, and one byte above the largest file. The
  // largest itself is then analysed and yields its one pair.
  for (const content of ['', `${largest} `]) await assert.rejects(analyze(content), /必须是小于 2MB 的非空文件/);
  assert.partialDeepStrictEqual(await analyze(largest), { canceled: false, pairCount: 1 });
});

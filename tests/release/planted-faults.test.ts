// Each mode of the packaged build fails when the fault that it exists for is planted.
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { describe, test, type TestContext } from 'node:test';
import { shippedFiles } from '../../desktop/scripts/release/files-step.ts';
import { realApiSmoke, shortSoak, startupSmoke } from '../../desktop/scripts/release/mode-steps.ts';
import { runStep } from '../../desktop/scripts/release/run-steps.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { acceptAgreement } from '../../desktop/src/host/testing/started-host.ts';
import {
  CONTROLLED_CUE_PLANNER_SMOKE_FLAG,
  PACKAGED_CUE_PLANNER_EVIDENCE_FILE,
} from '../../desktop/src/qa/cue-planner/packaged-cue-planner-smoke.ts';
import { isolatedFolder } from '../../desktop/src/qa/testing/mode-hosts.ts';
import { prepareSoak, soakEvidenceIn } from '../../desktop/src/qa/testing/soak-fixture.ts';
import { startDesktop } from '../harness/desktop.ts';
import { alteredBuild, packagedBuild } from '../harness/packaged-build.ts';
import { processesWith } from '../harness/processes.ts';

/**
 * The shape of the profile's path, from which `isolatedFolder` makes the folder and the switches
 * for the launch.
 */
const UI_PROFILE = 'packaged-ui-matrix-1/profiles/a';

/**
 * Launches a build on a profile of its own and returns the running application together with the
 * profile's path. The extra switches come from a function because the path exists only once the
 * folder has been made.
 */
async function launchIsolated(
  t: TestContext,
  executable: string,
  shape: string,
  switchesFor: (profile: string) => string[],
) {
  const desktop = await startDesktop(t);
  const { path: profile, switches } = isolatedFolder(t, shape);
  // Accepted before the launch, so that the agreement window does not stand between the start and
  // the mode under test.
  acceptAgreement(profile);
  return { ...(await desktop.launch({ executable, args: [...switches, ...switchesFor(profile)] })), profile };
}

// At most two of these tests run at a time, as each starts a whole application.
describe('a packaged build with a planted fault', { concurrency: 2 }, () => {
  // One altered build carries all eight faults, which saves seven builds and starts. It works only
  // as long as no fault hides the message of another, so a new one has to leave the others
  // visible.
  test('the start-up smoke names each fault of the pages, and the look at the files each altered one', async (t) => {
    const without = (place: RegExp | string) => (text: string) => text.replace(place, '');
    // Each entry holds the shipped file, the change to its text and the remark that the smoke must
    // make about it. In the replacements `$&` stands for the matched text: a matched function
    // header stays, and the inserted statement becomes the first of its body.
    const plants: [file: string, alter: (text: string) => string, line: string][] = [
      ['pages/index.js', (text) => text.replace(/function mountShellOrTour\(.*\n/, '$&return null;\n'), 'shellShown'],
      ['pages/index.html', without(/ ws:\/\/127\S+/), '主窗口的内容安全策略挡住了翻译连接'],
      [
        'bridges/host-bridge.js',
        (text) => text.replace(/(?=requestMembershipVerification: async)/, 'readFile: async () => "",\n'),
        '主窗口的接口多出 readFile',
      ],
      ['pages/index.css', (text) => text.replaceAll('.tf-shell', '.tf-lost'), '主窗口的界面没有样式'],
      ['pages/overlay.html', without(/<meta http-equiv.*>/), '字幕窗口的内容安全策略缺失或过宽'],
      ['pages/overlay.css', without('margin: 0;'), '字幕窗口没有样式'],
      [
        'pages/overlay.js',
        (text) => text.replace(/function draw\(\w+\) \{/, '$& translationLine.style.maxHeight = "0";'),
        '字幕窗口没有画出字幕',
      ],
      ['pages/startup-privacy-ui.js', () => '', '新用户无法在协议窗口点击“同意”进入应用'],
    ];
    const { folder, environment } = await startDesktop(t);
    // The build takes only the file and its change. The expected remark stays here for the loop
    // below.
    const executable = await alteredBuild(
      t,
      plants.map(([file, alter]) => [file, alter]),
    );
    // Both steps get the same candidate, so the smoke judges how the altered pages behave and the
    // other step compares the same files with their sources.
    const candidate = { executable, workFolder: folder, environment };
    const smoke = await runStep(startupSmoke, candidate);
    const files = await runStep(shippedFiles(executable), candidate);
    assert.deepEqual([smoke.result, files.result], ['FAILED', 'FAILED']);
    // Every fault has to be reported twice, by its effect in the smoke and by its path in the look
    // at the files. The result "FAILED" alone would not do, since one noticed fault is enough for
    // it.
    for (const [file, , line] of plants) {
      // The message prints all remarks, because a changed wording and an unnoticed fault look
      // alike otherwise.
      assert.ok(smoke.remarks.join('\n').includes(line), `${line} is missing in ${smoke.remarks.join('\n')}`);
      assert.ok(files.remarks.join('\n').includes(`another source: desktop/build/${file}`), file);
    }
  });

  test('the soak misses a queue that never plays', async (t) => {
    const { folder, environment } = await startDesktop(t);
    // The method returns null at once, as if nothing were waiting, so sentences can still enter
    // the queue but never leave it for the voice.
    const executable = await alteredBuild(t, [
      ['pages/index.js', (script) => script.replace(/^ +dequeueForSynthesis\(\) \{\n/m, '$&return null;\n')],
    ]);
    const { result, remarks } = await runStep(shortSoak, { executable, workFolder: folder, environment });
    assert.equal(result, 'FAILED');
    // The check is asked for by name, as the soak could fail for another reason too.
    assert.match(remarks.join(), /failed checks: .*waitingSentencesPlayed/);
  });

  test('the real-API smoke misses the fixed translation of a term that was heard', async (t) => {
    const { folder, environment } = await startDesktop(t);
    // The build is unaltered here. The fault lies in the expectation: the step is told to look for
    // "broadcast room" as the translation of 直播间, which the result does not contain.
    const candidate = { executable: await packagedBuild(t), workFolder: folder, environment };
    const { result, remarks } = await runStep(realApiSmoke(['直播间', 'broadcast room']), candidate);
    assert.equal(result, 'FAILED');
    assert.match(remarks.join(), /千问结果未包含固定译法/);
  });

  test('a planner that drops a word leaves no evidence', async (t) => {
    // The pattern captures the name of the function's first parameter, and the inserted line
    // assigns to it. Whatever that name is in the built script, the planner then works on a text
    // without "deliberately ", while the check still knows the full input.
    const executable = await alteredBuild(t, [
      [
        'pages/index.js',
        (script) =>
          script.replace(/function planSynchronizedCues\((\w+),.*\n/, '$&$1 = $1.replace("deliberately ", "");\n'),
      ],
    ]);
    const { page, profile, quit } = await launchIsolated(t, executable, UI_PROFILE, () => [
      CONTROLLED_CUE_PLANNER_SMOKE_FLAG,
    ]);
    const main = await page('main');
    // The alert marks the end of the failed run. Reading the console earlier could miss the
    // message.
    await main.getByRole('alert').filter({ hasText: '暂时无法准备' }).waitFor();
    const messages = await main.consoleMessages();
    // The message names the one case whose text has lost the word.
    assert.match(
      messages.map((message) => message.text()).join(),
      /plan-english-bilingual-18 的短字幕无法无损重组原输入/,
    );
    // The application is gone before the file is looked for, so it cannot write the evidence
    // afterwards.
    await quit();
    assert.equal(existsSync(join(profile, PACKAGED_CUE_PLANNER_EVIDENCE_FILE)), false);
  });

  test('a soak whose page is killed ends with 1, without evidence, and leaves no process', async (t) => {
    // The soak is prepared in the profile before the launch, and its switches are added to those
    // of the isolated folder.
    const { page, exited, profile } = await launchIsolated(
      t,
      await packagedBuild(t),
      'candidate-soak-1/profile',
      (path) => prepareSoak(path, 600_000),
    );
    const main = await page('main');
    // A session of the DevTools protocol, because crashing a page is a command of that protocol.
    const session = await main.context().newCDPSession(main);
    // The page does not live to answer.
    session.send('Page.crash').catch(() => {});
    // The exit is awaited without a call to quit: the application has to end by itself once its
    // page is dead.
    assert.equal(await exited, 1);
    assert.equal(existsSync(soakEvidenceIn(profile)), false);
    // Child processes may outlive the main one for a moment, so this waits for them and does not
    // check just once.
    await until(() => processesWith(profile).length === 0);
  });
});

/*
 * Drives the operator's tools in a real page while the test plays the host. A held host call stays
 * open until the test resolves or rejects it, which makes the states in between visible; a
 * prepared answer replies at once. The tests then check both sides: what the page shows, and which
 * requests reached the host. They cover the problem report across a sign-out, the rules for
 * passing an acceptance checkpoint, and the file exports with their cancelled dialogs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LiveAcceptanceSnapshot, LiveAcceptanceStatus } from '../../../src/shared/qa/live-acceptance.ts';
import { windowTests } from '../../startup/testing/window-tests.ts';
import { SIGNED_OUT } from '../../state/testing/sample-membership.ts';

const openWindow = windowTests(import.meta);

test('a report under way is not sent twice, and its late answer does not reach the next account', async (t) => {
  const { page, host, parts, has, press } = await openWindow(t);
  // Keeps the first report on its way until the rejection further down.
  const submitting = host.hold('submitSupportReport');
  const submit = () => parts.evaluate(({ panels }) => panels.submitSupportReportFromWorkbench());
  // Not awaited here, since its answer comes only later in this test.
  const first = submit();
  await has('#submit-support-report-button:disabled');
  // Returns at once because the submit button is disabled. The count of one call at the end
  // depends on this.
  await submit();
  // The sign-out ends the page context that the first report captured, and frees the button while
  // that report is still open.
  await host.push('onMembershipEvent', { kind: 'logged-out', state: SIGNED_OUT, at: '', detail: {} });
  await has('#submit-support-report-button:enabled');
  // The failure arrives after the sign-out. It must not be drawn, so the notice stays hidden and
  // empty.
  submitting.reject(new Error('网络中断'));
  await first;
  await has('#support-report-notice[hidden] #support-report-status:empty');

  // Signed out, the press stops before the host is called and offers only the export: the retry
  // button belongs to the error state.
  await press('submit-support-report-button');
  await has('#support-report-status', '请先登录会员账号再提交');
  assert.deepEqual(await page.locator('#support-report-notice button:not([hidden])').allTextContents(), ['导出到本机']);
  assert.equal(host.calls('submitSupportReport').length, 1);
  host.answer({ exportSupportReport: () => ({ canceled: false, filePath: 'D:\\报告.json' }) });
  await press('support-report-export-fallback');
  await has('#member-message.success', '问题报告已导出：D:\\报告.json。');
});

/** Two of the seven checkpoints, with the fields that the card reads. The second needs an account, and has passed. */
function checklist(tiktokAccountAvailable: boolean, local: LiveAcceptanceStatus = 'untested'): LiveAcceptanceSnapshot {
  // Enough for filling the form, which reads these two fields and the status. The attestation is
  // absent, so the statement box starts clear.
  const stored = { tester: '', evidencePath: '' };
  const snapshot = {
    state: {
      checkpoints: {
        local_audio_route: { ...stored, status: local },
        tiktok_true_push: { ...stored, status: 'passed' },
      },
    },
    recovery: { performed: false, warnings: [] },
    summary: {
      tiktokAccountAvailable,
      checkpoints: [
        { id: 'local_audio_route', label: '路由', status: local, requiresTikTokAccount: false, accountBlocked: false },
        {
          id: 'tiktok_true_push',
          label: '推流',
          status: tiktokAccountAvailable ? 'passed' : 'blocked',
          requiresTikTokAccount: true,
          accountBlocked: !tiktokAccountAvailable,
        },
      ],
    },
  };
  // The object lacks most checkpoints, so it has to be cast by way of unknown.
  return snapshot as unknown as LiveAcceptanceSnapshot;
}

test('a checkpoint passes only with its account, a tester, evidence and the statement', async (t) => {
  const { page, host, parts, has, showWorkbench } = await openWindow(t);
  await showWorkbench();
  // No view displays the card, so the test takes it out of its section.
  await parts.evaluate(({ panels, elements }, snapshot) => {
    // Applied before the move. The elements are moved and not copied, so their listeners keep
    // working in the new place.
    panels.applyLiveAcceptance(snapshot);
    document.querySelector('.workbench-main')!.replaceChildren(...elements.acceptanceSummary.parentElement!.children);
  }, checklist(false));
  assert.equal(await page.textContent('#acceptance-summary'), '本机 0/2 · TikTok 等待账号');
  assert.deepEqual(await page.locator('#acceptance-checkpoint-list li').allTextContents(), [
    '路由还没测',
    '推流等账号',
  ]);
  await page.selectOption('#acceptance-checkpoint-select', 'tiktok_true_push');
  // The stored status is "passed", but without the account the form turns it into "blocked".
  assert.equal(await page.inputValue('#acceptance-status-select'), 'blocked');
  await has('#acceptance-status-select [value=passed]:disabled');

  host.answer({
    // Answers by the box that the page sends along, so ticking it is enough to bring the second
    // checkpoint back as passed.
    getLiveAcceptance: ({ tiktokAccountAvailable }) => checklist(tiktokAccountAvailable),
    chooseLiveAcceptanceEvidence: () => ({ canceled: false, filePath: 'D:\\route.wav' }),
    // Echoes the status that was sent, so saving "passed" leads to the text for a passed
    // checkpoint.
    updateLiveAcceptanceCheckpoint: ({ status }) => checklist(true, status),
    analyzeAbExperiment: () => ({
      canceled: false,
      filePath: 'D:\\ab.json',
      pairCount: 4,
      decision: 'INSUFFICIENT_DATA',
    }),
  });
  // The change event loads a new snapshot. The summary moves from waiting for the account to 1/5.
  await page.check('#acceptance-account-available');
  await has('#acceptance-summary', '本机 0/2 · TikTok 1/5');
  assert.equal(await page.inputValue('#acceptance-status-select'), 'passed');
  await page.selectOption('#acceptance-checkpoint-select', 'local_audio_route');
  await page.selectOption('#acceptance-status-select', 'passed');
  // Ticked before the file is chosen, to show that choosing one clears the statement.
  await page.check('#acceptance-real-attestation');
  await page.click('#acceptance-evidence-button');
  await has('#acceptance-real-attestation:not(:checked)');
  await page.check('#acceptance-real-attestation');
  // Status, evidence and statement are there. Only the tester is missing, and that alone keeps
  // saving disabled.
  assert.equal(await page.isDisabled('#acceptance-save'), true);
  await page.fill('#acceptance-tester', '小林');
  await page.click('#acceptance-save');
  // Compares only the beginning of the message line, so a text may go on after the part named
  // here.
  const shows = (text: string) =>
    page.waitForFunction(([{ elements }, start]) => elements.message.textContent.startsWith(start), [
      parts,
      text,
    ] as const);
  await shows('该项已按真实证据记录为通过');
  // The first argument of the first save: the values as they stood in the controls.
  assert.deepEqual(host.calls('updateLiveAcceptanceCheckpoint')[0]?.[0], {
    checkpointId: 'local_audio_route',
    status: 'passed',
    evidencePath: 'D:\\route.wav',
    tester: '小林',
    attestedRealObservation: true,
    tiktokAccountAvailable: true,
  });
  await page.click('#ab-analyze-button');
  await shows('A/B 数据已按 4 对场次汇总：D:\\ab.json。结论状态为 INSUFFICIENT_DATA。');
});

/**
 * Each entry holds the button's id, the host member, the arguments it should receive and the start
 * of the success text. The metrics ask for "recent" as no session is live, and the account box is
 * not ticked.
 */
const exportButtons = [
  ['export-metrics-button', 'exportSessionMetrics', ['recent'], '本场脱敏技术指标已导出'],
  ['export-log-button', 'exportLogs', [], '脱敏日志已导出'],
  ['acceptance-export', 'exportLiveAcceptance', [{ tiktokAccountAvailable: false }], '现场验收状态已导出'],
  ['ab-template-button', 'writeAbExperimentTemplate', [], 'A/B 真实场次模板已导出'],
] as const;
test('each export names its file, and says nothing when its dialog is cancelled', async (t) => {
  const { page, host, has, press } = await openWindow(t);
  for (const [button, member, request, text] of exportButtons) {
    // From the second round on, the line still holds the previous export's success, so it is
    // compared with its own earlier text and not with an empty one.
    const before = await page.textContent('#runtime-message');
    const cancelled = host.hold(member);
    await press(button);
    await has(`#${button}:disabled`);
    cancelled.resolve({ canceled: true });
    await has(`#${button}:enabled`);
    assert.equal(await page.textContent('#runtime-message'), before);

    // Resolved before the press, so this second call is answered without a wait.
    host.hold(member).resolve({ canceled: false, filePath: 'D:\\导出.json' });
    await press(button);
    await has('#runtime-message.success', `${text}：D:\\导出.json`);
    // One call for the cancelled dialog and one for the saved file, both with the same arguments.
    assert.deepEqual(host.calls(member), [request, request]);
  }
});

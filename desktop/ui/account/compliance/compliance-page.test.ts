/*
 * Drives the member page in a browser against a scripted host and checks agreements, separate
 * consents, privacy settings and legal texts. `host.answer` replaces what the host replies,
 * `host.hold` keeps a request open until the test resolves it, and `announce` delivers a
 * membership event such as a sign-in. Holding a reply while another account signs in shows that a
 * late answer does not count for the wrong account. Calls that wait for a dialog are started
 * without `await`, so that the test can press its buttons before it looks at the result.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { ERROR_MESSAGES } from '../../../src/shared/membership/membership-errors.ts';
import type { ConsentState, ConsentType } from '../../../src/shared/membership/membership-types.ts';
import { signedIn, SIGNED_OUT } from '../../state/testing/sample-membership.ts';
import type { Answers } from '../../testing/scripted-host.ts';
import { agreements, memberPageTests, refuse } from '../testing/member-page-tests.ts';

const openMemberPage = memberPageTests(import.meta);
/**
 * Needs `exact`: otherwise "同意" would also match "暂不同意" and "同意并开启".
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
/**
 * The headings of the open dialogs; an empty list means that none is open.
 */
const openDialogs = (page: Page) => page.locator('dialog[open] h2').allTextContents();

/** A service that keeps the consents. */
function consentService(...granted: ConsentType[]): Answers {
  const active = new Set(granted);
  // Built anew for each call, so a later read shows what was granted or withdrawn before.
  const state = (): ConsentState => ({
    text_version: 't1',
    consents: Array.from(active, (consent_type) => ({ consent_type, active: true, granted_at: '', revoked_at: null })),
    features: { voice_clone: true },
  });
  return {
    getSeparateConsents: state,
    setSeparateConsent(change) {
      // Picks the method of the set by name: a grant adds the type, a withdrawal deletes it.
      active[change.granted ? 'add' : 'delete'](change.consent_type);
      return state();
    },
  };
}

test('the agreements are checked at start-up, again after a failure, and then once for each account', async (t) => {
  const answers = { getAccountAgreements: refuse(ERROR_MESSAGES.MEMBERSHIP_UNREACHABLE) };
  const { host, window, announce, untilAgreements, settled } = await openMemberPage(t, answers);
  await host.untilCalled('getAccountAgreements');
  await settled();
  // Only a forced check passes its failure on; the one at start-up failed silently.
  const asked = window.evaluate(({ account }) => account.complianceCenter.refreshAgreements(true));
  await assert.rejects(asked, /暂时无法连接会员服务/);
  host.answer({ getAccountAgreements: () => agreements(false) });
  await announce('heartbeat', signedIn());
  await untilAgreements('accepted');
  await announce('heartbeat', signedIn());
  await settled();
  // Three calls: at start-up, the forced one, and the first heartbeat, which asks again because no
  // answer was known. The second heartbeat adds none.
  assert.equal(host.calls('getAccountAgreements').length, 3);
  assert.equal(await window.evaluate(({ account }) => account.membershipAllowsStart()), true);

  const late = host.hold('getAccountAgreements');
  await announce('logged-in', signedIn('second'));
  await host.untilCalled('getAccountAgreements', 4);
  // The third account's own check is held too, so only the second account's late answer could make
  // the start allowed, and it must not.
  host.hold('getAccountAgreements');
  await announce('logged-in', signedIn('third'));
  late.resolve(agreements(false));
  await settled();
  assert.equal(await window.evaluate(({ account }) => account.membershipAllowsStart()), false);
});

test('open agreements are asked for once, again on request, and in the version that the service has', async (t) => {
  const { page, host, window, announce, shows, untilAgreements, savePictures } = await openMemberPage(t, {
    getAccountAgreements: () => agreements(true),
    refreshMembership: () => signedIn(),
    // Refuses the first version, as a service does that has replaced the agreement while the
    // dialog was open.
    acceptAccountAgreements: ([row]) =>
      row?.version === 'v2' ? agreements(false, 'v2') : refuse(ERROR_MESSAGES.AGREEMENT_VERSION_MISMATCH)(),
  });
  await press(page, '暂不同意');
  // After declining, the status is `required`, so a heartbeat must not open the question again.
  await announce('heartbeat', signedIn());
  await untilAgreements('required');
  assert.deepEqual(await openDialogs(page), []);

  await page.click('#member-refresh-button');
  await shows('dialog[open]', '协议更新提示');
  // Changed before the press: the dialog still sends its old rows, is refused, and then lists v2.
  // The second press sends v2 and succeeds.
  host.answer({ getAccountAgreements: () => agreements(true, 'v2') });
  await press(page, '同意');
  await shows('dialog[open] .error', '服务条款已更新');
  await savePictures('agreements-changed');
  await press(page, '同意');
  await untilAgreements('accepted');

  // With nothing left to accept, a forced check opens the list in place of the question.
  host.answer({ getAccountAgreements: () => agreements(false, 'v2') });
  await window.evaluate(({ account }) => account.complianceCenter.refreshAgreements(true));
  assert.deepEqual(await openDialogs(page), ['协议与同意状态']);
  await savePictures('agreements-status');
  await announce('logged-out', SIGNED_OUT);
  assert.deepEqual(await openDialogs(page), []);
});

test('the public chat has its consent only once the service has stored it', async (t) => {
  const service = consentService();
  const { page, host, window, announce, shows, savePictures } = await openMemberPage(t, service);
  const ensure = () => window.evaluate(({ account }) => account.complianceCenter.ensureVodIvezi());

  const declined = ensure();
  await shows('dialog[open]', 'VodIvezi');
  await savePictures('consent-chat');
  // Enter alone must not grant the consent.
  await page.keyboard.press('Enter');
  assert.equal(await declined, false);

  const interrupted = ensure();
  host.answer({ setSeparateConsent: refuse(ERROR_MESSAGES.MEMBERSHIP_UNREACHABLE) });
  await press(page, '同意并开启');
  await shows('dialog[open] .error', '暂时无法连接服务');
  // The failed grant leaves the dialog open. A sign-in of another account then settles the waiting
  // call with false.
  await announce('logged-in', signedIn('second'));
  assert.equal(await interrupted, false);

  host.answer(service);
  const granted = ensure();
  await press(page, '同意并开启');
  assert.equal(await granted, true);
  // Nothing is pressed here: the stored consent answers without a question.
  assert.equal(await ensure(), true);
});

test('the privacy settings change a consent only after its question', async (t) => {
  const { page, host, window, shows, savePictures } = await openMemberPage(t, consentService('vodivezi_channel'));
  await window.evaluate(({ account }) => account.complianceCenter.openPrivacySettings());
  await savePictures('privacy');
  const opening = page.getByLabel('开场语音提示', { exact: true });
  await opening.click();
  await savePictures('consent-opening');
  await press(page, '暂不同意');
  // Declining leaves the prompt switched on and sends nothing.
  assert.equal(await opening.isChecked(), true);
  await opening.click();
  await press(page, '同意并关闭');
  // Switching the prompt on again withdraws the consent, and needs no question.
  await opening.click();

  await press(page, '停用并删除本机凭据');
  await press(page, '取消');
  await press(page, '停用并删除本机凭据');
  await press(page, '确定');
  await shows('.privacy-view', '公屏翻译未开启。');
  await shows('#public-chat-credential-status', '未保存');
  // Two refusals, one at each question, left no call. `flat` unpacks the argument list of each
  // call.
  assert.deepEqual(host.calls('setSeparateConsent').flat(), [
    { consent_type: 'explicit_label_off', granted: true, text_version: 't1' },
    { consent_type: 'explicit_label_off', granted: false, text_version: 't1' },
    { consent_type: 'vodivezi_channel', granted: false, text_version: 't1' },
  ]);
});

test('the privacy view is refused to nobody and to the next account, and takes its dialog with it', async (t) => {
  const { page, host, window, announce } = await openMemberPage(t, consentService(), SIGNED_OUT);
  const create = () => window.evaluateHandle(({ account }) => account.complianceCenter.createPrivacySettingsView());
  await assert.rejects(create(), /请先登录会员账号。/);

  await announce('logged-in', signedIn());
  // A handle, because the view holds an element and a function, which cannot be copied out of the
  // page.
  const view = await create();
  await view.evaluate(({ element }) => document.body.prepend(element));
  await page.getByLabel('开场语音提示').click();
  await view.evaluate((opened) => opened.dispose());
  assert.deepEqual(await openDialogs(page), []);

  const read = host.hold('getSeparateConsents');
  // The expectation is attached before the account changes, so the rejection is never left
  // unhandled.
  const refused = assert.rejects(create(), /登录状态已变化，请重新进入设置。/);
  // The second read, not the third: the attempt while signed out threw before it reached the host.
  await host.untilCalled('getSeparateConsents', 2);
  await announce('logged-in', signedIn('second'));
  read.resolve({ text_version: 't1', consents: [], features: { voice_clone: false } });
  await refused;
});

test('the voice clone is chosen for one session of one account, after its consent', async (t) => {
  const { page, ui, savePictures } = await openMemberPage(t, consentService());
  // Builds a center of its own in the page, because the test has to change the account and model
  // that its ports read.
  const rig = await ui.evaluateHandle(async ({ createComplianceCenter, bridge }) => {
    const facts = { account: 'first', model: { id: 'model', label: '阿里云百炼' } };
    const silent = { agreementState() {}, chatWithdrawn() {} };
    const readers = { account: () => facts.account, voiceCloneModel: () => facts.model };
    const center = createComplianceCenter({ host: bridge, ...silent, ...readers });
    // A new center starts signed out. Without this call, `openPrivacySettings` would throw.
    center.reset();
    await center.openPrivacySettings();
    return { center, facts };
  });
  const requested = () => rig.evaluate(({ center }) => center.voiceCloneRequested());
  async function chooseAndAgree(): Promise<void> {
    await page.getByLabel('下一场使用我的声音').click();
    // The click only opens the question; the choice counts once the consent is granted.
    assert.equal(await requested(), false);
    await savePictures('consent-voice');
    await press(page, '同意并开启');
    await page.waitForFunction(({ center }) => center.voiceCloneRequested(), rig);
  }
  await chooseAndAgree();
  await savePictures('privacy-voice');
  await press(page, '撤回声音复刻同意');
  // Withdrawing the consent also drops the choice.
  assert.equal(await requested(), false);
  await page.getByText('撤回声音复刻同意').waitFor({ state: 'hidden' });
  await chooseAndAgree();
  // `reset` compares accounts, so the choice goes only because `facts.account` has changed first.
  await rig.evaluate(({ center, facts }) => {
    facts.account = 'second';
    center.reset();
  });
  assert.equal(await requested(), false);
});

test('a legal text opens once and only as text, also signed out; one that cannot be read says so', async (t) => {
  const links = [{ label: '官方网站', url: 'https://example.com/about' }];
  const resource = { title: '别的标题', paragraphs: ['<img src=x> 是文字。'], links };
  const { page, host, window, savePictures } = await openMemberPage(
    t,
    { getComplianceResource: () => resource },
    SIGNED_OUT,
  );
  // Two calls at once must end in one dialog. Its heading is not the `title` that the host sent.
  await window.evaluate(({ account: { complianceResources: open } }) => Promise.all([open.about(), open.about()]));
  assert.deepEqual(await openDialogs(page), ['关于汀帆同传']);
  // Neither the markup in the paragraph nor the link's address may become an element.
  assert.equal(await page.locator('dialog[open] :is(a, img)').count(), 0);
  await savePictures('about');

  host.answer({ getComplianceResource: refuse('HTTP 500') });
  const failed = window.evaluate(({ account }) => account.complianceResources.about());
  // The seller gets a readable sentence in place of the host's "HTTP 500".
  await assert.rejects(failed, /公示信息暂时无法读取。/);
});

// The membership's bridge members that do more than pass a request on, inside the whole host.
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { readJson } from '../../desktop/src/base/durable-json.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { signedInHost } from '../../desktop/src/host/testing/signed-in-host.ts';
import { DEMO_LOGIN } from '../../desktop/src/membership/testing/member.ts';
import type { BridgeMember } from '../../desktop/src/shared/bridge/bridge-sides.ts';
import { PRIVACY_VERSION } from '../../desktop/src/shared/host/agreements.ts';

/**
 * The plain connection has no address of its own and no recharge address, which several rows and
 * tests below rely on.
 */
const QWEN = { name: '千问', protocolKind: 'qwen-livetranslate-realtime' };
/**
 * Differs from QWEN only in its own socket address, and is used where a save has to pass a dialog
 * before it counts.
 */
const CUSTOM = { ...QWEN, config: { realtimeWsUrl: 'wss://gateway.test/realtime' } };
/**
 * Both values contain the word "planted", which the withdrawal test searches the whole log for, so
 * a replacement has to keep that word.
 */
const CHAT_LOGIN = { apiKey: 'planted-chat-key', sessionCookie: 'sessionid=planted; tt-target-idc=useast' };
const CHANGED = { message: '账号或同传状态已变化，请重新操作。' };

const chatConsent = (granted: boolean) => ({
  consent_type: 'vodivezi_channel',
  granted,
  text_version: PRIVACY_VERSION,
});

async function agreeingMember(t: TestContext) {
  const run = await signedInHost(t);
  // Every dialog is answered with button 1, which agrees. A test that needs a cancel, or something
  // to happen while the dialog is open, puts its own function in this place.
  run.platform.dialogs.answer = () => 1;
  return { ...run, dialogs: run.platform.dialogs, state: run.service.state };
}

test('each refusal has its own text', async (t) => {
  const { ask, dialogs } = await agreeingMember(t);
  // The saved connection is needed by the rows that change its protocol and ask for its missing
  // recharge address.
  const { id } = (await ask('saveApiConnection', QWEN)).connections[0]!;
  // Each row holds a member, its argument and the exact text of the refusal. The name
  // "constructor" is one that plain objects inherit, so a lookup that accepts inherited keys would
  // take it for a provider.
  const refusals: [BridgeMember, unknown, string][] = [
    ['loginMembership', DEMO_LOGIN, '请先退出当前会员账号，再登录其他账号'],
    ['registerMembership', {}, '当前已登录会员账号，无需重复注册'],
    ['resetMembershipPassword', {}, '请先退出当前会员账号，再使用忘记密码'],
    ['openMembershipRegistrationDocument', 'other', '请选择要查看的协议'],
    ['setSeparateConsent', { ...chatConsent(true), consent_type: 'voice_clone' }, '声音复刻需要有效会员资格。'],
    ['uploadMembershipTicketAttachment', { bytes: new Uint8Array() }, '工单图片必须小于等于 5 MB'],
    ['createMembershipOrder', {}, '请先阅读并同意会员与充值服务协议和退款规则'],
    ['openPaymentOrder', { kind: 'MODEL', orderId: 'order-1234' }, '该支付渠道尚未配置，暂时不能生成付款二维码'],
    ['openModelAgreement', 'an older version', '会员与充值服务协议已更新，请重新阅读并同意'],
    ['confirmHostedOpeningPlayed', 'platform-1', '本场翻译已变化，请重新开始。'],
    ['openProviderConsole', 'constructor', '请选择豆包或千问。'],
    [
      'saveApiConnection',
      { ...QWEN, id, protocolKind: 'seed-liveinterpret-2.0-ast-v4' },
      '已保存的连接不能更换协议，请新建连接',
    ],
    ['saveApiConnectionCredentials', { connectionId: crypto.randomUUID() }, '所选 API 连接不存在'],
    ['openApiRecharge', id, '该连接尚未填写充值网址'],
    ['saveCredentials', 'context-text', '请使用本场记忆的独立配置入口'],
    ['removeCredentials', 'context-text', '请使用本场记忆的独立配置入口'],
    ['saveCredentials', 'vodivezi', '请先阅读并完成该功能的单独同意'],
  ];
  // The rows run one after another in a single signed-in host, so no row may change what a later
  // one depends on, such as the sign-in or the saved connection.
  for (const [member, argument, message] of refusals) await assert.rejects(ask(member, argument), { message }, member);
  // Since dialogs would have been agreed to, an empty list shows that no refusal let an address
  // through first.
  assert.deepEqual(dialogs.openedAddresses, []);
});

test('an address opens only after the member has seen its host, and only a web address', async (t) => {
  const { ask, dialogs, service, state } = await agreeingMember(t);
  const { id } = (await ask('saveApiConnection', { ...QWEN, rechargeUrl: 'https://pay.test/top-up' })).connections[0]!;
  assert.deepEqual(await ask('openApiRecharge', id), { opened: true });
  await ask('openMembershipRegistrationDocument', 'privacy');
  await ask('openModelAgreement', PRIVACY_VERSION);
  // From here on the member declines, by whatever index the dialog itself names as its cancel
  // button.
  dialogs.answer = ({ cancelButton }) => cancelButton;
  assert.deepEqual(await ask('openMembershipAgreement'), { opened: false });
  const documents = ['privacy', 'membership'].map((kind) => `${service.url}/api/v1/documents/${kind}`);
  // Four addresses were asked for and three opened: the declined agreement is absent, and the
  // model agreement leads to the membership document.
  assert.deepEqual(dialogs.openedAddresses, ['https://pay.test/top-up', ...documents]);
  // The question shows the host alone, without the path "/top-up".
  assert.equal(dialogs.questions[0]!.detail, '网站：pay.test');

  // The dialog would still be cancelled here, yet the request rejects instead of answering opened:
  // false, so the file: address is turned down while the plans are read.
  const plans = { plans: [], payment_providers: [], agreement_url: 'file:///C:/run.exe', agreement_version: '1' };
  state.next['GET plans'] = { raw: JSON.stringify(plans) };
  await assert.rejects(ask('openMembershipAgreement'), { message: '会员服务返回了无法识别的数据' });
});

test("a save gives the consent to its own connection, and a removal takes that one's key and consent along", async (t) => {
  const { ask, host } = await agreeingMember(t);
  const { credentialVault, endpointConsents } = host.services;
  await ask('saveApiConnection', QWEN);
  // Without an id a save adds a connection, so there are now two of the same protocol.
  const [first, second] = (await ask('saveApiConnection', { ...QWEN, name: '备用' })).connections;
  // Everything but the connection id is held equal, so a difference between two answers can come
  // only from the connection.
  const isAllowed = (connectionId: string) =>
    endpointConsents!.isEndpointConsentGranted({
      provider: 'qwen',
      purpose: 'translation',
      url: CUSTOM.config.realtimeWsUrl,
      connectionId,
    });
  // With an id the save changes the existing connection, and the agreed dialog gives the consent
  // for its new address.
  await ask('saveApiConnection', { ...CUSTOM, id: first!.id });
  await ask('saveApiConnectionCredentials', { connectionId: first!.id, credentials: { apiKey: 'planted-key' } });
  assert.deepEqual([isAllowed(first!.id), isAllowed(second!.id)], [true, false]);

  // The selection moves on to the connection that remains.
  assert.equal((await ask('removeApiConnection', first!.id)).selection.unifiedConnectionId, second!.id);
  assert.equal(isAllowed(first!.id), false);
  assert.equal(await credentialVault!.getConnection(first!.id, first!.protocolKind), null);
});

test('a connection is not saved when the account changed or a session began behind its dialog', async (t) => {
  const { ask, host, dialogs } = await agreeingMember(t);
  for (const disturb of [() => ask('logoutMembership'), () => host.runtime.start()]) {
    // Waits for the disturbance and then agrees, so the save is refused because of the change and
    // not because of the answer.
    dialogs.answer = async () => (await disturb(), 1);
    await assert.rejects(ask('saveApiConnection', CUSTOM), CHANGED);
    // The logout round leaves no account, and the second round needs one to reach its dialog.
    if (!host.accountScope()) await ask('loginMembership', DEMO_LOGIN);
  }
  assert.deepEqual((await ask('getApiConnections')).connections, []);
});

test('the chat login is not saved once a session has begun behind the consent check', async (t) => {
  const { ask, host, state } = await agreeingMember(t);
  // Without this consent the save would already be refused with the text that the first test
  // expects.
  await ask('setSeparateConsent', chatConsent(true));
  // The runtime starts only once the consent request is on the service's list, and the answer to
  // that request is held back until then. The session therefore begins while the save is waiting,
  // not before it.
  const began = until(() => state.requests.includes('GET account/consents') && host.runtime.start());
  state.next['GET account/consents'] = { until: began };
  await assert.rejects(ask('saveCredentials', 'vodivezi', CHAT_LOGIN), CHANGED);
});

test('withdrawing the chat consent switches the chat off and removes its login, even when the service fails', async (t) => {
  const { ask, host, state, quit, log } = await agreeingMember(t);
  await ask('setSeparateConsent', chatConsent(true));
  assert.equal((await ask('saveCredentials', 'vodivezi', CHAT_LOGIN)).configured, true);
  // The chat is switched on first, so that the value false found later is the work of the
  // withdrawal.
  const settings = host.services.settings!.current();
  const saved = await ask('saveSettings', { ...settings, publicChat: { ...settings.publicChat, enabled: true } });
  assert.equal(saved.publicChat.enabled, true);

  state.next['POST account/consents'] = { code: 'SERVICE_UNAVAILABLE', status: 503 };
  await assert.rejects(ask('setSeparateConsent', chatConsent(false)), { message: /^会员服务暂时无法完成请求/ });
  // Reads the file and not the running settings, which shows that the switch was stored although
  // the request failed.
  assert.partialDeepStrictEqual(readJson(host.appDataPath('settings.json'), null), { publicChat: { enabled: false } });
  assert.equal((await ask('getCredentialStatuses')).vodivezi.configured, false);
  await quit();
  // An entry about the saved login proves that the search on the next line has something to find.
  assert.ok(log().some(({ type }) => type === 'credentials.saved'));
  assert.doesNotMatch(JSON.stringify(log()), /planted/);
});

test("the built-in templates step in for the service's, but not for a lost sign-in", async (t) => {
  const { ask, state } = await agreeingMember(t);
  const served = await ask('getClientServiceTemplates');
  state.next['GET client-templates'] = { drop: true };
  // The same templates come back with revision 0, which tells the built-in ones from the service's
  // revision 1.
  assert.deepEqual([served.revision, await ask('getClientServiceTemplates')], [1, { ...served, revision: 0 }]);
  state.next['GET client-templates'] = { code: 'SESSION_EXPIRED' };
  await assert.rejects(ask('getClientServiceTemplates'), { message: '登录已过期，请重新登录' });
  // The expired answer has also signed the member out, so the second request fails with another
  // text.
  await assert.rejects(ask('getClientServiceTemplates'), { message: '请先登录会员账号。' });
});

test('what the window reads of money and legal texts answers, and a refund stands without its refresh', async (t) => {
  const { ask, state } = await agreeingMember(t);
  const lists = [
    (await ask('getMembershipPlans')).plans,
    await ask('listMembershipOrders'),
    await ask('listMembershipRefunds'),
  ];
  assert.deepEqual(lists, [[], [], []]);
  assert.partialDeepStrictEqual(await ask('hostedWallet', 'wallet'), { availableMicro: 0, packages: [] });
  assert.match(JSON.stringify(await ask('getComplianceResource', 'privacyRequest')), /个人信息请求/);

  const refund = {
    id: 'refund-1234',
    order_id: 'order-1234',
    status: 'WITHDRAWN',
    amount_fen: 9900,
    created_at: '2026-11-01',
  };
  state.next['POST refunds/:id/withdraw'] = { raw: JSON.stringify(refund) };
  // The withdrawal itself succeeds and only the status request after it gets no answer. The refund
  // is returned all the same, with a null state and a flag that asks for a refresh.
  state.next['GET membership/status'] = { drop: true };
  assert.partialDeepStrictEqual(await ask('withdrawMembershipRefund', refund.id), {
    refund: { id: refund.id, amountFen: 9900 },
    state: null,
    statusRefreshRequired: true,
  });
});

/*
 * Checks that the client puts up with sparse, unfamiliar or oddly written answers instead of
 * refusing them. Each row names a route, the answer planted there and a client call that requests
 * it. The loop at the end signs in a new member for each row, plants the answer in `state.next`
 * and expects the call not to reject. The tables differ in what they try: members left out or
 * words unknown to the client, amounts written as text, and null or empty values.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DOCUMENT_KINDS } from '../../shared/host/agreements.ts';
import { signedInMember, type Member } from '../testing/member.ts';

/**
 * One row for each known kind and one unknown. `onePerAgreement` wants exactly as many rows as
 * there are known kinds, so this passes only if the unknown row is left out before the count.
 */
const agreements = [...DOCUMENT_KINDS, 'a_new_one'].map((kind) => ({
  kind,
  version: '1',
  document_sha256: 'a'.repeat(64),
}));
/**
 * The category is unknown and there are no messages, attachments or creation time. The `ticket`
 * reader has a substitute for each of these, such as `OTHER` for the category.
 */
const ticket = { id: 'ticket-1', ticket_no: 'T000001', category: 'A_NEW_ONE', status: 'OPEN' };
const order = { id: 'order-0001', status: 'PAID', payment_provider: 'ALIPAY', plan_code: 'ANNUAL', amount_fen: 1 };
const component = { purpose: 'translation', provider: 'qwen', region: 'beijing', model: 'm' };
const components = [{ ...component, items: [{ item: 'a_new_one', price: null }] }];
/**
 * Both halves of the price are text here. The row in `amounts` expects the denominator to arrive
 * as the number 2.
 */
const ITEM_OF_TEXTS = { item: 'audio_input_token', price: { numerator: '3', denominator: '2' } };
const price = { id: 'price-1', route_id: 'route-1', components: [{ purpose: 'a-new-one' }, ...components] };
const translation = { upstream_output_modes: ['audio'], audio_target_languages: ['en'] };
const policy = { mode: 'PUBLIC_BETA', revision: 1 };
/**
 * The second route replaces the components with one whose provider is unknown and which has no
 * items, next to a route with fuller components.
 */
const catalog = {
  available: true,
  routes: [
    { ...price, available: true },
    { ...price, available: true, components: [{ purpose: 'translation', provider: 'a-new-one' }] },
  ],
  direct_price: price,
  capabilities: { qwen: { translation } },
  service_policy: policy,
};
/**
 * In `answers` 300 inactive copies of the second row come before these two. The consent that
 * counts is then the last of 302 rows, behind an active one of unknown type.
 */
const consents = [
  { consent_type: 'a_new_one', active: true },
  { consent_type: 'vodivezi_channel', active: true },
];

/**
 * The calls take methods off the client by destructuring, so those methods must work without
 * `this`.
 */
const answers: [route: string, answer: object, ask: (client: Member['client']) => Promise<unknown>][] = [
  ['GET membership/status', { status: 'A_NEW_ONE' }, ({ refreshStatus }) => refreshStatus()],
  ['GET account/agreements', { required: false, agreements }, ({ compliance }) => compliance.getAgreements()],
  ['GET account/agreements', { required: false }, ({ compliance }) => compliance.assertAgreements()],
  [
    'GET account/consents',
    { text_version: '1', consents: [...Array<object>(300).fill({ ...consents[1], active: false }), ...consents] },
    ({ compliance }) => compliance.assertConsent('vodivezi_channel'),
  ],
  ['GET account/profile', { account_id: 'account-1', phone: '138' }, ({ getProfile }) => getProfile()],
  ['POST support-reports', ticket, ({ submitSupportReport }) => submitSupportReport(() => ({}))],
  ['GET hosted/catalog', catalog, ({ getHostedCatalog }) => getHostedCatalog()],
  ['GET hosted/catalog', { ...catalog, admission: '' }, ({ getHostedCatalog }) => getHostedCatalog()],
  ['GET wallet', { available_micro: 0 }, ({ getWallet }) => getWallet()],
  [
    'POST translation-sessions',
    { id: 'lease-0001' },
    ({ startTranslation }) => startTranslation({ model: 'm', target_language: 'en' }),
  ],
];
/**
 * An `assert` inside a call rejects its promise, so a wrongly converted amount fails the same
 * `doesNotReject` as a refused answer.
 */
const amounts: typeof answers = [
  [
    'GET wallet',
    { available_micro: '-20000' },
    async ({ getWallet }) => assert.equal((await getWallet()).availableMicro, -20_000),
  ],
  ['GET orders/:id', { ...order, amount_fen: '9900' }, ({ getOrder }) => getOrder(order.id)],
  [
    'GET hosted/catalog',
    { ...catalog, direct_price: { ...price, components: [{ ...component, items: [ITEM_OF_TEXTS] }] } },
    async ({ getHostedCatalog }) =>
      assert.equal((await getHostedCatalog()).direct_price?.components[0]?.items[0]?.price.denominator, 2),
  ],
];
/**
 * Null and the empty string both stand for a value that is not there, also where a list or a whole
 * record is expected.
 */
const nothing: typeof answers = [
  ['GET membership/status', { status: null, ends_at: null }, ({ refreshStatus }) => refreshStatus()],
  ['GET account/profile', { account_id: 'account-1', phone: '138', email: '' }, ({ getProfile }) => getProfile()],
  ['GET account/consents', { text_version: '1', consents: null }, ({ compliance }) => compliance.getConsents()],
  [
    'GET account/consents',
    { text_version: '1', consents: [{ ...consents[1], revoked_at: '' }] },
    ({ compliance }) => compliance.assertConsent('vodivezi_channel'),
  ],
  [
    'GET compliance/complaint',
    { paragraphs: ['投诉电话', '', '每天 9 点到 18 点'], links: [{ label: '400 000 0000', url: '' }] },
    ({ compliance }) => compliance.resource('complaint'),
  ],
  ['GET compliance/auto-renew', { paragraphs: [], contract: '' }, ({ compliance }) => compliance.resource('autoRenew')],
  [
    'POST verifications/request',
    { challenge_id: 'challenge-1', retry_after_seconds: '' },
    (client) => client.requestVerification({ target: '13800000000', channel: 'SMS', purpose: 'RESET_PASSWORD' }),
  ],
  [
    'GET notification-preferences',
    { expiry_sms_enabled: null, expiry_email_enabled: false },
    (client) => client.getNotificationPreferences(),
  ],
  [
    'GET hosted/catalog',
    { ...catalog, funding_source: '', direct_price: '' },
    ({ getHostedCatalog }) => getHostedCatalog(),
  ],
  ['GET tickets', { tickets: null }, ({ listTickets }) => listTickets()],
  ['GET refunds', { refunds: null }, ({ listRefunds }) => listRefunds()],
  ['GET orders/:id', { ...order, expires_at: '', qr_content: '' }, ({ getOrder }) => getOrder(order.id)],
];
// The title keeps 120 characters of the answer, because the long list of consents would flood the
// report.
for (const [route, answer, ask] of [...answers, ...amounts, ...nothing])
  test(`${route} may answer only ${JSON.stringify(answer).slice(0, 120)}`, async (t) => {
    const { client, state } = await signedInMember(t);
    // This must follow the sign-in, which requests the agreements itself and would use up an
    // answer planted for that route.
    state.next[route] = { raw: JSON.stringify(answer) };
    await assert.doesNotReject(ask(client));
    // The service removes the entry when it takes it. Without this check, a call that never sent
    // the request would pass as well.
    assert.equal(state.next[route], undefined);
  });

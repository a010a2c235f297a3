/*
 * Drives a membership client through registration, sign-in, account changes, consents and
 * cancellation against a test service. Each test gets its own client from signedOutMember or
 * signedInMember, and some also read or alter the service's state directly. Where a request needs
 * a verification code, verify asks for a challenge and returns fields that are spread into that
 * request. The last test takes the opposite side and shows that bad input is refused before the
 * service records a request.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { VERIFICATION_CODE } from '../../../../stand-ins/membership/state.ts';
import { PRIVACY_VERSION } from '../../shared/host/agreements.ts';
import type { MembershipClient } from '../membership-client.ts';
import { acceptanceOf, DEMO_LOGIN, signedInMember, signedOutMember } from '../testing/member.ts';

async function verify(client: MembershipClient, target: string, purpose: string) {
  const channel = target.includes('@') ? 'EMAIL' : 'SMS';
  const { challengeId } = await client.requestVerification({ target, channel, purpose });
  return { channel, challengeId, verificationCode: VERIFICATION_CODE };
}

test('a member registers with a code, and then signs in', async (t) => {
  const { client } = await signedOutMember(t);
  const phone = '13712345678';
  const agreements = acceptanceOf((await client.getRegistrationPolicy()).documents);
  const request = { phone, password: 'a good one 1', agreements, ...(await verify(client, phone, 'REGISTER')) };
  // The four attempts share one challengeId. The last can succeed only because a refused
  // registration does not use up the challenge.
  await assert.rejects(client.register({ ...request, verificationCode: '000000' }), { code: 'VERIFICATION_INVALID' });
  // The client's reader lets a short password through, so this code is the service's own verdict
  // on its strength.
  await assert.rejects(client.register({ ...request, password: 'short1' }), { code: 'INVALID_PASSWORD' });
  // Leaving out the first agreement is enough for a refusal, even though the remaining rows are
  // accepted and current.
  await assert.rejects(client.register({ ...request, agreements: agreements.slice(1) }), { code: 'INVALID_REQUEST' });
  const { accountId } = await client.register(request);
  assert.equal(client.accountScope(), '');
  // The spaces around the phone number must not matter, and the sign-in must lead to the account
  // just registered.
  assert.equal((await client.login({ identifier: ` ${phone} `, password: request.password })).accountId, accountId);
  // The agreements accepted during registration still count after the sign-in, so the member is
  // not asked for them again.
  await client.compliance.assertAgreements();
});

// The wrapped fetch makes the service look like one with numeric ids, while the service itself
// keeps its text ids. The client then has to register, sign in, open a ticket, place an order and
// translate with such ids.
test('a service may count what it keeps, and name it by numbers', async (t) => {
  const ids: string[] = [];
  // The pattern includes the quotes, so a JSON string becomes a bare JSON number. The first id met
  // becomes 10000000 and the second 10000001, and an id that returns keeps its number through its
  // place in ids.
  const numbered = (text: string) =>
    text.replace(/"([a-z]+-[0-9a-f]{16})"/g, (_, id: string) => {
      if (!ids.includes(id)) ids.push(id);
      return String(10_000_000 + ids.indexOf(id));
    });
  // This is the way back: 10000001 minus 10000000 is 1, which picks ids[1]. The word boundaries
  // keep longer digit runs such as the phone number untouched. No quotes are added, so in a JSON
  // body the client has to send an id as a string.
  const named = (text: string) => text.replace(/\b1000\d{4}\b/g, (number) => ids[Number(number) - 10_000_000]!);
  const { client, state } = await signedOutMember(t, {
    // Ids can occur in the address as well as in the body, so both are translated before the real
    // fetch. The answer's text is translated the other way.
    async fetch(address, init = {}) {
      const body = typeof init.body === 'string' ? named(init.body) : init.body;
      const answer = await fetch(named(address as string), { ...init, body });
      // Passing the old answer as the options carries its status and headers over, so that errors
      // still look like errors to the client.
      return new Response(numbered(await answer.text()), answer);
    },
  });
  const phone = '13712345678';
  const agreements = acceptanceOf((await client.getRegistrationPolicy()).documents);
  await client.register({ phone, password: 'a good one 1', agreements, ...(await verify(client, phone, 'REGISTER')) });
  await client.login({ identifier: phone, password: 'a good one 1' });

  const ticket = await client.createTicket({ category: 'OTHER', body: '字幕窗口找不到了，怎么办' });
  // The ticket is fetched singly by the id that createTicket returned, which shows that a numeric
  // id also survives being put into a path.
  assert.deepEqual(await client.listTickets(), [await client.getTicket(ticket.id)]);
  state.shop.open = true;
  const terms = { paymentProvider: 'WECHAT', agreementVersion: PRIVACY_VERSION, agreementAccepted: true };
  const { order } = await client.createOrder({ ...terms, planCode: 'MONTHLY' });
  assert.equal((await client.getOrder(order.id)).id, order.id);
  await client.startTranslation({ model: 'qwen', target_language: 'en' });
  assert.equal((await client.endTranslation('test')).serverConfirmed, true);
});

test('a bound e-mail address resets the password and signs in', async (t) => {
  const { client } = await signedInMember(t);
  const email = 'seller@shop.test';
  // Binding needs the current password in addition to the code sent to the new address.
  const binding = { email, currentPassword: DEMO_LOGIN.password, ...(await verify(client, email, 'BIND_EMAIL')) };
  assert.equal((await client.bindEmail(binding)).email, email);
  await client.logout();
  // The member is signed out by now. The reset rests on the code sent to the bound address, not on
  // a session.
  await client.resetPassword({
    target: email,
    newPassword: 'new-pass-2',
    ...(await verify(client, email, 'RESET_PASSWORD')),
  });
  // Signing in by e-mail reaches the same account that was signed in at the start, now with the
  // new password.
  assert.equal((await client.login({ identifier: email, password: 'new-pass-2' })).accountId, 'account-demo');
});

test('a submitted cancellation keeps the sign-in, a completed one ends it', async (t) => {
  const { client, clock, state, takeEvents, restart } = await signedInMember(t);
  // Each call asks for a new challenge, so the second attempt does not reuse the code of the
  // first.
  async function cancel() {
    const verified = await verify(client, DEMO_LOGIN.identifier, 'CANCEL_ACCOUNT');
    return client.cancelAccount({ confirmed: true, password: DEMO_LOGIN.password, ...verified });
  }
  // With 1 left in the wallet the cancellation is only submitted, and the member stays signed in.
  // With 0 the same request completes and ends the sign-in.
  state.accounts[0]!.walletMicro = 1;
  const submitted = { cancelled: false, status: 'SUBMITTED', principalRefundOptional: true };
  assert.partialDeepStrictEqual(await cancel(), { authenticated: true, cancellation: submitted });
  state.accounts[0]!.walletMicro = 0;
  clock.tick(60_000);
  assert.partialDeepStrictEqual(await cancel(), { authenticated: false, cancellation: { cancelled: true } });
  // The comparison is exact, so both attempts together may yield just this one event.
  assert.deepEqual(takeEvents(), ['account-cancelled ACCOUNT_CANCELLED']);
  // A client started afresh must not find the old sign-in in storage.
  assert.equal((await restart()).accountScope(), '');
});

test('one notification switch changes without the other', async (t) => {
  const { client } = await signedInMember(t);
  // Only the e-mail switch is sent. The SMS switch must come back as true, not reset because it
  // was left out.
  await client.updateNotificationPreferences({ expiryEmailEnabled: true });
  assert.deepEqual(await client.getNotificationPreferences(), { expirySmsEnabled: true, expiryEmailEnabled: true });
});

test('agreements and consents hold only once they are given', async (t) => {
  const { client } = await signedOutMember(t);
  const { compliance } = client;
  await client.login(DEMO_LOGIN);
  // Signing in works without the agreements. It is this separate check that fails until they are
  // accepted.
  await assert.rejects(compliance.assertAgreements(), { message: '请先阅读并同意会员与充值服务协议和退款规则' });
  const rows = acceptanceOf((await compliance.getAgreements()).agreements);
  // Only the version differs from the valid rows, so the refusal below can have no other cause.
  const outdated = rows.map((row) => ({ ...row, version: 'old' }));
  await assert.rejects(compliance.acceptAgreements(outdated), { code: 'AGREEMENT_VERSION_MISMATCH' });
  assert.equal((await compliance.acceptAgreements(rows)).required, false);

  const consent = { consent_type: 'vodivezi_channel', text_version: (await compliance.getConsents()).text_version };
  await compliance.setConsent({ ...consent, granted: true });
  await compliance.assertConsent('vodivezi_channel');
  // Consent to one feature does not extend to another.
  await assert.rejects(compliance.assertConsent('explicit_label_off'), { message: '请先阅读并完成该功能的单独同意' });
  // Withdrawing uses the same call and text version as granting, and the check that passed before
  // must now fail.
  await compliance.setConsent({ ...consent, granted: false });
  await assert.rejects(compliance.assertConsent('vodivezi_channel'), { code: 'CONSENT_REQUIRED' });
});

test("a page's unsound input never reaches the service", async (t) => {
  const { client, state } = await signedInMember(t);
  const [user] = acceptanceOf((await client.getRegistrationPolicy()).documents);
  // Setting the length empties the array in place and drops the requests made by the setup, so the
  // final check sees only what the calls below cause.
  state.requests.length = 0;
  // The calls start while this list is built, so each must return a rejected promise: one that
  // threw directly would end the test here. The inputs include a ten-digit phone number, ids
  // holding '../' that would alter the request path, one agreement given three times, and
  // 'constructor', a name that plain objects inherit and a careless lookup would find.
  const refused: [Promise<unknown>, string][] = [
    [client.login(null), 'INVALID_REQUEST'],
    [client.requestVerification({ target: '1380000000', channel: 'SMS', purpose: 'REGISTER' }), 'INVALID_REQUEST'],
    [client.requestVerification({ target: 'a@b.test', channel: 'EMAIL', purpose: 'REGISTER' }), 'INVALID_REQUEST'],
    [client.requestVerification({ target: '13800000000', channel: 'SMS', purpose: 'BIND_EMAIL' }), 'INVALID_REQUEST'],
    [
      client.cancelAccount({ password: 'p', channel: 'SMS', challengeId: 'c', verificationCode: '246810' }),
      'INVALID_REQUEST',
    ],
    [client.updateNotificationPreferences({}), 'INVALID_REQUEST'],
    [client.compliance.acceptAgreements([user, user, user]), 'INVALID_REQUEST'],
    [client.compliance.resource('constructor'), 'INVALID_REQUEST'],
    [client.createTicket({ category: 'OTHER', body: '  too short  ' }), 'INVALID_REQUEST'],
    [client.closeTicket('../../account/cancel'), 'TICKET_NOT_FOUND'],
    [client.getTicketAttachment('ticket-1234', '../../../wallet'), 'TICKET_ATTACHMENT_NOT_FOUND'],
    [client.refreshOrder('order-1234?x='), 'ORDER_NOT_FOUND'],
    [client.withdrawRefund(12_345_678), 'REFUND_NOT_FOUND'],
    [
      client.createOrder({ planCode: 'ANNUAL', paymentProvider: 'ALIPAY', agreementVersion: '1' }),
      'AGREEMENT_REQUIRED',
    ],
    [client.hostedWallet('constructor'), 'INVALID_REQUEST'],
    [client.hostedWallet('createOrder'), 'INVALID_REQUEST'],
    [
      client.hostedWallet('createOrder', { amountMicro: 15_000, paymentProvider: 'WECHAT', agreementVersion: '1' }),
      'INVALID_REQUEST',
    ],
    [client.hostedWallet('getOrder', { orderId: '../../account' }), 'INVALID_REQUEST'],
    [client.hostedWallet('requestRefund', { orderId: 'order-1234', amountMicro: 0.5 }), 'INVALID_REQUEST'],
    [client.getPaymentPageAddress({ kind: 'constructor', orderId: 'order-1234' }), 'INVALID_REQUEST'],
    [client.changeAutoRenew({ action: 'create', planCode: 'WEEKLY' }), 'INVALID_REQUEST'],
  ];
  // Handlers are attached to all the promises before anything is awaited, so none of them counts
  // as an unhandled rejection.
  await Promise.all(refused.map(([request, code]) => assert.rejects(request, { code })));
  // An error code alone could also have come from the service. The empty list shows that the
  // client refused by itself.
  assert.deepEqual(state.requests, []);
});

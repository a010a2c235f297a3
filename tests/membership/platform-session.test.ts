import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { test, type TestContext } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { OFFLINE_GRACE_MS } from '../../desktop/src/membership/lease.ts';
import { DIAL_SPACING_MS } from '../../desktop/src/membership/platform-route/bound-session.ts';
import { REPORT_PATIENCE_MS } from '../../desktop/src/membership/platform-route/client.ts';
import { READY_WITHIN_MS } from '../../desktop/src/membership/platform-route/direct-connection.ts';
import { SETTLE_AGAIN_MS } from '../../desktop/src/membership/platform-route/platform-sessions.ts';
import { DEMO_LOGIN } from '../../desktop/src/membership/testing/member.ts';
import type { QwenUsage } from '../../desktop/src/shared/providers/realtime-events.ts';
import { createCertificate } from '../../stand-ins/certificate.ts';
import type { RequestFault } from '../../stand-ins/membership/state.ts';
import { saleScript } from '../../stand-ins/speech/script.ts';
import { platformRoute, speak } from './platform-route.ts';

/**
 * These strings are the keys for planting a fault and for counting requests, so they have to match
 * the routes exactly.
 */
const HEARTBEAT = 'POST platform-sessions/:id/heartbeat';
const STOP = 'POST platform-sessions/:id/stop';
const RETIRE = 'POST platform-sessions/retire';
const OWN_KEY = { model: 'seed-liveinterpret-2.0', target_language: 'en' };
const UNAVAILABLE = { code: 'SERVICE_UNAVAILABLE', status: 503 };

async function running(t: TestContext) {
  const route = await platformRoute(t);
  const view = await route.start();
  return { ...route, view, page: await route.openReady() };
}

test('a session translates, reports rising totals, survives a dropped provider and is settled', async (t) => {
  const { clock, qwen, view, page, openReady, reports, codes, sessions, client, logs, balances } = await running(t);
  const [first, second, third] = saleScript().sentences;
  for (const sequence of [1, 2]) {
    await speak(page);
    clock.tick(15_000);
    // Waiting for the report alone is not enough: the next tick would come too early if the timer
    // for the following report were not set yet. Two timers are the resting state, the idle
    // refresh and the reports.
    await until(() => reports().length === sequence && clock.pendingTimers === 2);
  }
  assert.equal(page.joined('response.text.done', 'text'), first!.translation + second!.translation);

  qwen.connections[0]!.strike({ kind: 'drop' });
  assert.deepEqual(await page.closed, [1011, 'provider closed']);
  const again = await openReady();
  await speak(again);
  assert.equal(again.joined('response.text.done', 'text'), third!.translation);
  // Two different authorization headers show that the second connection was made with a token of
  // its own.
  assert.equal(new Set(qwen.connections.map(({ headers }) => headers.authorization)).size, 2);
  assert.deepEqual(codes(), ['DIRECT_READY', 'DIRECT_RETRYING', 'DIRECT_RETRY_READY']);

  assert.partialDeepStrictEqual(await sessions.stopPlatformSession(), { id: view.id, state: 'CLOSED' });
  assert.deepEqual(await again.closed, [1000, 'DIRECT_STOPPED']);
  const usages = [page, again].flatMap((heard) =>
    heard.heard('response.done').map(({ response }) => (response as { usage: QwenUsage }).usage),
  );
  // The second usage holds the first; the third is that of a new connection.
  const counted = [usages.slice(0, 1), usages.slice(1, 2), usages.slice(1, 3)];
  // Adds up the usages that belong to one report and gives the sum as a string, the form in which
  // totals are sent. For report 3 it adds the last total of the dropped connection to that of the
  // new one.
  const totalOf = (sequence: number, count: (usage: QwenUsage) => number | undefined) =>
    String(counted[sequence - 1]!.reduce((sum, usage) => sum + count(usage)!, 0));
  assert.deepEqual(
    reports(),
    [1, 2, 3].map((sequence) => ({
      sequence,
      usage: {
        audio_input_token: totalOf(sequence, (usage) => usage.input_tokens_details.audio_tokens),
        text_output_token: totalOf(sequence, (usage) => usage.output_tokens_details.text_tokens),
        audio_output_token: '0',
      },
      final: sequence === 3,
    })),
  );
  t.diagnostic(JSON.stringify(reports().map(({ usage }) => Object.values(usage).join('/'))));
  // The session is already settled, so a second stop finds nothing and answers null.
  assert.equal(await sessions.stopPlatformSession(), null);
  assert.equal(await sessions.getHostedStatus(), null);
  assert.equal(client.snapshot().activeTranslation, false);
  // No balance is told because the session is not paid from a wallet.
  assert.deepEqual(balances, []);
  assert.deepEqual(logs.find(([type]) => type === 'direct.qwen.connected')?.[1], { outcome: 'connected', attempt: 1 });
});

test('each of two overlapping connections is charged only the growth of its own running total', async (t) => {
  const { clock, qwen, page, openReady, transport, reports } = await running(t);
  // Lets the dial spacing pass first, as the second connection would otherwise be held back.
  clock.tick(DIAL_SPACING_MS);
  const pages = [page, await openReady()];
  // Only growth above a connection's highest total is charged. Connection 0 going from 250 to 300
  // adds 50 to 290, which makes 340. Connection 1 repeating 40 adds nothing, and neither does its
  // fall to 30. Its 90 is then measured from 40 and not from 30, so it adds 50 and makes 390.
  const steps = [
    { connection: 0, total: 100, charged: 100 },
    { connection: 0, total: 250, charged: 250 },
    { connection: 1, total: 40, charged: 290 },
    { connection: 0, total: 300, charged: 340 },
    { connection: 1, total: 40, charged: 340 },
    { connection: 1, total: 30, charged: 340 },
    { connection: 1, total: 90, charged: 390 },
  ];
  for (const { connection, total, charged } of steps) {
    // The three kinds of token stand at one, two and three times the total, so that a mix-up
    // between them would show in the report.
    const usage = {
      input_tokens: total,
      output_tokens: 5 * total,
      input_tokens_details: { audio_tokens: total },
      output_tokens_details: { text_tokens: 2 * total, audio_tokens: 3 * total },
    };
    const answered = pages[connection]!.heard('response.done').length;
    const frame = JSON.stringify({ type: 'response.done', response: { usage } });
    qwen.connections[connection]!.strike({ kind: 'frame', frame });
    // The frame has to come through to the page before the report is asked for, or the report
    // could miss its usage.
    await pages[connection]!.hear('response.done', answered + 1);
    await transport.heartbeatNow();
    assert.deepEqual(reports().at(-1)?.usage, {
      audio_input_token: String(charged),
      text_output_token: String(2 * charged),
      audio_output_token: String(3 * charged),
    });
  }
});

const otherHost = createCertificate();
/**
 * Each row breaks one condition and keeps the others. An undefined value falls back to the default
 * of platformRoute: the first row has the official certificate but another pin, the second trusts
 * and pins a certificate without the provider's name, and the third has the right name and pin but
 * trusts another issuer.
 */
const impostors = [
  ['a key that is not pinned', undefined, otherHost.pin, undefined],
  ['the pinned key under another name', otherHost, otherHost.pin, undefined],
  ['the pinned key without a trusted issuer', createCertificate(['dashscope.aliyuncs.com']), undefined, otherHost],
] as const;
for (const [what, certificate, pin, trusted] of impostors)
  test(`nothing is sent to a server with ${what}`, async (t) => {
    const { state, qwen, start, open } = await platformRoute(t, certificate, trusted);
    // Replaced before the start, so that the session is granted with this pin.
    if (pin) state.platform.pins = [pin];
    await start();
    const page = await open();
    assert.deepEqual(await page.closed, [1011, 'provider failed']);
    assert.deepEqual(page.events, [{ type: 'error', error: { message: '平台直连连接中断，请重新连接' } }]);
    assert.equal(qwen.connections.length, 0);
  });

test('only a sound grant is bound, to the loopback gateway only, and its token is taken', async (t) => {
  const { transport, grant, gatewayConnection } = await platformRoute(t);
  const session = await grant();
  // A copy with another host, so the sound grant stays as it is for the binds that follow.
  const elsewhere = { ...session, endpoint: session.endpoint.replace('aliyuncs.com', 'evil.test') };
  assert.throws(() => transport.bind(elsewhere, gatewayConnection), { message: 'DIRECT_ENDPOINT_INVALID' });
  const remote = { ...gatewayConnection, baseUrl: 'http://192.168.1.2:8000' };
  // Neither refused bind uses the grant up, as the same session is bound successfully right after.
  assert.throws(() => transport.bind(session, remote), { message: 'DIRECT_LOCAL_GATEWAY_INVALID' });
  // Binding empties the token in the object it is given, so the test has to keep a copy to search
  // the public view for.
  const { token } = session;
  assert.ok(!JSON.stringify(transport.bind(session, gatewayConnection)).includes(token));
  assert.equal(session.token, '');
  assert.throws(() => transport.bind(session, gatewayConnection), { code: 'ACTIVE_TASK_CONFLICT' });
});

test('a socket is refused unless it names the living session once, for Qwen translation', async (t) => {
  const { start, open, transport } = await platformRoute(t);
  const address = (await start()).urls.translation;
  // Each address departs from the valid one in a single point: the session's id, a repeated
  // parameter, the purpose, the provider and the parameter's name.
  const refused = [
    `${address}x`,
    `${address}&direct_session=${new URL(address).searchParams.get('direct_session')}`,
    address.replace('/realtime/', '/tts/'),
    address.replace('/qwen?', '/volcengine?'),
    address.replace('direct_session', 'hosted_session'),
  ];
  for (const other of refused) await assert.rejects(open(other), /409/);
  transport.close();
  // The unchanged address is refused as well once the transport is closed, so an address lives no
  // longer than its session.
  await assert.rejects(open(address), /409/);
});

test('dials are spaced, and what the page said meanwhile is kept', async (t) => {
  const { clock, qwen, open, requestsTo } = await running(t);
  // Opened without waiting for the provider, so its update is sent while the dial is still held
  // back.
  const second = await open();
  // Left: the idle refresh, the reports, this socket's deadline and its wait.
  await until(() => requestsTo('POST platform-sessions/:id/credential') === 1 && clock.pendingTimers === 4);
  // One millisecond short of the spacing there is still only the first connection, and the tick
  // below completes it.
  await clock.advance(DIAL_SPACING_MS - 1);
  assert.equal(qwen.connections.length, 1);
  clock.tick(1);
  // The page sent its update only once, before the dial, so this answer proves that it was kept
  // and passed on.
  await second.hear('session.updated');
});

test('a provider that stays silent is given up, and the session goes on', async (t) => {
  const { clock, qwen, start, open, openReady } = await platformRoute(t);
  await start();
  // Planted before the page opens, because it has to meet the connection that the page causes.
  qwen.faults.push({ kind: 'silent' });
  const page = await open();
  // The provider must have received something before time moves, so that the deadline runs out on
  // a connection that is up but silent.
  await until(() => qwen.connections[0]?.frames.length);
  clock.tick(READY_WITHIN_MS);
  assert.deepEqual(await page.closed, [1011, 'DIRECT_CONNECTION_TIMEOUT']);
  assert.deepEqual(page.events, [
    { type: 'error', error: { code: 'DIRECT_CONNECTION_TIMEOUT', message: '翻译连接超时，请重新连接' } },
  ]);
  // Giving up closes the provider's side too, not just the page's.
  await until(() => qwen.connections[0]!.closed);
  await openReady();
});

test('a redial without a token fails that socket only, unless the service has ended the session', async (t) => {
  const { state, open, codes, transport } = await running(t);
  // The first socket used the token of the grant. Each later one asks the service for a new token,
  // and that request is what fails here.
  state.next['POST platform-sessions/:id/credential'] = UNAVAILABLE;
  assert.deepEqual(await (await open()).closed, [1011, 'DIRECT_CONNECTION_FAILED']);
  assert.equal(transport.publicView()?.state, 'ACTIVE');
  // The same request now meets a session that the service has ended, which ends it here as well
  // and tells the window.
  state.platformSessions[0]!.active = false;
  assert.deepEqual(await (await open()).closed, [1011, 'LEASE_INACTIVE']);
  assert.equal(codes().at(-1), 'LEASE_INACTIVE');
  // An ended session can still be stopped, and the stop settles it.
  assert.equal((await transport.stop())?.state, 'CLOSED');
});

test('a frame that quotes the token never reaches the page', async (t) => {
  const { qwen, page } = await running(t);
  const [connection] = qwen.connections;
  // The type of the frame is of no importance; what counts is that it contains the authorization
  // header of its own connection.
  connection!.strike({
    kind: 'frame',
    frame: JSON.stringify({ type: 'notice', quoted: connection!.headers.authorization }),
  });
  assert.deepEqual(await page.closed, [1011, 'provider failed']);
  assert.deepEqual(page.heard('notice'), []);
});

/**
 * One usage is missing, one has a negative count and one has a count under an unknown name. Each
 * is the first usage of its connection, so there is no earlier total to fall back on.
 */
const unreadable = [
  undefined,
  { input_tokens: 5, output_tokens: 0, input_tokens_details: { audio_tokens: -5 }, output_tokens_details: {} },
  { input_tokens: 5, output_tokens: 0, input_tokens_details: { renamed_tokens: 5 }, output_tokens_details: {} },
];
for (const usage of unreadable)
  test(`the usage ${JSON.stringify(usage)} ends the session, which would go on unmetered`, async (t) => {
    const { qwen, page, codes, open } = await running(t);
    qwen.connections[0]!.strike({
      kind: 'frame',
      frame: JSON.stringify({ type: 'response.done', response: { usage } }),
    });
    assert.deepEqual(await page.closed, [1011, 'DIRECT_USAGE_INVALID']);
    assert.deepEqual(codes(), ['DIRECT_READY', 'DIRECT_USAGE_INVALID']);
    await assert.rejects(open(), /409/);
  });

/**
 * With no output tokens there is nothing to split up, so null details are accepted. A failed or
 * cancelled response needs no usage at all.
 */
const nothingUsed = { input_tokens: 5, output_tokens: 0, input_tokens_details: { audio_tokens: 5 } };
for (const response of [
  { status: 'failed', usage: null },
  { status: 'cancelled' },
  { status: 'completed', usage: { ...nothingUsed, output_tokens_details: null } },
])
  test(`a response that gave nothing does not end the session: ${JSON.stringify(response)}`, async (t) => {
    const { qwen, page, codes } = await running(t);
    qwen.connections[0]!.strike({ kind: 'frame', frame: JSON.stringify({ type: 'response.done', response }) });
    await page.hear('response.done');
    assert.deepEqual(codes(), ['DIRECT_READY']);
  });

test('a response without usage does not end a metered session, and the next one includes its cost', async (t) => {
  const { qwen, page, codes, clock, reports } = await running(t);
  // The input details are left out, which is accepted because the input is 0.
  const total = (text_tokens: number) => ({
    input_tokens: 0,
    output_tokens: text_tokens,
    output_tokens_details: { text_tokens },
  });
  for (const [index, usage] of [total(20), undefined, total(60)].entries()) {
    const frame = JSON.stringify({ type: 'response.done', response: { status: 'completed', usage } });
    qwen.connections[0]!.strike({ kind: 'frame', frame });
    await page.hear('response.done', index + 1);
  }
  clock.tick(15_000);
  // The totals run on, so the 60 already holds the first 20 and whatever the response without
  // usage cost. Adding them up would give 80.
  assert.equal((await until(() => reports()[0])).usage.text_output_token, '60');
  assert.deepEqual(codes(), ['DIRECT_READY']);
});

test('a report whose answer was lost goes again unchanged, and the wallet pays each token once', async (t) => {
  const { state, start, openReady, transport, reports, balances, codes } = await platformRoute(t);
  state.platform.fundingSource = 'WALLET';
  state.accounts[0]!.walletMicro = 1_000_000;
  await start();
  const page = await openReady();
  await speak(page);
  state.next[HEARTBEAT] = { drop: true };
  // The service takes this report and only its answer is lost. The second heartbeat sends the same
  // report again, although more has been spoken, so the service still holds one. The third then
  // carries the new total.
  await transport.heartbeatNow();
  await speak(page);
  await transport.heartbeatNow();
  assert.equal(reports().length, 1);
  await transport.heartbeatNow();
  const { audio_input_token, text_output_token } = reports()[1]!.usage;
  const left = 1_000_000 - 40 * Number(audio_input_token) - 100 * Number(text_output_token);
  assert.deepEqual([balances.length, balances[1]!.sessionBalanceMicro], [2, String(left)]);

  // With the wallet empty, the next report ends the sale and closes the page.
  state.accounts[0]!.walletMicro = 0;
  await transport.heartbeatNow();
  assert.equal(codes().at(-1), 'WALLET_INSUFFICIENT');
  assert.deepEqual(await page.closed, [1011, 'WALLET_INSUFFICIENT']);
  assert.equal((await transport.stop())?.state, 'CLOSED');
});

/**
 * In the first two cases the client cannot know that the service has nothing, and in the third
 * that it has everything.
 */
const losses: [what: string, fault: RequestFault][] = [
  ['never arrived', { lostUntil: Promise.resolve() }],
  ['met a 502', { raw: 'Bad Gateway', status: 502 }],
  ['lost its answer', { drop: true }],
];
for (const [what, fault] of losses)
  test(`after a report that ${what}, the final totals have a number of their own`, async (t) => {
    const { state, page, transport, reports } = await running(t);
    await speak(page);
    state.next[HEARTBEAT] = fault;
    await transport.heartbeatNow();
    await speak(page);
    assert.equal((await transport.stop())?.state, 'CLOSED');
    // The stop first settles report 1 with its old totals and then sends the larger ones as number
    // 2. Under the same number, the later use could be taken for a repeat.
    const [first, final] = reports();
    assert.deepEqual([first?.sequence, final?.sequence, final?.final], [1, 2, true]);
    assert.ok(Number(final!.usage.audio_input_token) > Number(first!.usage.audio_input_token));
  });

for (const code of ['SESSION_BUDGET_EXHAUSTED', 'INSUFFICIENT_BALANCE', 'HOSTED_SESSION_STOPPED'])
  test(`${code} for a usage report ends the sale, whose use is reported in full`, async (t) => {
    const { state, page, transport, codes, reports } = await running(t);
    await speak(page);
    state.next[HEARTBEAT] = { code, status: 409 };
    await transport.heartbeatNow();
    assert.deepEqual([codes().at(-1), await page.closed], [code, [1011, code]]);
    assert.equal((await transport.stop())?.state, 'CLOSED');
    // The refused heartbeat was not recorded, so the use has to arrive with the stop.
    assert.notEqual(reports().at(-1)?.usage.audio_input_token, '0');
  });

test('what a quit could not report, the next run does', async (t) => {
  const { state, view, page, transport, reports, restart } = await running(t);
  await speak(page);
  // One report is lost on its way and then the stop fails too, so the run ends with both open.
  state.next[HEARTBEAT] = { lostUntil: Promise.resolve() };
  await transport.heartbeatNow();
  state.next[STOP] = { raw: 'Bad Gateway', status: 502 };
  assert.equal((await transport.stop())?.state, 'RECONCILING');
  const settlement = { id: view.id, state: 'CLOSED', transport: 'direct' };
  // The next run has neither page nor transport, so the totals it sends can only be those that the
  // first run left behind.
  assert.deepEqual(await (await restart()).settlePendingPlatformRequest(), settlement);
  assert.partialDeepStrictEqual(reports(), [{ final: false }, { final: true }]);
  assert.notEqual(reports()[1]!.usage.audio_input_token, '0');
});

// None of these codes says that the sale is over, so they must not be treated like those that do.
for (const fault of [{ code: 'INVALID_REQUEST' }, { code: 'RATE_LIMITED' }, { code: 'SOMETHING_NEW', status: 409 }]) {
  test(`${fault.code} for a usage report or a token does not end a live sale`, async (t) => {
    const { state, page, transport, open, reports } = await running(t);
    state.next[HEARTBEAT] = fault;
    await transport.heartbeatNow();
    state.next['POST platform-sessions/:id/credential'] = fault;
    assert.deepEqual(await (await open()).closed, [1011, 'DIRECT_CONNECTION_FAILED']);
    await speak(page);
    await transport.heartbeatNow();
    // The refused report counts for nothing, and the session lives on to deliver a later one.
    assert.equal(reports().length, 1);
  });

  test(`a session whose final report is refused with ${fault.code} is closed by its request`, async (t) => {
    const { state, transport, start, client } = await running(t);
    state.next[STOP] = fault;
    // The final report is refused, so the session is closed by the separate retire request
    // instead.
    assert.equal((await transport.stop())?.state, 'CLOSED');
    assert.equal(state.platformSessions[0]!.active, false);

    await start();
    state.next[STOP] = fault;
    state.next['POST platform-sessions/retire'] = fault;
    // Now both requests are refused and the session stays unsettled. Unlike an outage, this does
    // not bar the next start.
    assert.equal((await transport.stop())?.state, 'RECONCILING');
    assert.equal(client.snapshot().activeTranslation, false);
    await start();
  });
}

test('with the service stopped the session goes on through the grace and no longer', async (t) => {
  const { clock, service, page, transport, codes, events } = await running(t);
  await service.close();
  // Goes to the last millisecond of the grace. The heartbeat fails, the window hears of the grace,
  // and translation still works until the tick below.
  clock.tick(OFFLINE_GRACE_MS - 1);
  await transport.heartbeatNow();
  assert.partialDeepStrictEqual(events.at(-1), { kind: 'grace', state: { serverReachable: false } });
  await speak(page);
  clock.tick(1);
  await page.closed;
  assert.deepEqual(codes(), ['DIRECT_READY', 'MEMBERSHIP_UNREACHABLE']);
});

test('a grace that ends with an error of the service has the same reason as one without an answer', async (t) => {
  const { clock, state, page, codes } = await running(t);
  state.next[HEARTBEAT] = UNAVAILABLE;
  // The whole grace passes at once, and a 503 at its end counts as no contact, just like a closed
  // service.
  clock.tick(OFFLINE_GRACE_MS);
  await page.closed;
  assert.deepEqual(codes(), ['DIRECT_READY', 'MEMBERSHIP_UNREACHABLE']);
});

test('a report that is lost when the computer wakes from a long sleep ends no sale', async (t) => {
  const { clock, state, sleep, page, reports } = await running(t);
  // Twice the grace goes by for the transport without a timer running. If the grace were counted
  // from the last answer before the sleep, the first lost report would end the sale.
  sleep(2 * OFFLINE_GRACE_MS);
  state.next[HEARTBEAT] = { drop: true };
  clock.tick(15_000);
  // The fault disappears when the report meets it, so only then is it certain that the next tick
  // belongs to another report.
  await until(() => !state.next[HEARTBEAT]);
  await speak(page);
  clock.tick(15_000);
  await until(() => reports().length === 1);
});

test('after half an hour of answered reports, a lost one ends no sale', async (t) => {
  const { clock, state, transport } = await running(t);
  // An answered report starts the grace anew. The tick below brings the session to its full
  // length, but the last answer is then only 15 seconds old.
  clock.tick(OFFLINE_GRACE_MS - 15_000);
  await transport.heartbeatNow();
  state.next[HEARTBEAT] = UNAVAILABLE;
  clock.tick(15_000);
  await transport.heartbeatNow();
  assert.equal(transport.publicView()?.state, 'ACTIVE');
});

test('an unconfirmed stop is repeated until the service confirms it, and the window is told', async (t) => {
  const { clock, state, page, sessions, reports, codes } = await running(t);
  const outage = { raw: 'Bad Gateway', status: 502 };
  await speak(page);
  state.next[STOP] = outage;
  assert.equal((await sessions.stopPlatformSession())?.state, 'RECONCILING');
  // The repeat meets the same outage. It has to be planted before the tick that sets the repeat
  // off.
  state.next[STOP] = outage;
  clock.tick(SETTLE_AGAIN_MS);
  await until(() => !state.next[STOP]);
  assert.deepEqual(codes(), ['DIRECT_READY']);
  // When the next repeat is due depends on when the failed one ended, so the clock moves in small
  // steps until the notice comes.
  await until(() => {
    clock.tick(SETTLE_AGAIN_MS / 100);
    return codes().at(-1) === 'HOSTED_STOPPED';
  });
  assert.notEqual(reports().at(-1)?.usage.audio_input_token, '0');
});

test('a final report that the service refuses for good does not keep the window at its summary', async (t) => {
  const { clock, state, sessions, codes } = await running(t);
  const unknown = { code: 'NOT_FOUND', status: 404 };
  // The final report and the retire request are both refused, which leaves nothing that could
  // confirm the stop.
  Object.assign(state.next, { [STOP]: unknown, [RETIRE]: unknown });
  assert.equal((await sessions.stopPlatformSession())?.state, 'RECONCILING');
  state.next[RETIRE] = unknown;
  clock.tick(SETTLE_AGAIN_MS);
  await until(() => codes().at(-1) === 'HOSTED_STOPPED');
});

test('a stop that is never confirmed holds the window for three minutes', async (t) => {
  const { clock, state, page, sessions, reports, codes } = await running(t);
  await speak(page);
  state.next[STOP] = { lostUntil: Promise.resolve() };
  assert.equal((await sessions.stopPlatformSession())?.state, 'RECONCILING');
  const stoppedAt = clock.now();
  await until(() => {
    // Planted anew in each round, since a fault serves one request and a repeat that found none
    // would be confirmed.
    state.next[STOP] = { lostUntil: Promise.resolve() };
    clock.tick(SETTLE_AGAIN_MS / 10);
    return codes().at(-1) === 'HOSTED_STOPPED';
  });
  assert.ok(clock.now() - stoppedAt >= REPORT_PATIENCE_MS);
  // Speech was translated, but not one request with its totals arrived.
  assert.deepEqual(reports(), []);
});

test('an unconfirmed stop bars the next start until a refresh settles it', async (t) => {
  const { state, view, page, sessions, start, reports, requestsTo } = await running(t);
  await speak(page);
  state.next[STOP] = UNAVAILABLE;
  const reconciling = { id: view.id, state: 'RECONCILING', transport: 'direct' };
  // Two stops at the same time share one request and one answer, which the count below confirms.
  assert.deepEqual(await Promise.all([sessions.stopPlatformSession(), sessions.stopPlatformSession()]), [
    reconciling,
    reconciling,
  ]);
  assert.equal(requestsTo(STOP), 1);
  await assert.rejects(start(), { code: 'ACTIVE_TASK_CONFLICT' });
  // Asking for the status repeats the stop, and this time the service confirms it with the real
  // totals.
  assert.partialDeepStrictEqual(await sessions.getHostedStatus(), { ...reconciling, state: 'CLOSED' });
  assert.notEqual(reports()[0]!.usage.audio_input_token, '0');
  assert.deepEqual(await start(), await sessions.getHostedStatus());
});

test('an own-key start repeats the unconfirmed stop and never inherits that lease', async (t) => {
  const { client, state, sessions } = await running(t);
  state.next[STOP] = UNAVAILABLE;
  await sessions.stopPlatformSession();
  // The service takes this stop but its answer is lost. The start cannot know that the old session
  // is over and is refused; the next attempt gets a lease of its own.
  state.next[STOP] = { drop: true };
  await assert.rejects(client.startTranslation(OWN_KEY), { code: 'ACTIVE_TASK_CONFLICT' });
  assert.equal((await client.startTranslation(OWN_KEY)).id, state.leases[0]!.id);
});

test('signing out settles the session first', async (t) => {
  const { client, reports, transport } = await running(t);
  await client.logout();
  // The final report has to go out while the account is still signed in.
  assert.equal(reports().at(-1)?.final, true);
  assert.equal(transport.publicView(), null);
});

test('a sign-in elsewhere closes the sockets and forgets the session without a notice of its own', async (t) => {
  const { otherInstallation, page, qwen, transport, codes, sessionFile } = await running(t);
  await (await otherInstallation()).login(DEMO_LOGIN);
  // The heartbeat is how this installation learns that the account was taken over.
  await transport.heartbeatNow();
  // The page closes as after an ordinary stop, with 1000 and not the 1011 of a failure.
  assert.deepEqual(await page.closed, [1000, 'DIRECT_STOPPED']);
  await until(() => qwen.connections[0]!.closed && !existsSync(sessionFile));
  assert.deepEqual([transport.publicView(), codes()], [null, ['DIRECT_READY']]);
});

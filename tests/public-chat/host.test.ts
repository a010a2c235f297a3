// The public chat in the whole host, through the bridge and over TLS to the stand-ins.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { addApproved, cup, pan } from '../../desktop/src/product-knowledge/testing/products.ts';
import { chatConsent, chatHost, relayCredentials, SECRETS } from './chat-host.ts';

test('the chat comes back after a lost line, refuses an ended room, joins the next, and ends with the host', async (t) => {
  const { relay, clock, goLive, reach, records, quit, log } = await chatHost(t);
  await goLive();
  relay.dropAll();
  await reach('reconnecting');
  // The first retry is due after 1000 ms, so this single tick brings the line back.
  clock.tick(1000);
  await reach('connected');
  relay.endStream();
  await reach('waiting');
  clock.tick(60_000);
  // The refusal must be on record before the room changes. Otherwise the retry could already find
  // the new room, and nothing would show that the ended one was refused.
  await until(async () => (await records(/room_rejected/)).length);
  relay.setRoom('room-2');
  clock.tick(60_000);
  await reach('connected');
  await quit();
  await until(() => relay.openConnections() === 0);
  assert.partialDeepStrictEqual(log(), [{ type: 'public_chat.stopped', detail: { reason: 'app_quit' } }]);
});

test('the chat comes back with the network after an outage that was longer than all its tries', async (t) => {
  const { relay, clock, service, services, goLive, reach } = await chatHost(t);
  await goLive();
  // Five faults for five tries, whose delays of 1, 2, 5, 10 and 20 seconds add up to 38 seconds.
  // After the fifth failure the chat gives up and stays in `error`.
  relay.dialFaults.push(...Array.from({ length: 5 }, () => 'drop-opening' as const));
  relay.dropAll();
  for (const [index, delayMs] of [1000, 2000, 5000, 10_000, 20_000].entries()) {
    // The count shows that the next try has been scheduled. A tick given before that would pass
    // without setting it off.
    await until(() => services.publicChatService.snapshot().reconnectCount === index + 1);
    clock.tick(delayMs);
  }
  await reach('error');
  // The first tick of 60 seconds meets this lost heartbeat, and the service counts as unreachable.
  // After the second tick the service is heard again, and the chat returns from `error` with it.
  service.state.next['POST translation-sessions/:id/heartbeat'] = { lostUntil: Promise.resolve() };
  clock.tick(60_000);
  await until(() => services.membershipClient.snapshot().serverReachable === false);
  clock.tick(60_000);
  await reach('connected');
});

test('after each short outage the tries begin anew, also when no heartbeat has met it', async (t) => {
  const { relay, clock, service, services, goLive, reach } = await chatHost(t);
  await goLive();
  // The count runs on through the session while the delays begin again at 1000: the three outages
  // reach 1 and 2, 3 and 4, 5 and 6. Without a new beginning the third try would wait 5000 ms, and
  // a tick of 1000 would not set it off.
  for (const triesBefore of [0, 2, 4]) {
    // The lost answer about the consents spoils the first try of the outage, so the chat is
    // connected again only by the second, after 2000 ms.
    service.state.next['GET account/consents'] = { lostUntil: Promise.resolve() };
    relay.dropAll();
    for (const [index, delayMs] of [1000, 2000].entries()) {
      await until(() => services.publicChatService.snapshot().reconnectCount === triesBefore + index + 1);
      clock.tick(delayMs);
    }
    await reach('connected');
  }
});

for (const answerLost of [false, true])
  test(`a reply with a price needs the confirmation and is posted once${answerLost ? ', also when the answer is lost' : ''}`, async (t) => {
    const { ask, relay, pushed, goLive } = await chatHost(t, { autoReplyEnabled: false });
    await goLive();
    relay.say('giá bao nhiêu?');
    const { detail } = await until(() => pushed('onPublicChatEvent').find((event) => event.kind === 'chat'));
    const { previewId, translatedText } = await ask('preparePublicChatReply', {
      messageId: detail.id,
      chineseText: '价格是 99 元',
    });
    // Only the value `true` counts as a confirmation; the text `yes` is refused. The refusal does
    // not use up the preview, which is sent below.
    await assert.rejects(ask('sendPreparedPublicChatReply', { previewId, confirmedSafetyReview: 'yes' }), /必须先勾选/);

    if (answerLost) relay.httpFaults.push('lost-answer');
    const send = () => ask('sendPreparedPublicChatReply', { previewId, confirmedSafetyReview: true });
    // Both clicks are made before either is answered. Normally one of them succeeds; when the
    // answer is lost neither does, although the relay has already posted the text.
    const clicks = await Promise.allSettled([send(), send()]);
    assert.equal(clicks.filter(({ status }) => status === 'fulfilled').length, answerLost ? 0 : 1);
    // A preview stays closed after a lost answer too, because sending it again could post the text
    // twice. Only the message differs between the two cases.
    await assert.rejects(send(), answerLost ? /上次发送失败/ : /不能重复发送/);
    assert.deepEqual(relay.posted, [{ channel: 'shop.one', text: translatedText }]);
  });

test('the business assistant hears the comments, and lets only a harmless reply go without a confirmation', async (t) => {
  const { ask, relay, pushed, services, goLive } = await chatHost(t, { autoReplyEnabled: false });
  await goLive();
  relay.say('how much');
  const { detail } = await until(() => pushed('onPublicChatEvent').find((event) => event.kind === 'chat'));
  assert.equal((await ask('getBootstrap')).businessAssistant.windowMessageCount, 1);
  const prepare = (chineseText: string) => ask('preparePublicChatReply', { messageId: detail.id, chineseText });
  // No confirmation is passed here, and the reply still goes out, since its text has neither a
  // number nor a claim that needs a check.
  await ask('sendPreparedPublicChatReply', (await prepare('纯棉')).previewId);
  // "This one" may now be either of two products, which neither a number nor a risky word tells.
  for (const product of [cup, pan]) addApproved(services.productKnowledgeStore, product);
  await assert.rejects(ask('sendPreparedPublicChatReply', (await prepare('这个很轻')).previewId), /必须先勾选/);
  assert.deepEqual(relay.posted, [{ channel: 'shop.one', text: 'Pure cotton' }]);
});

test('a comment has the time that the seller reads on the computer, also when its clock was set during the run', async (t) => {
  const { relay, pushed, goLive } = await chatHost(t);
  await goLive();
  // Only `Date` is replaced, and only after the chat is live. A time reckoned from the start of
  // the run would therefore not show the year 2040.
  t.mock.timers.enable({ apis: ['Date'], now: Date.UTC(2040, 0, 1) });
  relay.say('how much');
  const { at } = await until(() => pushed('onPublicChatEvent').find((event) => event.kind === 'chat'));
  assert.match(at, /^2040-01-01/);
});

test("the session's metrics count the chat's translations, and those that its limits refused", async (t) => {
  const { ask, relay, goLive } = await chatHost(t, { incomingTranslationRequestsPerMinute: 1 });
  await goLive();
  relay.say('giá bao nhiêu?');
  await until(() => relay.posted.length);
  // The question above has used the one incoming translation allowed in a minute, so this comment
  // is refused one.
  relay.say('hello');
  const { translationUsage } = await until(async () => {
    const status = await ask('getPublicChatStatus');
    // Gives `until` the status itself once something was refused, and `false` before that, so the
    // wait goes on and then returns the numbers to compare.
    return status.translationUsage.degradedCount > 0 && status;
  });
  // The question and its answer make one incoming and one outgoing request, 2 in all. The refused
  // comment appears only among the degradation reasons.
  assert.partialDeepStrictEqual((await ask('getSessionMetrics'))?.publicChat, {
    translationRequests: 2,
    incomingTranslationRequests: 1,
    outgoingTranslationRequests: 1,
    sessionRequestLimit: 1000,
    budgetUnitsUsed: translationUsage.budgetUnitsUsed,
    budgetUnitsLimit: 200_000,
    degradationReasonCounts: { 'incoming-minute-limit': 1 },
  });
});

test('the preflight refuses "sandbox", passes "pro", enters no room, and is cancelled by a change of its inputs', async (t) => {
  const { ask, relay, services } = await chatHost(t);
  relay.plan.tier = 'sandbox';
  assert.partialDeepStrictEqual(await ask('probePublicChat'), {
    ok: false,
    checks: { transport: { status: 'pass' }, replyPermission: { status: 'failed' } },
  });
  // Spaces and capitals in the tier do not matter, so this passes as `pro`. `ready` is a separate
  // answer and stays false here.
  relay.plan.tier = ' Pro ';
  assert.partialDeepStrictEqual(await ask('probePublicChat'), { ok: true, ready: false });

  // The logout stands last, so that the rounds before it run with the member signed in.
  const changes = [
    () => ask('saveCredentials', 'vodivezi', relayCredentials),
    () => ask('saveSettings', { ...services.settings.current(), targetLanguage: 'ja' }),
    () => ask('logoutMembership'),
  ];
  for (const change of changes) {
    relay.httpFaults.push('silence');
    // The expected rejection is attached before the change is made, so it never goes unhandled.
    // The emptied fault list then shows that the preflight's request is already hanging at the
    // relay.
    const cancelled = assert.rejects(ask('probePublicChat'), /公屏预检已取消/);
    await until(() => relay.httpFaults.length === 0);
    await change();
    await cancelled;
  }
  assert.deepEqual(relay.dials, []);
  assert.deepEqual(relay.posted, []);
});

test('withdrawing the consent stops the chat before the service hears of it, and the session goes on', async (t) => {
  const { ask, relay, standIns, services, host, goLive } = await chatHost(t);
  await goLive();
  // The first entry answers the translation of the question, and the second leaves the next text
  // request hanging. The consent is thus withdrawn while a reply is still being made.
  standIns.text.faults.push({ content: '多少钱' }, 'silence');
  relay.say('giá bao nhiêu?');
  await until(() => standIns.text.faults.length === 0);
  const withdrawing = ask('setSeparateConsent', chatConsent(false));
  // Only promises run in this wait, so no request can have reached the service.
  for (let turn = 0; turn < 100; turn++) await Promise.resolve();
  assert.equal(services.publicChatService.snapshot().running, false);
  await withdrawing;
  await until(() => relay.openConnections() === 0);
  // The relay received no request, so the unfinished reply was dropped and not posted late.
  assert.deepEqual(relay.requests, []);
  assert.partialDeepStrictEqual(await ask('getPublicChatConfiguration'), {
    enabled: false,
    credentialsConfigured: false,
  });
  assert.notEqual(host.runtime.snapshot(), null);
});

// The host's clock stands still, so a start or stop that waited for the chat would never end.
test('a session starts and stops with the relay dead, silent or sending rubbish, and the translator hanging', async (t) => {
  const { ask, relay, standIns, clock, start, reach, assertNothingLeft } = await chatHost(t);
  // Shows that neither a hanging translation nor bad frames stop the reading. Three unusable
  // frames come before `hello` and 70,000 characters after it, yet `still here` arrives and the
  // count is exactly 2, since rubbish is not counted.
  async function flood(): Promise<void> {
    await reach('connected');
    standIns.text.faults.push('silence');
    for (const rubbish of ['', '[', '{"event":"chat","data":7}']) relay.send(rubbish);
    relay.say('hello');
    await until(() => standIns.text.faults.length === 0);
    relay.send('x'.repeat(70_000));
    relay.say('still here');
    await until(async () => (await ask('getPublicChatStatus')).receivedCount === 2);
    // Leaves the chat waiting for a retry, so the stop that follows also has to remove that timer.
    relay.dropAll();
    await reach('reconnecting');
  }
  await start();
  await ask('stopRuntime');
  // A first session has run and ended by now, so the count includes whatever timers an idle host
  // keeps. Every round has to return to exactly this number.
  const timersWhileIdle = clock.pendingTimers;
  for (const fault of ['drop-opening', 'hold-opening', 'no-room-info', null] as const) {
    // The line of the round before must be gone, so that the next fault meets only the new dial.
    await until(() => relay.openConnections() === 0);
    if (fault) relay.dialFaults.push(fault);
    await start();
    // A fault leaves the list when a dial meets it, so the stop falls into a failing opening. The
    // round with `null` opens normally and goes through the flood instead.
    await (fault ? until(() => relay.dialFaults.length === 0) : flood());
    await ask('stopRuntime');
    assertNothingLeft();
    assert.equal(clock.pendingTimers, timersWhileIdle);
  }
  await until(() => relay.openConnections() === 0);
});

test('each secret reaches only its own peer, and no comment reaches a record', async (t) => {
  const { ask, relay, standIns, platform, service, pushed, goLive, records } = await chatHost(t);
  await ask('probePublicChat');
  await goLive();
  relay.say('giá bao nhiêu planted-comment', 'planted-nickname');
  await until(() => pushed('onPublicChatEvent').some(({ kind }) => kind === 'reply'));
  await ask('submitSupportReport');
  const metrics = await ask('getSessionMetrics');
  await ask('stopRuntime');

  const planted = { ...SECRETS, comment: 'planted-comment', nickname: 'planted-nickname' };
  // Returns the names of the planted texts that occur anywhere in the values, in the order of
  // `planted`: relayKey, qwenKey, login, comment, nickname. The expected lists below keep that
  // order.
  const foundIn = (...values: unknown[]) =>
    Object.entries(planted).flatMap(([name, text]) => (JSON.stringify(values).includes(text) ? name : []));
  // The preflight made the first request and the reply the second. Only the second may carry the
  // login cookie.
  const [rateLimits, send] = relay.requests;
  assert.deepEqual(foundIn(relay.dials, rateLimits), ['relayKey']);
  assert.deepEqual(foundIn(send), ['relayKey', 'login']);
  assert.deepEqual(foundIn(standIns.text.requests), ['qwenKey', 'comment']);
  assert.deepEqual(foundIn(platform.window('main')!.sent, await ask('getBootstrap')), ['comment', 'nickname']);
  // Records, metrics, the service's state and the overlay window must contain none of the five.
  assert.deepEqual(foundIn(await records(/./), metrics, service.state, platform.window('overlay')?.sent), []);
});

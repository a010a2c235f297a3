/*
 * Drives the chat service through a rig whose relay, translation model and clock the tests steer,
 * and judges it by its events, its snapshot and the posts that reach the relay. Comments go in
 * through `relay.say`, which is not awaited, or through `hear`, which is awaited and gives the id
 * that a manual reply needs. Faults are queued before the request that shall meet them, and are
 * used up in order. Cooldowns, budgets and expiry depend on `clock.tick`, so a tick between two
 * comments, or its absence, is part of the case.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../base/testing/until.ts';
import { CHAT_UNPAID } from '../../shared/public-chat/public-chat-status.ts';
import { chatRig } from '../testing/chat-rig.ts';

// The local id is a digest of relay id, viewer and text. The second 'one' therefore equals the
// first and is dropped, while 'two' is kept in spite of its reused id. 'three' arrives in another
// frame shape, with `eventId` and `displayName`.
test('a repeated comment is shown once, and a reused id hides no other comment', async (t) => {
  const { relay, details, connect, hear } = await chatRig(t);
  await connect();
  for (const text of ['one', 'one', 'two']) relay.say(text, 'ann', 'same-id');
  relay.send({ event: 'chat', eventId: 'x', data: { text: 'three', user: { id: '7', displayName: 'Bo' } } });
  await hear('four');
  assert.deepEqual(
    details('chat').map(({ nickname, text }) => `${nickname} ${text}`),
    ['ann one', 'ann two', 'Bo three', 'viewer four'],
  );
});

// The repeat comes after a tick of 31 minutes, so the guard against repeats must outlast the time
// for which comments are kept.
test('the comments that the relay repeats after a reconnect are not answered again', async (t) => {
  const { relay, clock, details, reach, connect, hear } = await chatRig(t);
  await connect();
  relay.say('how much', 'ann', 'asked-once');
  await until(() => details('reply')[0]?.delivered);
  // The echo of a reply comes before this comment, but not on the connection that confirms the reply.
  await hear('hello');
  // A quiet room: the relay still remembers a question that the program keeps no longer.
  clock.tick(31 * 60_000);
  relay.dropAll();
  await reach('reconnecting');
  clock.tick(1000);
  await reach('connected');
  relay.say('how much', 'ann', 'asked-once');
  await hear('hello');
  // The question and the two greetings. The repeated question leaves no chat event, because
  // `receiveComment` returns before it emits one.
  assert.equal(details('chat').length, 3);
  assert.equal(relay.posted.length, 1);
});

// Three sales with the same question. The 401 makes the first reply fail, so the second sale
// answers again; that reply is delivered, so the third sale stays silent.
test('of what the relay repeats in the next sale, only a question that got no reply is answered', async (t) => {
  const { service, relay, clock, details, connect, hear } = await chatRig(t);
  const askAgain = () => relay.say('how much', 'ann', 'asked-once');
  await connect();
  // The login has expired, and the seller renews it between the sales.
  relay.httpFaults.push(401);
  // Waits for the count of reply events, delivered or not: the first one is the failure.
  for (const replies of [1, 2]) {
    askAgain();
    await until(() => details('reply').length === replies);
    // Behind the echo of the reply.
    await hear('hello');
    service.stop();
    clock.tick(120_000);
    await connect();
  }
  const reply = details('reply')[1]!;
  assert.ok(reply.delivered);
  askAgain();
  // The echo of the delivered reply, repeated by the relay in a later sale. It must be recognised
  // although the room is a new one.
  relay.say(reply.replyText, 'Shop.One', reply.messageId);
  await hear('hello');
  // A question and a greeting for each sale, and no entry for the echo. 'paused' appears without
  // any pause: an answered id takes away `automaticAllowed`, and the policy gives the same outcome
  // for both.
  assert.deepEqual(
    details('chat').map(({ outcome }) => outcome),
    ['matched', 'no-match', 'matched', 'no-match', 'paused', 'no-match'],
  );
});

// Here the post reaches the room and only the relay's answer is lost. The reply is told as not
// delivered, yet the question must count as answered, or viewers would read the reply twice.
test('a question is not answered again in the next sale when only the confirmation of its reply was lost', async (t) => {
  const { service, relay, clock, details, connect, hear } = await chatRig(t);
  await connect();
  relay.httpFaults.push('lost-answer');
  relay.say('how much', 'ann', 'asked-once');
  assert.equal((await until(() => details('reply')[0])).delivered, false);
  service.stop();
  clock.tick(120_000);
  await connect();
  relay.say('how much', 'ann', 'asked-once');
  await hear('hello');
  assert.deepEqual(
    details('chat').map(({ outcome }) => outcome),
    ['matched', 'paused', 'no-match'],
  );
  // The one post is that of the first sale.
  assert.equal(relay.posted.length, 1);
});

// The seller's text contains 'how much', which gets a reply when a viewer writes it, so the
// silence comes from `ofSeller` alone. No time passes before ann asks: had the seller's comment
// used up a cooldown, she would get no reply.
test("the seller's own comment is shown and gets no reply, and the viewer after it gets one", async (t) => {
  const { relay, details, connect, hear } = await chatRig(t);
  await connect();
  await hear('free shipping, how much is it only today', 'shop.one');
  await hear('how much', 'ann');
  await until(() => details('reply')[0]?.delivered);
  assert.deepEqual(
    details('reply').map(({ nickname }) => nickname),
    ['ann'],
  );
  assert.deepEqual(
    details('chat').map(({ ofSeller }) => ofSeller),
    [true, false],
  );
  assert.equal(relay.posted.length, 1);
});

// 'ne pr' in 'iphone pro' matches `FOREIGN_WORDS`, so the source language becomes 'auto' instead
// of 'zh' and the model is asked. The bracketed prefix marks what went through the model; the
// fixed answer lacks it, as it is Chinese already.
test('a Chinese comment with foreign words is translated for the seller, and answered in Chinese', async (t) => {
  const { relay, details, connect, hear } = await chatRig(t);
  await connect();
  await hear('iphone pro max 多少钱');
  await until(() => details('reply')[0]?.delivered);
  assert.equal(details('translation')[0]?.translatedText, '[Chinese] iphone pro max 多少钱');
  assert.equal(relay.posted[0]?.text, '请以直播间页面和主播说明为准');
});

test('a comment without kana is translated and answered as Japanese in a Japanese sale, unless it is Chinese', async (t) => {
  const { relay, clock, details, connect, hear } = await chatRig(t, {}, { getTargetLanguage: () => 'ja' });
  await connect();
  for (const comment of ['送料無料？', '多少钱']) {
    // The comment also serves as the viewer's name, so the two questions come from two viewers.
    await hear(comment, comment);
    await until(() => relay.posted.length === details('chat').length);
    // Moves past the send limits, which would otherwise hold back the second reply.
    clock.tick(60_000);
  }
  assert.deepEqual(
    details('translation').map(({ translatedText }) => translatedText),
    ['[Chinese] 送料無料？', '多少钱'],
  );
  // The prefix shows which reply was translated: the first goes out in Japanese, the second as the
  // Chinese original.
  assert.deepEqual(
    relay.posted.map(({ text }) => text),
    ['[Japanese] 请以直播间页面和主播说明为准', '请以直播间页面和主播说明为准'],
  );
});

// With three places in the minute, 'hello', '٣' and 'ⓗⓘ' take them all. The hearts and '666' count
// as Chinese and cost nothing; '٣' is a digit outside 0 to 9 and the circled letters are
// alphabetic, so both need the model. 'hello again' finds no place left and stays empty.
test('only a comment that reads differently in Chinese takes one of the translations of a minute', async (t) => {
  const { details, connect, hear } = await chatRig(t, { incomingTranslationRequestsPerMinute: 3 });
  await connect();
  for (const comment of ['hello', '❤️❤️', '666', '٣', 'ⓗⓘ', 'hello again']) await hear(comment);
  assert.deepEqual(
    details('translation').map(({ translatedText }) => translatedText),
    ['[Chinese] hello', '❤️❤️', '666', '[Chinese] ٣', '[Chinese] ⓗⓘ', ''],
  );
});

// The first request fails and is not remembered, so the second viewer's comment asks again. That
// result serves the third and fourth viewer by its text. With 'hello' the three places are gone,
// and 'hello again' gets none.
test('a question that many viewers ask takes one translation, unless that has failed', async (t) => {
  const { model, details, connect, hear } = await chatRig(t, { incomingTranslationRequestsPerMinute: 3 });
  await connect();
  model.faults.push('status-500');
  for (const viewer of ['ann', 'bo', 'cy', 'di']) await hear('size please', viewer);
  await hear('hello');
  await hear('hello again');
  assert.deepEqual(
    details('translation').map(({ translatedText }) => translatedText),
    ['', ...Array(3).fill('[Chinese] size please'), '[Chinese] hello', ''],
  );
  assert.equal(model.requests.length, 3);
});

// Three silent answers occupy the three running translations and 50 more comments wait, which
// makes 53. The comment with index 53 is the 54th and is refused.
test('a hanging translator holds three comments, fifty wait, and the next is refused at once', async (t) => {
  const { service, relay, model, clock, details, connect } = await chatRig(t);
  await connect();
  model.faults.push('silence', 'silence', 'silence');
  for (let count = 0; count < 50; count++) relay.say(`comment ${count}`);
  await until(() => service.snapshot().receivedCount === 50);
  clock.tick(1000);
  for (let count = 50; count < 54; count++) relay.say(`comment ${count}`);
  // The refused comment has the first translation event of all, since those before it are still
  // running or waiting.
  assert.partialDeepStrictEqual(await until(() => details('translation')[0]), {
    id: details('chat')[53]?.id,
    translationState: 'failed',
  });
  // The stop drops the other 53 without counting them as failed; the one failure is the comment
  // that the full queue refused.
  assert.partialDeepStrictEqual(service.stop(), {
    translationFailedCount: 1,
    throttledCount: 1,
    storedMessageCount: 0,
  });
});

// The three requests of the session go to the first comment, to 'how much' and to its fixed
// answer. Later repeats of 'how much' come from the remembered translation, so they are still
// shown in Chinese when the budget is spent.
test('an automatic reply needs a sure language, a budget, the consent and no pause', async (t) => {
  let consent = true;
  const requireConsent = async () => assert.ok(consent, '请先同意');
  const { service, relay, model, clock, details, connect, hear } = await chatRig(
    t,
    { sessionTranslationRequestLimit: 3 },
    { requireConsent },
  );
  await connect();
  async function ask(comment: string): Promise<void> {
    // Moves past the cooldowns, so that no outcome here is a mere throttle.
    clock.tick(60_000);
    await hear(comment);
  }
  await ask('shipping to my phone');
  assert.equal(details('chat')[0]?.outcome, 'language-unconfirmed');

  // Two answers in order: the translation of the comment, then that of the fixed answer, one
  // character over the limit of 150.
  model.faults.push({ content: '多少钱' }, { content: 'x'.repeat(151) });
  await ask('how much');
  assert.partialDeepStrictEqual(await until(() => details('reply')[0]), {
    error: '固定答案翻译后超过 150 个字符，已停止自动发送',
  });

  consent = false;
  await ask('how much');
  // The budget is spent by now, yet the error is that of the consent: it is asked before a
  // translation is tried, which is also why the reply text is empty.
  assert.partialDeepStrictEqual(await until(() => details('reply')[1]), {
    delivered: false,
    replyText: '',
    error: '请先同意',
  });
  consent = true;

  service.setPaused(true);
  await ask('how much');
  assert.equal(details('chat').at(-1)?.outcome, 'paused');
  service.setPaused(false);

  await ask('how much');
  assert.equal((await until(() => details('auto-skipped')[0])).reason, 'session-request-limit');
  // The two failures are the answer that was too long and the missing consent. A pause or a spent
  // budget skips the reply and does not count as failed.
  assert.partialDeepStrictEqual(service.snapshot(), { failedCount: 2, translationFailedCount: 0, translatedCount: 5 });
  assert.deepEqual(relay.requests, []);
});

// No time passes between the two questions, so the second reply shows that the skipped one left no
// cooldown behind.
test('a question that gets no reply goes back to the seller, and the next one need not wait for it', async (t) => {
  const { relay, model, details, connect, hear } = await chatRig(t);
  await connect();
  model.faults.push('status-500');
  const id = await hear('how much');
  assert.partialDeepStrictEqual(await until(() => details('auto-skipped')[0]), { id, reason: 'not-translated' });
  await hear('how much is it');
  await until(() => details('reply')[0]?.delivered);
  assert.equal(relay.posted.length, 1);
});

test('what fails after the chat has given up does not hide why', async (t) => {
  const { service, relay, model, clock, details, reach, connect } = await chatRig(t);
  await connect();
  model.faults.push('silence');
  relay.say('hello');
  // The model has taken the request before the relay closes the line; otherwise nothing would be
  // left to fail later.
  await until(() => model.faults.length === 0);
  relay.closeAll(4401);
  await reach('error');
  // Lets the silent translation run into its time limit. Its failure is still told as an event,
  // but must not replace the reason why the chat gave up.
  clock.tick(10_000);
  assert.match((await until(() => details('translation')[0])).translationState, /failed/);
  assert.match(service.snapshot().lastError, /^公屏连接鉴权失败/);
});

// `KeyVerdicts` names the translation before the login, so the newer refusal takes over the
// message. The second comment needs a new text: a repeated 'how much' would use the remembered
// translation and never meet the fault.
test('an unpaid translation is told also when the login was refused before', async (t) => {
  const { service, relay, model, details, connect, hear } = await chatRig(t);
  await connect();
  relay.httpFaults.push(401);
  await hear('how much');
  await until(() => details('reply').length);
  assert.match(service.snapshot().problem!.text, /请重新登录/);
  model.faults.push('arrears');
  await hear('hello');
  assert.equal(service.snapshot().problem!.text, CHAT_UNPAID);
});

test('a pause holds back a reply that is still being prepared, but one on the wire is told and counted', async (t) => {
  const consent = { given: Promise.resolve() };
  const { service, relay, details, connect, hear } = await chatRig(t, {}, { requireConsent: () => consent.given });
  await connect();
  const [preparing, sending] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  // Replaced after connecting, so that only the reply waits for the consent, and the pause falls
  // into that wait.
  consent.given = preparing.promise;
  await hear('how much');
  service.setPaused(true);
  preparing.resolve();
  assert.equal((await until(() => details('auto-skipped')[0])).reason, 'paused');
  assert.deepEqual(relay.posted, []);

  service.setPaused(false);
  // A promise as a fault holds back the relay's answer until it resolves. The comment is already
  // posted when the pause comes, so it must be reported and counted.
  relay.httpFaults.push(sending.promise);
  await hear('how much is it');
  await until(() => relay.posted.length > 0);
  service.setPaused(true);
  sending.resolve();
  assert.equal((await until(() => details('reply')[0])).delivered, true);
  assert.partialDeepStrictEqual(service.snapshot(), { sentCount: 1, automaticSentCount: 1, failedCount: 0 });
});

// A lost line is no stop. The reply on the wire, the translation of 'combien' and the kept comment
// all belong to the session, which goes on through the reconnect.
test('a line that is lost for a moment takes no comment, translation or reply with it', async (t) => {
  const { service, relay, clock, details, reach, connect, hear } = await chatRig(t);
  await connect();
  const answered = Promise.withResolvers<void>();
  relay.httpFaults.push(answered.promise);
  const messageId = await hear('how much');
  await until(() => relay.posted.length > 0);
  relay.say('combien');
  await until(() => details('chat').length === 2);
  relay.dropAll();
  await reach('reconnecting');
  answered.resolve();
  assert.equal((await until(() => details('reply')[0])).delivered, true);
  assert.equal((await until(() => details('translation')[1])).translationState, 'translated');
  clock.tick(1000);
  await reach('connected');
  // Finds the comment by the id it had before the line was lost.
  assert.equal((await service.prepareManualReply({ messageId, chineseText: '纯棉' })).translatedText, 'Pure cotton');
});

test('a send that fails is told in its own words and never repeated; the cookie follows no redirect', async (t) => {
  const { service, relay, clock, logged, connect, hear } = await chatRig(t);
  await connect();
  const messageId = await hear('đẹp quá');
  const cases = [
    [401, /鉴权失败/],
    [429, /过于频繁/],
    [502, /HTTP 502/],
    ['redirect', /网络失败/],
    ['not-json', /没有返回有效结果/],
    ['endless-body', /发送超时/],
    ['no-room', /未确认消息/],
  ] as const;
  for (const [fault, text] of cases) {
    // Past the send limits, because a failed post keeps its turn.
    clock.tick(60_000);
    const { previewId } = await service.prepareManualReply({ messageId, chineseText: '谢谢' });
    if (fault === 'no-room') relay.setRoom(null);
    else relay.httpFaults.push(fault);
    // Not awaited yet: the endless body only ends when the clock moves, which happens two steps
    // below.
    const refused = assert.rejects(service.sendPreparedReply({ previewId, confirmedSafetyReview: true }), text);
    await until(() => relay.httpFaults.length === 0);
    if (fault === 'endless-body') clock.tick(10_000);
    await refused;
    // The failed preview is refused before any request, so this second try must add nothing to the
    // list checked below.
    await assert.rejects(service.sendPreparedReply(previewId), /上次发送失败/);
  }
  // One request for each case and no other path: neither a repeat nor a followed redirect.
  assert.deepEqual(
    relay.requests.map(({ url }) => url.pathname),
    cases.map(() => '/chat-send'),
  );
  // Index 2 is the third case, the 502.
  assert.partialDeepStrictEqual(logged('send_diagnostic')[2], {
    phase: 'response_headers',
    httpStatus: 502,
    transport: { requestCount: 1, sendHeadersCount: 1, bodySentCount: 1, lastStatusCode: 502 },
  });
});

// HTTP success and `ok: true` are not enough; without a confirmed message the reply counts as
// failed.
test('only an answer that says so confirms that a reply is in the room', async (t) => {
  const { service, details, connect, hear } = await chatRig(t, {}, { fetch: async () => Response.json({ ok: true }) });
  await connect();
  await hear('how much');
  assert.equal((await until(() => details('reply')[0])).delivered, false);
  assert.partialDeepStrictEqual(service.snapshot(), { sentCount: 0, failedCount: 1 });
});

test('a preview outlives a refusal by the consent or the limits, but not five minutes and not a stop', async (t) => {
  let consent = true;
  const requireConsent = async () => assert.ok(consent, '请先同意');
  const { service, relay, clock, details, connect, hear } = await chatRig(t, {}, { requireConsent });
  await connect();
  const messageId = await hear('ok');
  const prepare = (chineseText: string, targetLanguage = 'zh') =>
    service.prepareManualReply({ messageId, chineseText, targetLanguage });
  const send = ({ previewId }: { previewId: string }) =>
    service.sendPreparedReply({ previewId, confirmedSafetyReview: true });
  await assert.rejects(prepare('好', ''), /手动选择回复语言/);
  // '𠮷' takes two UTF-16 units, so 151 of them have a length of 302. That 150 pass below shows
  // that the limit counts characters, not units.
  await assert.rejects(prepare('𠮷'.repeat(151)), /中文回复超过 150/);
  const [first, second, third] = [await prepare('𠮷'.repeat(150)), await prepare('好'), await prepare('行')];
  await assert.rejects(service.sendPreparedReply(first.previewId), /必须先勾选/);
  consent = false;
  // The refusal leaves the preview 'ready', and the same one is sent two lines later.
  await assert.rejects(send(first), /请先同意/);
  consent = true;
  await send(first);
  await assert.rejects(send(second), /距离上一条/);
  // Exactly five minutes after the previews were made, the second is still valid, and the cooldown
  // that refused it is over. One more minute makes the third too old.
  clock.tick(300_000);
  await send(second);
  clock.tick(60_000);
  await assert.rejects(send(third), /预览已过期/);

  relay.httpFaults.push('silence');
  const sending = send(await prepare('再见'));
  await until(() => relay.httpFaults.length === 0);
  service.stop();
  await assert.rejects(sending, { message: '公屏会话已停止，本次发送已取消' });
  // Only the first two sends are reported; neither the refusals nor the send cut off by the stop
  // leave a reply event.
  assert.equal(details('reply').length, 2);
});

// The question must still be held after 200 newer comments. Hearts are used because they need no
// translation.
test('an answer reaches its question through a crowd that wrote while the seller typed', async (t) => {
  const { service, relay, clock, connect, hear } = await chatRig(t);
  await connect();
  const messageId = await hear('ok');
  for (let count = 0; count < 200; count += 50) {
    clock.tick(1000);
    for (let viewer = 0; viewer < 50; viewer++) relay.say('❤️', `viewer ${count + viewer}`);
    // The question itself, the batches before and the 50 of this one.
    await until(() => service.snapshot().receivedCount === 1 + count + 50);
  }
  assert.equal(
    (await service.prepareManualReply({ messageId, chineseText: '纯棉', targetLanguage: 'en' })).nickname,
    'viewer',
  );
});

// The target language is read anew for each probe, so one service can play four sales. A Hebrew or
// Chinese sale is tested with English. The last request is looked at because the outgoing
// direction is tried second.
test('the preflight tries a reply in a language that the chat has, whatever the sale speaks', async (t) => {
  let language = '';
  const { service, model } = await chatRig(t, {}, { getTargetLanguage: () => language });
  for (const [sale, reply] of Object.entries({ th: 'Thai', fil: 'Tagalog', he: 'English', zh: 'English' })) {
    language = sale;
    assert.equal((await service.probe()).checks.translation.status, 'pass');
    assert.partialDeepStrictEqual(model.requests.at(-1), { body: { translation_options: { target_lang: reply } } });
  }
});

test('the preflight judges quota and faults of the relay, and goes on to the translations', async (t) => {
  const { service, relay } = await chatRig(t);
  const cases = [
    [{ remaining: 0 }, undefined, 'failed', /已用尽/],
    [{ remaining: '5' }, undefined, 'unknown', /可核验的完整额度/],
    [{}, 403, 'failed', /核对 API Key/],
    [{}, 'redirect', 'failed', /网络或凭据/],
  ] as const;
  for (const [plan, fault, status, message] of cases) {
    // The plan keeps its changes, so '5' is still there in the last two cases, where the fault
    // decides. As a string it is no quota that can be verified, hence 'unknown'.
    Object.assign(relay.plan, plan);
    if (fault) relay.httpFaults.push(fault);
    // Two probes at once share one run and one result, so a single queued fault is enough for
    // both.
    const [result, joined] = await Promise.all([service.probe(), service.probe()]);
    assert.equal(joined, result);
    assert.partialDeepStrictEqual(result, {
      ok: false,
      checks: { transport: { status }, translation: { status: 'pass' } },
    });
    assert.match(result.checks.transport.message, message);
  }
});

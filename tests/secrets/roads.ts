// The roads on which a secret travels through the real application, the failing ones too. They are walked in order.
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { until } from '../../desktop/src/base/testing/until.ts';
import { PRIVACY_VERSION } from '../../desktop/src/shared/host/agreements.ts';
import type { Settings } from '../../desktop/src/shared/host/settings.ts';
import { CONTEXT_TEXT_MODEL } from '../../desktop/src/shared/memory/context-memory.ts';
import type { LineFault } from '../../stand-ins/speech/faults.ts';
import type { StandIn } from '../../stand-ins/speech/server.ts';
import { watchTexts, type ReadySeller, type Road } from '../harness/ready-seller.ts';
import { PLANTED } from './planted.ts';

/**
 * The first road registers this account, and the sign-ins on the second road use it.
 */
const LOGIN = { identifier: '13712345678', password: PLANTED.password };
/**
 * The platform route has no key of the user's own, so nothing is passed for it.
 */
const KEYS = { platform: undefined, qwen: PLANTED.qwenKey, volcengine: PLANTED.volcengineKey };

const prepare = (seller: ReadySeller, road: Road, changes: Partial<Settings> = {}) =>
  seller.prepare(road, changes, KEYS[road]);

/** How many records of the operations log have such a type. */
function logged({ desktop }: ReadySeller, type: RegExp): number {
  // Reads the whole log anew on every call, so callers compare the count before an event with the
  // count after it.
  const lines = globSync(join(desktop.userData, 'logs/*')).flatMap((file) => readFileSync(file, 'utf8').split('\n'));
  // A line without a type, such as the empty one after the last line break, counts as an empty
  // type. A pattern that matches the empty string would count it.
  return lines.filter((line) => type.test(/"type":"([^"]*)"/.exec(line)?.[1] ?? '')).length;
}

/** Speaks until the page lists one more translation. */
async function sayOne({ main, say }: ReadySeller): Promise<void> {
  // Only rows with the planted word count, which each translation of the planted script has.
  const rows = main.locator('#translation-history-list .sentence-row', { hasText: PLANTED.translated });
  const before = await rows.count();
  await say(0);
  // The count is compared with the one taken before speaking, because earlier sentences stay in
  // the list.
  await until(async () => (await rows.count()) > before);
}

/** Through the shell's form, because a browser may remember what was typed into a field. */
async function register({ ask, main }: ReadySeller): Promise<void> {
  await ask('logoutMembership');
  // The sign-out went past the page, which shows the form for a new account only after it has
  // loaded again.
  await main.reload();
  await main.getByRole('button', { name: '注册账号', exact: true }).click();
  const form = main.getByRole('dialog');
  await form.getByLabel('手机号').fill(LOGIN.identifier);
  await form.getByRole('button', { name: '获取验证码' }).click();
  await form.getByText('验证码已发送').waitFor();
  // Typed key by key, as a person would, so that the field sees every intermediate value.
  await form.getByLabel('短信验证码').pressSequentially(PLANTED.verificationCode);
  await form.getByLabel('设置密码').pressSequentially(PLANTED.password);
  await form.getByLabel('我已阅读并同意以上三份协议').check();
  await form.getByRole('button', { name: '注册并登录' }).click();
  // This question appears only behind the form, so the registration is complete and the next road
  // can begin.
  await main.getByText('想翻译成哪种语言？').waitFor();
}

async function failToSignIn({ ask, standIns: { membership } }: ReadySeller): Promise<void> {
  // Both secrets of the sign-in in one string, so that a faulty answer repeats them and any place
  // that keeps the answer gives itself away.
  const quote = `${PLANTED.password} ${PLANTED.verificationCode}`;
  // The answers reach different ways of failing: a lost connection, a text that is not JSON, a
  // JSON text that breaks off at an unquoted value, and two proper errors, one with the secrets in
  // its message and one with them as its code.
  const faults = [
    { drop: true },
    { raw: `Bad gateway: ${quote}`, status: 502 },
    { raw: `{"token": ${quote}` },
    { raw: JSON.stringify({ error: { code: 'INVALID_CREDENTIALS', message: quote } }), status: 401 },
    { raw: JSON.stringify({ error: { code: quote } }), status: 400 },
  ] as const;
  await ask('logoutMembership');
  // A wrong password without any planted fault: one letter more than the right one.
  await assert.rejects(ask('loginMembership', { ...LOGIN, password: `${PLANTED.password}x` }));
  for (const fault of faults) {
    // The fault is set for the next request of that route, so it has to be renewed before every
    // attempt.
    membership.state.next['POST auth/login'] = fault;
    await assert.rejects(ask('loginMembership', LOGIN));
  }
  // The later roads need a signed-in member, so this one ends with a sign-in that succeeds.
  await ask('loginMembership', LOGIN);
}

/** Through the fields of the settings form, which must not carry a typed key into the settings. */
async function enterKeys(seller: ReadySeller): Promise<void> {
  const { ask, type, press, pressDialogButton } = seller;
  // Consent to the channel comes before its credentials are entered.
  await ask('setSeparateConsent', { consent_type: 'vodivezi_channel', granted: true, text_version: PRIVACY_VERSION });
  await prepare(seller, 'qwen');
  await type('public-chat-api-key', PLANTED.relayKey);
  await type('public-chat-session-cookie', `sessionid=${PLANTED.relayLogin}; tt-target-idc=sg`);
  await press('public-chat-save-credentials');
  // Pressing the button returns before the host has stored anything, so the status is polled.
  await until(async () => (await ask('getCredentialStatuses')).vodivezi.configured);
  await type('context-memory-api-key', PLANTED.contextKey);
  await press('context-memory-save');
  await pressDialogButton('加密保存');
  await until(async () => (await ask('getContextMemoryConfiguration')).configured);
  // The request waits for its confirmation dialog, so the button has to be pressed while the
  // request is pending.
  await Promise.all([ask('setContextMemoryEnabled', true), pressDialogButton('启用')]);
  // Settings are stored in the clear, so a key slipped in among them has to be refused and not
  // merely dropped.
  await assert.rejects(
    ask('saveSettings', { ...(await ask('getBootstrap')).settings, ...{ apiKey: PLANTED.qwenKey } }),
  );
  // Here the cookie is the bare login, without the `sessionid=` name that was typed above. The
  // refusal must not carry either value to the page.
  await assert.rejects(
    ask('saveCredentials', 'vodivezi', { apiKey: PLANTED.relayKey, sessionCookie: PLANTED.relayLogin }),
  );
}

async function checkTextServices({ ask, standIns, pressDialogButton }: ReadySeller): Promise<void> {
  // The service first refuses the request, then answers it with the key as its content.
  for (const fault of ['status-401', { content: PLANTED.contextKey }] as const) {
    standIns.text.faults.push(fault);
    await Promise.all([assert.rejects(ask('testContextMemoryConnection')), pressDialogButton('调用一次')]);
  }
  // The relay's key is a part of the address, which a library's error may quote.
  for (const fault of [401, 'redirect', 'lost-answer'] as const) {
    standIns.chatRelay.httpFaults.push(fault);
    await ask('probePublicChat');
    // An empty list proves that the probe reached the relay and met the fault. Without this a
    // probe that never dialled would pass unnoticed.
    assert.deepEqual(standIns.chatRelay.httpFaults, []);
  }
}

async function sellWithChatAndMemory(seller: ReadySeller): Promise<void> {
  const { ask, standIns } = seller;
  const { chatRelay, text } = standIns;
  // The current chat settings are read first, so that the change below keeps the members that it
  // does not name.
  const { publicChat } = (await ask('getBootstrap')).settings;
  await prepare(seller, 'qwen', {
    subtitleDisplayMode: 'target-and-source',
    publicChat: { ...publicChat, enabled: true, autoReplyEnabled: true, channel: 'shop.one' },
  });
  // The text services are tried before the session starts, so their planted faults are used up and
  // cannot strike a call of the sale.
  await checkTextServices(seller);
  await ask('upsertMemory', { sourceText: '直播间', targetText: 'live stream', targetLanguage: 'en' });
  await seller.press('show-overlay-button');
  // The watch begins before the session does, because a subtitle may be gone again by the time one
  // looks.
  const sources = await watchTexts(await seller.page('overlay'), '#overlay-source');
  await seller.start();
  await sayOne(seller);
  // Waits for the reminder's window, which the risky claim in the sentence opens.
  await seller.page('reminder');
  await until(async () => (await sources()).some((source) => source.includes(PLANTED.spoken)));

  await until(async () => (await ask('getPublicChatStatus')).actualProviderConnection);
  chatRelay.say('giá bao nhiêu?', 'Lan');
  // Two things must have happened: a reply was posted to the chat, and the text service was called
  // with another model than that of the context memory.
  await until(() => chatRelay.posted.length && text.requests.some(({ body }) => body.model !== CONTEXT_TEXT_MODEL));
  const dials = chatRelay.dials.length;
  // The first new dial is dropped while it opens, so the chat has to dial twice to come back. With
  // one dial so far, the wait below ends at the third.
  chatRelay.dialFaults.push('drop-opening');
  chatRelay.send({ event: 'error', message: `${PLANTED.relayKey} ${PLANTED.relayLogin}` });
  chatRelay.send(`not JSON: ${PLANTED.relayKey}`);
  chatRelay.dropAll();
  await until(() => chatRelay.dials.length > dials + 1);

  // The context memory calls its model only after minutes of speech, so the test says the rest in the page's place.
  const sessionId = (await ask('getSessionMetrics', 'current'))!.sessionId;
  // The loop below waits for two requests more than now: the one that gets the planted answer, and
  // another after it.
  const requests = text.requests.length;
  text.faults.push({ content: `${PLANTED.contextKey} ${PLANTED.spoken}` });
  for (let sentence = 0; text.requests.length < requests + 2; sentence++) {
    assert.ok(sentence < 500, 'The context memory never called its model');
    // The clause is repeated eight times to make the text long, and 1 to 50 further characters
    // make each sentence differ from the one before. Sentence 0 ends with one, sentence 49 with
    // fifty, and sentence 50 starts again with one.
    const stableSourceText = `${PLANTED.spoken}的颜色是蓝色，`.repeat(8) + '好'.repeat(1 + (sentence % 50));
    await ask('updateMemoryWorkingContext', { sessionId, stableSourceText, sourceId: `s${sentence}`, isFinal: true });
  }
  await seller.stop();
}

/** The ways in which a provider may repeat the key that it was given, and the sentence. */
function quotingFaults(key: string): LineFault[] {
  // This text is also the reason of a close frame, which WebSocket limits to 123 bytes. With the
  // Qwen key it has 56: 8 for "Refused ", 21 for the key, 4 for " at ", 12 for the four Chinese
  // characters, 1 for the space and 10 for the last word.
  const message = `Refused ${key} at ${PLANTED.spoken} ${PLANTED.translated}`;
  // The key stands in every member, since a log that leaves out the message may still record the
  // code or the type.
  const error = { code: key, type: key, param: key, trace_id: key, message };
  // The order matters to the callers: one picks the faults by index, another strikes with the
  // first and queues the rest. The second frame is bare text, which no JSON parser accepts.
  return [
    { kind: 'error', message },
    { kind: 'legacy-error', message },
    { kind: 'frame', frame: JSON.stringify({ type: 'error', error }) },
    { kind: 'frame', frame: message },
    { kind: 'close', code: 1008, reason: message },
  ];
}

/**
 * Reads the key from the newest connection and not from `PLANTED`, because on the platform route
 * it is a token issued during the run.
 */
function keyGivenTo({ connections }: StandIn<unknown>): string {
  const { headers } = connections.at(-1)!;
  // One header holds the key bare, the other behind a scheme: "Bearer abc" becomes "abc".
  return String(headers['x-api-key'] ?? headers.authorization).replace('Bearer ', '');
}

async function probeInVain({ ask }: ReadySeller, peer: StandIn<unknown>): Promise<void> {
  const connectionId = (await ask('getApiConnections')).connections.at(-1)!.id;
  // The list is built once, before the first probe, from the key that the last session used. A
  // refusal with status 401 comes before the five quoting faults.
  for (const fault of [{ kind: 'refuse', status: 401 } as const, ...quotingFaults(keyGivenTo(peer))]) {
    peer.faults.push(fault);
    // The probe may reject or report a failure. Either will do, as only what it leaves behind
    // matters.
    await ask('probeApiConnection', { connectionId, targetLanguage: 'en', outputMode: 'voice' }).catch(() => {});
    // The fault has been used up, so the probe did dial the peer.
    assert.deepEqual(peer.faults, []);
  }
}

async function goLive(seller: ReadySeller, road: Road): Promise<void> {
  await prepare(seller, road);
  await seller.start();
}

/** Some faults end a session, so each gets a new one. */
async function failToTranslate(seller: ReadySeller, road: Road, peer: StandIn<unknown>): Promise<void> {
  // Counts the records of trouble with a provider, whichever kind a fault leads to.
  const noticed = () => logged(seller, /^renderer\.provider\..*(error|closed|failed|reconnect)/);
  // Only the indexes 0 to 4 are wanted here. The faults themselves are made anew in each round,
  // once the session has a connection and its key can be read.
  for (const index of quotingFaults('').keys()) {
    await goLive(seller, road);
    // One sentence in the first session is enough to show that the route works before it is made
    // to fail.
    if (index === 0) await sayOne(seller);
    const before = noticed();
    const connection = peer.connections.at(-1)!;
    connection.strike(quotingFaults(keyGivenTo(peer))[index]!);
    // An error frame may leave the connection open. The close after it makes every round end the
    // same way.
    connection.strike({ kind: 'close', code: 1011 });
    // Both are needed: the connection is gone, and the application has logged something that was
    // not there before. Going on earlier could start the next session before the fault was
    // handled.
    await until(() => connection.closed && noticed() > before);
  }
  await seller.ask('stopRuntime', 'user');
  // The platform route has no key of the user's own to probe with.
  if (road !== 'platform') await probeInVain(seller, peer);
}

/** The first fault strikes in the middle of a clause, and the others as the voice tries to come back. */
async function failToSpeak(seller: ReadySeller, peer: StandIn<unknown>): Promise<void> {
  // A first sentence that works ensures that the voice has a connection to strike.
  await sayOne(seller);
  const connection = peer.connections.at(-1)!;
  const [first, ...others] = quotingFaults(keyGivenTo(peer));
  // From here on the voice service does not answer, so the next sentence is still being spoken
  // when the fault arrives.
  connection.strike({ kind: 'silent' });
  await sayOne(seller);
  // Queued before the strike, because the voice may dial again at once. Each of the four faults
  // then meets one attempt.
  peer.faults.push(...others);
  connection.strike(first!);
  // All four attempts have to fail and the last connection has to close, so this wait has a longer
  // limit of its own.
  await until(() => peer.faults.length === 0 && peer.connections.at(-1)!.closed, 120_000);
  await seller.ask('stopRuntime', 'user');
}

async function failVolcengineVoice(seller: ReadySeller): Promise<void> {
  await goLive(seller, 'volcengine');
  await failToSpeak(seller, seller.standIns.seedTts);
}

/** Volcengine translates, and Qwen speaks. */
async function failQwenVoice(seller: ReadySeller): Promise<void> {
  const { ask, main } = seller;
  // The Qwen connection chosen below has to exist already. It was saved on the earlier roads, so
  // this one cannot be walked alone.
  await prepare(seller, 'volcengine');
  const { connections } = await ask('getApiConnections');
  const idOf = (provider: string) => connections.find(({ name }) => name === provider)!.id;
  await ask('selectApiConnections', { unifiedConnectionId: idOf('volcengine'), voiceConnectionId: idOf('qwen') });
  // The choice was made past the page, which takes it up when it loads again.
  await main.reload();
  await main.locator('#shell-root main').waitFor({ state: 'attached' });
  await seller.start();
  // Qwen is only the voice here, so the translation goes on while its connections fail.
  await failToSpeak(seller, seller.standIns.qwen);
}

/** The session runs on, for the kill. */
async function sellThroughOutage(seller: ReadySeller): Promise<void> {
  const { qwen, membership } = seller.standIns;
  await goLive(seller, 'platform');
  const quote = `Refused ${keyGivenTo(qwen)}`;
  // The drop and the refused dial are counted from here. With 3 connections now, the wait below
  // ends at the fifth: the fourth is refused with 503, and the one after it gets through.
  const dials = qwen.connections.length;
  // The heartbeat of the platform's session fails in the same outage, with an answer that repeats
  // the token.
  membership.state.next['POST platform-sessions/:id/heartbeat'] = { raw: quote, status: 502 };
  // Queued before the drop, so that the first new dial is sure to meet it.
  qwen.faults.push({ kind: 'refuse', status: 503 });
  qwen.connections.at(-1)!.strike({ kind: 'drop' });
  await until(() => qwen.connections.length > dials + 1);
  // A new translation proves that the session has survived the outage.
  await sayOne(seller);
}

/**
 * The order is part of the meaning. The registration creates the account for the sign-ins, the
 * entered keys serve the sale and the failing providers, and the last road leaves its session
 * running, so no road can follow it.
 */
export const ROADS: Record<string, (seller: ReadySeller) => Promise<void>> = {
  'a registration': register,
  'sign-ins that fail': failToSignIn,
  'the keys are entered': enterKeys,
  'a sale with the chat and the context memory': sellWithChatAndMemory,
  'Qwen fails': (seller) => failToTranslate(seller, 'qwen', seller.standIns.qwen),
  'Volcengine fails': (seller) => failToTranslate(seller, 'volcengine', seller.standIns.volcengineAst),
  "Volcengine's voice fails": failVolcengineVoice,
  "Qwen's voice fails": failQwenVoice,
  'the platform route fails': (seller) => failToTranslate(seller, 'platform', seller.standIns.qwen),
  'an outage on the platform route': sellThroughOutage,
};

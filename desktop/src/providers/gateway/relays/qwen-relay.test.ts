import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { Fault, LineFault } from '../../../../../stand-ins/speech/faults.ts';
import { saleScript } from '../../../../../stand-ins/speech/script.ts';
import { pcmBytes } from '../../../../../stand-ins/wav.ts';
import { mandarinSpeech } from '../../../../../tests/fixtures/speech/mandarin.ts';
import { until } from '../../../base/testing/until.ts';
import { classifyQwenServerFrame } from '../../../shared/providers/qwen-frames.ts';
import { QWEN38_MODEL } from '../../../shared/providers/realtime-events.ts';
import { asRecord, type PlainRecord } from '../../../shared/values.ts';
import { append, appends, appendText, commit, failure, finish } from '../testing/page.ts';
import { translationSession, ttsSession, update } from '../testing/page.ts';
import { closeSeenBy, KEY, startRig, type Rig, type RigOptions } from '../testing/rig.ts';
import { createQwenRelay } from './qwen-relay.ts';

const PATH = '/api/realtime/qwen';
/**
 * The common beginning of the two event types that carry the recognised source text.
 */
const SOURCE = 'conversation.item.input_audio_transcription';
const PROVIDER_FAILED = [1011, 'provider failed'];
/**
 * A model for which the relay passes the page's texts on unchanged, where the default model has
 * them rewritten.
 */
const olderModel = { qwen: { realtimeModel: 'qwen3.5-livetranslate-flash-realtime' } };

/**
 * Waits for the first event, so the provider's connection exists when a test strikes it. That
 * event is number 0 in the page's list.
 */
async function openSession(t: TestContext, options?: RigOptions) {
  const rig = await startRig(t, options);
  const page = await rig.openPage(PATH);
  await page.hear('session.created');
  return { rig, page, provider: rig.qwen.connections[0]! };
}

test('speech goes up byte for byte; source, translation and voice come down', async (t) => {
  const { rig, page, provider } = await openSession(t);
  const speech = mandarinSpeech();
  // The page speaks the older form of the session; the provider's request below shows what the
  // relay makes of it.
  page.send(update({ ...translationSession, modalities: ['text', 'audio'], voice: 'Ethan' }));
  await page.hear('session.updated');
  page.send(...appends(speech), finish);
  await page.hear('session.finished');
  // A clean close by the provider after the end of the session is passed on as a success, not as a
  // failure.
  provider.strike({ kind: 'close', code: 1000 });
  assert.deepEqual(await page.closed, [1000, 'finished']);

  assert.ok(provider.audio().equals(pcmBytes(speech.samples)));
  assert.deepEqual(provider.requests[0]?.session, {
    output_modalities: ['text', 'audio'],
    audio: { input: { turn_detection: translationSession.turn_detection }, output: { voice: 'Ethan' } },
    translation: { language: 'en' },
    voice: 'Ethan',
  });
  // The speech of the fixture covers the first three sentences of the script.
  const said = saleScript().sentences.slice(0, 3);
  const [source, translation] = [said.map((s) => s.source).join(''), said.map((s) => s.translation).join('')];
  // The pieces joined must equal the complete text, so no delta was lost or repeated on the way
  // down.
  assert.equal(page.joined(`${SOURCE}.delta`, 'delta'), source);
  assert.equal(page.joined(`${SOURCE}.completed`, 'transcript'), source);
  assert.equal(page.joined('response.audio_transcript.delta', 'delta'), translation);
  assert.equal(page.joined('response.audio_transcript.done', 'transcript'), translation);
  assert.ok(page.audio().length > 3 * 48_000);
  assert.equal(page.events.at(-1)?.type, 'session.finished');
  assert.equal(rig.logged('direct.qwen.closed')[0]?.wasClean, true);
});

test('an older model gets the texts of the page as they are, JSON or not', async (t) => {
  const { page, provider } = await openSession(t, olderModel);
  // The spaces around and inside the first text would vanish if the relay parsed it and wrote it
  // again. The second can't be parsed at all.
  const texts = [' { "type": "session.update", "session": { "voice": "Cherry" } } ', '不是 JSON'];
  page.send(...texts);
  await page.hear('error');
  assert.deepEqual(provider.frames.map(String), texts);
});

test('the separate voice goes to the TTS model', async (t) => {
  const rig = await startRig(t);
  const page = await rig.openPage('/api/tts/qwen');
  page.send(update(ttsSession), appendText('Welcome.'), commit, finish);
  await page.hear('session.finished');
  page.socket.close(1000);
  await until(() => rig.qwen.connections[0]?.closed);
  // Unlike the translation session above, this one arrives exactly as the page sent it.
  assert.deepEqual(rig.qwen.connections[0]?.requests[0]?.session, ttsSession);
  assert.ok(page.audio().length > 0);
  assert.equal(rig.logged('direct.qwen_tts.connected').length, 1);
});

/** A page that has sent its session, and a relay that waits to dial again. */
async function afterDroppedOpening(t: TestContext, ...laterFaults: Fault[]) {
  // Faults are used up in order, one for each connection: the first opening is dropped, and the
  // later ones decide what the retry meets.
  const rig = await startRig(t, { standIns: { faults: [{ kind: 'drop-opening' }, ...laterFaults] } });
  const page = await rig.openPage(PATH);
  page.send(update());
  // The relay must hold the session update before the retry, or the test would not show that it is
  // kept and sent afterwards.
  await page.handled();
  await until(() => rig.logged('direct.qwen.connect_retry_scheduled').length);
  return { rig, page };
}

test('after a dropped opening the conversation starts, with one "session.update"', async (t) => {
  const { rig, page } = await afterDroppedOpening(t);
  // Exactly the delay before the second attempt.
  rig.clock.tick(200);
  await page.hear('session.updated');
  const types = rig.qwen.connections.map(({ requests }) => requests.map(({ type }) => type));
  // The first connection got nothing and the second got the update once, so the queue was neither
  // lost nor sent twice.
  assert.deepEqual(types, [[], ['session.update']]);
  assert.deepEqual(
    rig.log.slice(2).map(({ type }) => type.replace('direct.qwen.', '')),
    [
      'connect_retry_scheduled',
      'connect_retry_attempted',
      'connected',
      'connect_retry_opened',
      'connect_retry_provider_response',
    ],
  );
});

test('a second dropped opening is the end', async (t) => {
  // The second attempt fails just like the first, which would be retried, so only the count of
  // attempts ends it.
  const { rig, page } = await afterDroppedOpening(t, { kind: 'drop-opening' });
  rig.clock.tick(200);
  assert.deepEqual(await page.closed, PROVIDER_FAILED);
  assert.partialDeepStrictEqual(rig.logged('direct.qwen.failed'), [{ code: 'ECONNRESET' }]);
  assert.equal(rig.clock.pendingTimers, 0);
});

// At 199 ms the relay still waits to dial; at 200 ms the second attempt is on its way and not yet
// open. Sound must stop the relay in both states, and the log tells them apart.
for (const [waitedMs, reason] of [
  [199, 'unsafe-message-during-retry-backoff'],
  [200, 'unsafe-message-during-attempt2-connecting'],
] as const)
  test(`sound ${waitedMs} ms into a retry cancels it`, async (t) => {
    // The second opening is held, so that it can't succeed before the sound arrives.
    const { rig, page } = await afterDroppedOpening(t, { kind: 'hold-opening' });
    rig.clock.tick(waitedMs);
    page.send(append(Buffer.alloc(2)));
    assert.deepEqual(await page.closed, PROVIDER_FAILED);
    assert.deepEqual(page.events, [failure('千问连接重试等待期间收到不可安全重放的业务消息，本次会话已停止')]);
    // The two messages are the session update sent before the retry and the sound that made the
    // queue unsafe.
    assert.deepEqual(rig.logged('direct.qwen.connect_retry_cancelled'), [{ reason, queuedMessageCount: 2 }]);
    assert.equal(rig.clock.pendingTimers, 0);
  });

test('a refusal is not tried again', async (t) => {
  const rig = await startRig(t, { standIns: { keys: ['another key'] } });
  const page = await rig.openPage(PATH);
  assert.deepEqual(await page.closed, PROVIDER_FAILED);
  // The status shows a refusal, which a second attempt would only repeat. Hence one error and no
  // retry.
  assert.deepEqual(page.events, [failure('Unexpected server response: 401')]);
});

const UNRECOGNISED = '千问返回了无法识别的协议帧';
/**
 * Each row lets either the page or the provider break the protocol, and names the message that
 * page and log must both give.
 */
const failures: [string, { page?: string | Buffer; provider?: LineFault }, string][] = [
  ['a binary frame of the page', { page: Buffer.of(1) }, '本机界面发送了不支持的二进制控制消息'],
  ['page text that is not JSON', { page: '{' }, '本机界面发送了无效的千问控制消息'],
  ['a cut-off frame', { provider: { kind: 'malformed' } }, UNRECOGNISED],
  ['a frame without a type', { provider: { kind: 'frame', frame: '{"event":"x"}' } }, UNRECOGNISED],
  ['an oversized frame', { provider: { kind: 'oversized' } }, 'Max payload size exceeded'],
];
for (const [what, cause, message] of failures)
  test(`${what} fails the relay`, async (t) => {
    const { rig, page, provider } = await openSession(t);
    if (cause.page) page.send(cause.page);
    if (cause.provider) provider.strike(cause.provider);
    assert.deepEqual(await page.closed, PROVIDER_FAILED);
    // The first event is the "session.created" from the opening; after it comes one error and
    // nothing more.
    assert.deepEqual(page.events.slice(1), [failure(message)]);
    assert.partialDeepStrictEqual(rig.logged('direct.qwen.failed'), [{ message }]);
  });

/** Its last words must not pass for a refused account. */
const UNHEARD = 'no semantic result after merged audio exceeded 60s, workspace quota';

test('an old-style error reaches the page and the log as hashes only', async (t) => {
  const { rig, page, provider } = await openSession(t);
  // The key stands in the code and recognisable words in the message, so a field passed on
  // unhashed would show up.
  const frame = JSON.stringify({ code: KEY, message: 'planted words: quota used up', request_id: 'planted request' });
  provider.strike({ kind: 'frame', frame });
  assert.deepEqual(await page.closed, [1011, 'provider error']);
  // The classifier reads the event that the page got, so it must recognise the rewritten form as
  // well. Its metadata is then expected in the log, which ties the two reports together.
  const verdict = classifyQwenServerFrame(page.events[1]);
  assert.ok(verdict.kind === 'normalized_legacy_provider_error');
  assert.equal(verdict.metadata.providerErrorCategory, 'quota');
  assert.deepEqual(rig.logged('direct.qwen.provider_error'), [
    { outcome: 'failed', ...verdict.metadata, rawProviderErrorPersisted: false },
  ]);
});

test("Qwen's own errors and unknown events pass without a close, but never with the key", async (t) => {
  const { page, provider } = await openSession(t);
  provider.strike({ kind: 'error', message: `Incorrect key ${KEY}.` });
  provider.strike({ kind: 'frame', frame: '{ "type": "new.event" }' });
  // An answer to this proves that the conversation is still alive after both events.
  page.send(update());
  await page.hear('session.updated');
  assert.equal(asRecord(page.events[1]?.error).message, 'Incorrect key [REDACTED].');
  // Number 2, after "session.created" and the error. The spaces show that an unknown event goes to
  // the page as text and isn't rewritten.
  assert.equal(page.texts[2], '{ "type": "new.event" }');
});

// Code 1006 stands for a connection lost without a close frame and may not be sent in one, so the
// relay needs a code of its own.
for (const code of [1006, 4000])
  test(`the provider's close ${code} is told as 1011, and its reason to nobody`, async (t) => {
    const { page, provider } = await openSession(t);
    provider.strike({ kind: 'close', code, reason: 'planted reason' });
    // The reason is the relay's fixed text, not the one planted above.
    assert.deepEqual(await page.closed, [1011, 'provider closed']);
  });

// The relay recognises a few reasons and tells the page the kind of failure in fixed words. The
// last row mentions a quota, but must be told as missing speech and not as a refused account.
for (const [what, reason, error] of [
  ['a refused account', 'your account is not in good standing', { message: 'Closed by the provider (quota)' }],
  [
    'a refused sentence',
    'Input data may contain inappropriate content.',
    { code: 'data_inspection_failed', message: 'Closed by the provider' },
  ],
  ['a minute without speech', UNHEARD, { code: 'no_semantic_result', message: 'Closed by the provider' }],
] as const)
  test(`a close for ${what} is told as such`, async (t) => {
    const { page, provider } = await openSession(t);
    provider.strike({ kind: 'close', code: 1007, reason: `planted: ${reason}` });
    await page.closed;
    // The whole list of errors is compared, so the planted words can't arrive in a second event.
    assert.deepEqual(page.heard('error'), [{ type: 'error', error }]);
  });

test('an error in a form of its own still says that the account is refused', async (t) => {
  const { page, provider } = await openSession(t);
  // Has no "type", so it isn't a valid frame, yet its code says what is wrong with the account.
  provider.strike({ kind: 'frame', frame: '{ "code": "Arrearage", "message": "planted" }' });
  await page.closed;
  // The cause comes before the protocol error, so a page that acts on the first error learns about
  // the account.
  assert.deepEqual(page.events.slice(-2), [
    failure('Closed by the provider (quota)'),
    failure('千问返回了无法识别的协议帧'),
  ]);
});

// Only a normal close by the page stays normal. Any other code, or none, becomes 1001 for the
// provider.
for (const [pageCode, providerCode] of [
  [1000, 1000],
  [4000, 1001],
  [undefined, 1001],
])
  test(`the page's close ${pageCode} reaches the provider as ${providerCode}`, async (t) => {
    const { rig, page } = await openSession(t);
    page.socket.close(pageCode);
    assert.deepEqual(await closeSeenBy(rig.qwen), [providerCode, 'local client closed']);
  });

/** Plays the platform's transport: it takes the upgrade and starts a relay of its own. */
async function onPlatformRoute(t: TestContext, fault: Fault, onProviderFrame?: (frame: PlainRecord) => void) {
  // The type is written out because the hook inside refers to the rig that this call is still
  // creating.
  const rig: Rig = await startRig(t, {
    standIns: { faults: [fault] },
    gateway: {
      hostedUpgrade({ request, socket, head }, server) {
        server.handleUpgrade(request, socket, head, (client) =>
          createQwenRelay(client, {
            kind: 'translation',
            config: { realtimeWsUrl: rig.qwen.url },
            // Gets the configured address and returns the complete one, with the model in the
            // query.
            endpoint: (url) => `${url}?model=${QWEN38_MODEL}`,
            credentials: { apiKey: KEY },
            directCredentialBoundary: true,
            disableOpeningRetry: true,
            logger: rig.logger,
            onProviderFrame,
          }),
        );
        // Tells the gateway that the request is taken, so it neither answers the socket nor starts
        // a relay of its own.
        return true;
      },
    },
  });
  return rig.openPage(PATH);
}

function refuseQuotedToken(frame: PlainRecord): void {
  // An assertion that fails throws out of the hook, which stands for a transport that rejects a
  // frame.
  assert.ok(!JSON.stringify(frame).includes(KEY));
}

/**
 * The page gets just these fixed messages on the platform's route. The two kinds that it must tell
 * apart carry a "type" besides the common code and message.
 */
const INTERRUPTED = { message: '平台直连连接中断，请重新连接' };
const FAILED = { code: 'DIRECT_PROVIDER_ERROR', message: '平台直连服务返回错误，请重试' };
const CONTENT_REFUSED = { type: 'data_inspection_failed', ...FAILED };
const NOTHING_HEARD = { type: 'no_semantic_result', ...FAILED };
/**
 * Each row gives the fault, the error that the page is told and the reason of the close. Faults of
 * the line or the protocol count as an interruption, errors that the provider states count as its
 * failure.
 */
const platformFailures: [string, Fault, object, string][] = [
  ['a dropped opening', { kind: 'drop-opening' }, INTERRUPTED, 'provider failed'],
  ['a binary frame', { kind: 'frame', frame: Buffer.of(1) }, INTERRUPTED, 'provider failed'],
  [
    'a frame that the hook refuses',
    { kind: 'frame', frame: `{"type":"x","y":"${KEY}"}` },
    INTERRUPTED,
    'provider failed',
  ],
  ['an error event', { kind: 'error', message: 'planted words' }, FAILED, 'provider error'],
  [
    'a refused sentence',
    { kind: 'error', message: 'Input data may contain inappropriate content.' },
    CONTENT_REFUSED,
    'provider error',
  ],
  [
    'a close for a refused sentence',
    { kind: 'close', code: 1011, reason: 'planted: DataInspectionFailed' },
    CONTENT_REFUSED,
    'provider closed',
  ],
  ['a minute without speech', { kind: 'error', message: UNHEARD }, NOTHING_HEARD, 'provider error'],
  [
    'a close for a minute without speech',
    { kind: 'close', code: 1007, reason: UNHEARD },
    NOTHING_HEARD,
    'provider closed',
  ],
];
for (const [what, fault, error, reason] of platformFailures)
  test(`on the platform's route ${what} is told in fixed words`, async (t) => {
    const page = await onPlatformRoute(t, fault, refuseQuotedToken);
    // Both lists are compared whole, so the page hears this one error and nothing of the
    // provider's frame or reason.
    assert.deepEqual([await page.closed, page.events], [[1011, reason], [{ type: 'error', error }]]);
  });

// Both frames carry the same code, so the message alone must tell a minute without speech from a
// wrong parameter.
for (const [message, code, category] of [
  [UNHEARD, 'no_semantic_result', 'other'],
  ['planted: the voice is not supported', 'InvalidParameter', 'parameter'],
])
  test(`on the platform's route an old-style error is told as ${code}, in no words of the provider`, async (t) => {
    const frame = JSON.stringify({ code: 'InvalidParameter', message, request_id: 'planted' });
    const page = await onPlatformRoute(t, { kind: 'frame', frame });
    assert.deepEqual(await page.closed, [1011, 'provider error']);
    // Classifies what the page received last, which shows that code and category survive although
    // the provider's words do not.
    const verdict = classifyQwenServerFrame(page.events.at(-1));
    assert.partialDeepStrictEqual(verdict, {
      metadata: { providerErrorCode: code, providerErrorCategory: category },
    });
  });

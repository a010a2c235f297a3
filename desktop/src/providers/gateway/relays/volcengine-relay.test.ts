import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { LineFault } from '../../../../../stand-ins/speech/faults.ts';
import { saleScript } from '../../../../../stand-ins/speech/script.ts';
import { astResponse } from '../../../../../stand-ins/speech/volcengine/ast-messages.ts';
import { pcmBytes } from '../../../../../stand-ins/wav.ts';
import { mandarinSpeech } from '../../../../../tests/fixtures/speech/mandarin.ts';
import { until } from '../../../base/testing/until.ts';
import { DEFAULT_PROVIDER_CONFIGS } from '../../../shared/providers/provider-configs.ts';
import { append, appends, failure, finish, translationSession, update } from '../testing/page.ts';
import { APP, closeSeenBy, KEY, startRig, type RigOptions } from '../testing/rig.ts';
import { astSessionOf, volcengineActualDialEvidence } from './volcengine-events.ts';

const PATH = '/api/realtime/volcengine';

/**
 * The generation is given as the text '7' and is expected in the dial log as the number 7.
 */
async function openSocket(t: TestContext, options?: RigOptions) {
  const rig = await startRig(t, options);
  const page = await rig.openPage(PATH, { connection_generation: '7' });
  // The page's socket can be open before the provider's is. Without this wait, `connections[0]`
  // might not exist yet.
  await until(() => rig.logged('direct.volcengine.connected').length);
  return { rig, page, provider: rig.volcengineAst.connections[0]! };
}

test('speech goes up byte for byte; source, translation and voice come down', async (t) => {
  const { rig, page, provider } = await openSocket(t);
  const speech = mandarinSpeech();
  page.send(update({ ...translationSession, modalities: ['text', 'audio'] }));
  const { session } = await page.hear('session.started');
  // This second update comes after the session has started. The count of event 100 below shows
  // that it does not start another one.
  page.send(update({ translation: { language: 'ja' } }), ...appends(speech), finish);
  assert.deepEqual(await page.closed, [1000, 'finished']);

  assert.ok(provider.audio().equals(pcmBytes(speech.samples)));
  // The id the page is told must be the one the relay put into its first request.
  assert.deepEqual(session, { id: provider.requests[0]?.requestMeta?.sessionId });
  assert.equal(provider.requests.filter((request) => request.event === 100).length, 1);
  // The speech covers the first three sentences of the script, hence the index 2 for the last one
  // and the counts of 3 below.
  const said = saleScript().sentences.slice(0, 3);
  for (const [type, side] of [
    ['source_transcript', 'source'],
    ['translation', 'translation'],
  ] as const) {
    const whole = said.map((sentence) => sentence[side]).join('');
    // Joined partial texts and joined final texts must both give the whole. So each partial
    // carries only new words, and none is lost or repeated.
    assert.deepEqual([page.joined(`${type}.text`, 'text'), page.joined(`${type}.done`, 'text')], [whole, whole]);
    const { start_time, end_time } = page.heard(`${type}.done`)[2]!;
    // The times are compared with where the third sentence lies in the recording. If it starts at
    // 4000 ms, anything from 3701 to 4299 passes.
    assert.ok(Math.abs(Number(start_time) - speech.spans[2]!.startMs) < 300);
    assert.ok(Math.abs(Number(end_time) - speech.spans[2]!.endMs) < 300);
  }
  for (const type of ['response.audio.started', 'response.audio.done']) assert.equal(page.heard(type).length, 3);
  assert.equal(page.heard('usage').length, 4);
  // More than 96,000 bytes in all, so an almost empty answer for the three sentences would fail.
  assert.ok(page.audio().length > 3 * 32_000);
  assert.deepEqual(page.events.at(-1), { type: 'session.finished' });
  assert.equal(rig.logged('direct.volcengine.actual_dial_observed')[0]?.connectionGeneration, 7);
});

test('what the page says too early is sent in order once the session has started', async (t) => {
  const rig = await startRig(t);
  const page = await rig.openPage(PATH);
  // The finish is sent before the session update and before the second piece of audio. It must
  // still reach the provider last, as 102, after both pieces (200) have followed the start (100).
  page.send(append(Buffer.of(1, 1)), finish, update(), append(Buffer.of(2, 2)));
  assert.deepEqual(await page.closed, [1000, 'finished']);
  const provider = rig.volcengineAst.connections[0]!;
  assert.deepEqual(
    provider.requests.map((request) => request.event),
    [100, 200, 200, 102],
  );
  assert.deepEqual(provider.audio(), Buffer.of(1, 1, 2, 2));
});

// With an API key present the app key goes out as its own value, unlike in the next test.
test('every credential is sent, and none comes back with an error', async (t) => {
  const { rig, page, provider } = await openSocket(t, {
    gateway: { getCredentials: async () => ({ apiKey: KEY, ...APP }) },
  });
  const names = ['x-api-key', 'x-api-app-id', 'x-api-app-key', 'x-api-access-key', 'x-api-resource-id'];
  assert.deepEqual(
    names.map((header) => provider.headers[header]),
    [KEY, APP.appId, APP.appKey, APP.accessKey, 'volc.service_type.10053'],
  );
  provider.strike({ kind: 'error', message: `${APP.appId} may not use ${APP.accessKey}` });
  assert.deepEqual(await page.hear('error'), {
    type: 'error',
    trace_id: rig.logged('direct.volcengine.trace')[0]?.providerTraceId,
    error: { message: '[REDACTED] may not use [REDACTED]', code: 45_000_001 },
  });
});

test('without an API key, the app id also goes out as the app key', async (t) => {
  const { appId, accessKey } = APP;
  const { provider } = await openSocket(t, { gateway: { getCredentials: async () => ({ appId, accessKey }) } });
  // Compares just these three headers and ignores the others that the dial adds.
  assert.partialDeepStrictEqual(provider.headers, {
    'x-api-app-id': appId,
    'x-api-app-key': appId,
    'x-api-access-key': accessKey,
  });
});

test('an error without an event number is an error all the same', async (t) => {
  const { page, provider } = await openSocket(t);
  const responseMeta = { statusCode: 45_000_001, message: 'quota exceeded' };
  // The frame has no event number, so only its status marks it as a failure. If the mapping looked
  // at the event first, the page would get a "provider.event" here.
  provider.strike({ kind: 'frame', frame: astResponse.encode({ responseMeta }) });
  const { error } = await page.hear('error');
  assert.deepEqual(error, { message: 'quota exceeded', code: 45_000_001 });
});

test('odd messages of either side are reported and leave the sockets open', async (t) => {
  const { page, provider } = await openSocket(t);
  // Only the first of these, which is not valid JSON, leads to a failure event. For 'null' and for
  // audio that is a number the page hears nothing, as the list below shows.
  page.send('{', 'null', { type: 'input_audio_buffer.append', audio: 5 });
  // Waits until the relay has dealt with the page's messages, so that their failure event surely
  // comes before the provider's frames.
  await page.handled();
  const succeeded = { responseMeta: { statusCode: 20_000_000 } };
  // In turn: a success without an event number, a mute, a final translation without times, and a
  // failure without message or status.
  for (const response of [succeeded, { event: 250, mutedDurationMs: 900 }, { event: 655, text: 'Hi' }, { event: 153 }])
    provider.strike({ kind: 'frame', frame: astResponse.encode(response) });
  page.send(update());
  // A session that can still start proves that nothing before it closed the relay.
  await page.hear('session.started');
  assert.deepEqual(page.events.slice(0, 4), [
    failure('本机界面发送了无效 JSON'),
    { type: 'provider.event', event: 0, status_code: 20_000_000, message: '' },
    { type: 'audio.muted', muted_duration_ms: 900 },
    { type: 'translation.done', text: 'Hi' },
  ]);
  // The failure had no text and no status, so the page gets the general message and code 0.
  assert.deepEqual(page.events[4]?.error, { message: '火山引擎会话失败', code: 0 });
});

/**
 * Each row has a cause on one side and the message that both the page and the log must show.
 */
const failures: [string, { page?: object; provider?: LineFault }, string][] = [
  ['a binary frame of the page', { page: Buffer.of(1) }, '本机界面发送了不支持的二进制控制消息'],
  [
    'Chinese as the target',
    { page: update({ translation: { language: 'zh' } }) },
    '豆包不支持该翻译目标语言，请重新选择',
  ],
  ['a cut-off frame', { provider: { kind: 'malformed' } }, 'Invalid protobuf field length'],
  ['an oversized frame', { provider: { kind: 'oversized' } }, 'Max payload size exceeded'],
];
for (const [what, cause, message] of failures)
  test(`${what} fails the relay`, async (t) => {
    const { rig, page, provider } = await openSocket(t);
    if (cause.page) page.send(cause.page);
    if (cause.provider) provider.strike(cause.provider);
    // The page must hear exactly one event, the failure, before the close with 1011.
    assert.deepEqual([await page.closed, page.events], [[1011, 'provider failed'], [failure(message)]]);
    assert.partialDeepStrictEqual(rig.logged('direct.volcengine.failed'), [{ message }]);
  });

test('a refusal, also one whose answer never ends, and a lost connection close the page with 1011', async (t) => {
  // The body never ends, so the refusal can be reported only once the relay stops waiting for the
  // rest.
  const outOfMoney = { kind: 'refuse', status: 403, body: 'planted quota exceeded', unfinished: true } as const;
  const rig = await startRig(t, {
    standIns: { faults: [outOfMoney, { kind: 'refuse', status: 429 }, { kind: 'drop' }] },
  });
  const unpaid = await rig.openPage(PATH);
  // Moves the rig's clock in steps of 100 ms until the page hears something, so the test need not
  // know how long the relay waits.
  while (unpaid.events.length === 0) await rig.clock.advance(100);
  // Of the provider's text only the short reason "quota" reaches the page. The word "planted" must
  // not appear.
  assert.deepEqual(unpaid.events, [failure('Unexpected server response: 403 (quota)')]);
  const refused = await rig.openPage(PATH);
  assert.deepEqual(await refused.closed, [1011, 'provider failed']);
  assert.deepEqual(refused.events, [failure('Unexpected server response: 429')]);
  // A dropped line counts as "provider closed", while the refusal before it counts as "provider
  // failed".
  assert.deepEqual(await (await rig.openPage(PATH)).closed, [1011, 'provider closed']);
});

test('a page that closes without a code closes the provider with 1001', async (t) => {
  const { rig, page } = await openSocket(t);
  // A close without a code is reported as 1005, which the WebSocket protocol forbids sending in a
  // close frame. The relay therefore has to choose another code for the provider.
  page.socket.close();
  assert.deepEqual(await closeSeenBy(rig.volcengineAst), [1001, 'local client closed']);
});

/**
 * The rows cover voice output, a language that has only text, modalities that are no array
 * together with an empty language, and no session at all.
 */
const sessions = [
  [{ modalities: ['text', 'audio'], translation: { language: 'ja' } }, 's2s', 'ja'],
  [{ modalities: ['text', 'audio'], translation: { language: 'ru' } }, 's2t', 'ru'],
  [{ modalities: 'audio', translation: { language: '' } }, 's2t', 'de'],
  [null, 's2t', 'de'],
] as const;
for (const [session, mode, targetLanguage] of sessions)
  test(`reads ${JSON.stringify(session)} as ${mode} into ${targetLanguage}`, () =>
    assert.deepEqual(astSessionOf(session, 'de'), { mode, targetLanguage, phrases: {} }));

test('the record of a dial names the host only when it is the official one', () => {
  const { hostname } = new URL(DEFAULT_PROVIDER_CONFIGS.volcengine.realtimeWsUrl);
  // The dot after the host name is deliberate: the recorded name must come out without it.
  assert.equal(volcengineActualDialEvidence(`wss://${hostname}./x`, 1).officialEndpointHost, hostname);
  assert.equal(volcengineActualDialEvidence('wss://private.example/x', 1).officialEndpointHost, null);
});

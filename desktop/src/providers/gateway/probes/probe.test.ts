import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Fault } from '../../../../../stand-ins/speech/faults.ts';
import { astResponse } from '../../../../../stand-ins/speech/volcengine/ast-messages.ts';
import { until } from '../../../base/testing/until.ts';
import type { ProviderId } from '../../../shared/providers/provider-types.ts';
import { speakingAs } from '../../../shared/providers/realtime-events.ts';
import { closeSeenBy, startRig, type RigOptions } from '../testing/rig.ts';
import { classifyProviderProbeFailure } from './probe-failures.ts';
import type { ProbeSubstitutes } from './probe-phase.ts';

/**
 * The complete result of a probe with a translation phase only. Comparisons with deepEqual also
 * fail on an extra field, so a latency or evidence class for a voice must be absent here.
 */
const passed = {
  ok: true,
  latencyMs: 0,
  actualProviderCall: true,
  providerResponseObserved: true,
  evidenceClass: 'real-provider-probe',
  splitTtsReady: false,
};
/**
 * The complete result when a separate voice was probed as well: both phases then report a latency
 * and an evidence class of their own.
 */
const bothPassed = {
  ...passed,
  splitTtsReady: true,
  translationLatencyMs: 0,
  ttsLatencyMs: 0,
  translationEvidenceClass: 'real-provider-probe',
  ttsEvidenceClass: 'real-provider-probe',
};

test("a good key: Qwen's own voice is asked for on the translation socket", async (t) => {
  const rig = await startRig(t);
  // The output mode is deliberately an unknown word, because whatever is neither "subtitles" nor
  // "original" has to count as voice.
  const result = await rig.gateway.probe('qwen', 'ja', 'anything else');
  // Integrated audio is ready because the session was accepted, yet audioVerified stays false, as
  // no sound was received.
  assert.deepEqual(result, { ...passed, integratedAudioSessionReady: true, audioVerified: false });
  await closeSeenBy(rig.qwen);
  const session = { output_modalities: ['text', 'audio'], translation: { language: 'ja' }, ...speakingAs('Tina') };
  // The opening message shows up as its session and the farewell, which has none, as its type.
  // Since all connections are flattened into one list, this also proves that no further socket
  // sent anything.
  assert.deepEqual(
    rig.qwen.connections.flatMap(({ requests }) => requests.map((request) => request.session ?? request.type)),
    [session, 'session.finish'],
  );
  // A deadline or closing timer left behind by a finished probe would show up here.
  assert.equal(rig.clock.pendingTimers, 0);
});

// With apiSource "platform" the translating model is asked for subtitles only, and the voice
// becomes a second phase.
test('a good key: on the platform Qwen speaks through its TTS', async (t) => {
  const rig = await startRig(t, { settings: { apiSource: 'platform' } });
  assert.deepEqual(await rig.gateway.probe('qwen', 'de', 'voice'), bothPassed);
  // The phases run one after the other, so index 1 is the TTS socket and its first request is the
  // session update.
  assert.partialDeepStrictEqual(rig.qwen.connections[1]?.requests[0], { session: { language_type: 'German' } });
  // The value is null and not false: the Qwen TTS probe only sets up a session, so there is no
  // audio to judge.
  assert.partialDeepStrictEqual(rig.logged('direct.qwen.probe'), [{ outcome: 'passed', ttsAudioVerified: null }]);
});

test('a good key: Seed TTS has to say a word, unless only subtitles are wanted', async (t) => {
  const rig = await startRig(t);
  // Russian passes here because only the translation is checked. The same target with a voice is
  // refused in the table of refusals below.
  assert.deepEqual(await rig.gateway.probe('volcengine', 'ru', 'subtitles'), passed);
  assert.equal(rig.seedTts.connections.length, 0);
  const result = await rig.gateway.probe('volcengine', 'fr');
  // The evidence class differs from the translation's because audio really arrived, and not merely
  // an accepted session.
  assert.deepEqual(result, { ...bothPassed, ttsEvidenceClass: 'real-provider-minimal-synthesis' });
  // The greeting travels in the third message of the connection, hence index 2.
  assert.partialDeepStrictEqual(rig.seedTts.connections[0]?.requests[2]?.payload, { req_params: { text: 'Bonjour.' } });
});

// These are the targets that have a greeting in seed-tts-probe.ts. A target without one makes the
// phase throw before it connects.
for (const target of ['en', 'pt', 'es', 'ja', 'id', 'de', 'fr'])
  test(`a good key: Seed TTS reads its greeting in "${target}"`, async (t) => {
    const rig = await startRig(t);
    assert.equal((await rig.gateway.probe('volcengine', target, 'voice')).splitTtsReady, true);
  });

const refuse = (status: number): Fault => ({ kind: 'refuse', status });
/**
 * The planted words stand for text from a provider. The expected messages are compared in full, so
 * a message that passed such words on to the user would fail the test.
 */
const says = (words: string): Fault => ({ kind: 'error', message: `planted words: ${words}` });
/**
 * The order is failure code, message for the user, and whether trying again makes sense.
 */
const AUTHENTICATION = ['authentication', '鉴权失败', false] as const;
const SPENT = ['quota-or-rate-limit', '配额或限流失败', false] as const;

type Service = 'qwen' | 'volcengineAst' | 'seedTts';
/**
 * The last column says whether the failure still proves contact with the provider. On the two
 * translation sockets a refused handshake or a bare close proves nothing, while a received message
 * does, even an error. Seed TTS differs: its refused handshakes are expected to count as observed.
 */
const faults: [Service, Fault, readonly [code: string, message: string, retryable: boolean], observed: boolean][] = [
  ['qwen', refuse(401), AUTHENTICATION, false],
  ['qwen', { kind: 'refuse', status: 403, body: 'planted Arrearage' }, SPENT, false],
  ['qwen', { kind: 'refuse', status: 404, body: 'planted WorkSpace can not be found.' }, AUTHENTICATION, false],
  ['qwen', { kind: 'close', code: 1007, reason: 'planted Arrearage' }, SPENT, false],
  [
    'qwen',
    { kind: 'refuse', status: 429, body: 'Throttling.RateQuota' },
    ['quota-or-rate-limit', '配额或限流失败', true],
    false,
  ],
  ['qwen', says('Incorrect API key provided'), AUTHENTICATION, true],
  ['qwen', says('free quota used up'), SPENT, true],
  ['qwen', says('Access denied, please make sure your account is in good standing.'), SPENT, true],
  ['qwen', says('Workspace access denied.'), AUTHENTICATION, true],
  ['qwen', { kind: 'close', code: 1008 }, AUTHENTICATION, false],
  ['qwen', { kind: 'drop-opening' }, ['network', '网络连接失败', true], false],
  ['qwen', { kind: 'frame', frame: '[]' }, ['protocol', '千问接口协议响应异常', false], true],
  [
    'qwen',
    { kind: 'frame', frame: '{"code":"ModelNotFound","message":"planted words","request_id":"planted id"}' },
    ['configuration', '千问接口返回厂商错误', false],
    true,
  ],
  ['volcengineAst', refuse(401), AUTHENTICATION, false],
  ['volcengineAst', says('quota exceeded'), SPENT, true],
  ['volcengineAst', says('resource not granted'), ['entitlement-or-resource', '服务开通或资源权限失败', false], true],
  ['volcengineAst', { kind: 'malformed' }, ['protocol', '接口协议响应异常', false], true],
  ['seedTts', refuse(401), AUTHENTICATION, true],
  [
    'seedTts',
    refuse(403),
    ['entitlement-or-resource', '火山发声接口拒绝访问（HTTP 403），请检查 API Key 的语音合成授权与资源开通状态', false],
    true,
  ],
  ['seedTts', { kind: 'refuse', status: 403, body: 'planted quota exceeded' }, SPENT, true],
  ['seedTts', { kind: 'no-audio' }, ['empty-audio', '接口未返回可验收音频', false], true],
];
for (const [service, fault, [code, message, retryable], observed] of faults)
  test(`${service} ${JSON.stringify(fault)}: ${message}`, async (t) => {
    const rig = await startRig(t);
    const provider = service === 'qwen' ? 'qwen' : 'volcengine';
    // A fault of Seed TTS shows up in the second phase, after the translation has been accepted;
    // faults of the other two services end the probe in the first.
    const phase = service === 'seedTts' ? 'tts' : 'translation';
    // Planted before the probe starts, because the fault concerns the connection that the probe is
    // about to open.
    rig[service].faults.push(fault);
    // The thrown error and the log entry must agree on these fields, so both are checked against
    // the same object.
    const told = { message, phase, retryable, providerResponseObserved: observed, actualProviderCall: observed };
    await assert.rejects(rig.gateway.probe(provider, 'en'), { name: 'ProviderProbeError', code, provider, ...told });
    assert.partialDeepStrictEqual(rig.logged(`direct.${provider}.probe_failed`), [{ failureClass: code, ...told }]);
  });

test('volcengineAst may also refuse without an event number', async (t) => {
  const rig = await startRig(t);
  // There is no event field, so the refusal has to be recognised from the status code alone. The
  // words about quota then decide the message.
  const responseMeta = { statusCode: 45_000_001, message: 'planted words: quota exceeded' };
  rig.volcengineAst.faults.push({ kind: 'frame', frame: astResponse.encode({ responseMeta }) });
  await assert.rejects(rig.gateway.probe('volcengine', 'en'), { message: SPENT[1] });
});

// The same silence reads differently. On a translation socket that did open, it is classified as a
// refused key; Seed TTS reports a plain time-out.
for (const [service, provider, message] of [
  ['qwen', 'qwen', '鉴权失败'],
  ['volcengineAst', 'volcengine', '鉴权失败'],
  ['seedTts', 'volcengine', '接口检查超时'],
] as const)
  test(`${service} silent for twelve seconds: ${message}`, async (t) => {
    const rig = await startRig(t);
    rig[service].faults.push({ kind: 'silent' });
    // The expectation is set up before the clock moves, so the rejection already has a handler
    // when it happens.
    const failed = assert.rejects(rig.gateway.probe(provider, 'en'), { message, providerResponseObserved: false });
    // Time may only pass once the service has received a frame. That proves the socket is open;
    // otherwise this would be the case of the unopened socket, which has a different message.
    await until(() => rig[service].connections[0]?.frames.length);
    // One millisecond short of the limit nothing may have failed yet; the next one makes it
    // 12,000.
    await rig.clock.advance(11_999);
    assert.deepEqual(rig.logged(`direct.${provider}.probe_failed`), []);
    await rig.clock.advance(1);
    await failed;
    await closeSeenBy(rig[service]);
  });

for (const [service, provider] of [
  ['qwen', 'qwen'],
  ['volcengineAst', 'volcengine'],
] as const)
  test(`${service} that never opens the socket has not judged the key: it is a time-out`, async (t) => {
    const rig = await startRig(t);
    rig[service].faults.push({ kind: 'hold-opening' });
    const failed = assert.rejects(rig.gateway.probe(provider, 'en'), { message: '接口检查超时', retryable: true });
    // No frame will ever arrive here, so a pending timer is the sign that the probe has begun to
    // wait.
    await until(() => rig.clock.pendingTimers > 0);
    await rig.clock.advance(12_000);
    await failed;
  });

test('a provider that cannot be reached is a network failure, whatever digits its address has', async (t) => {
  // The port is 401 on purpose. It may turn up in the text of the connection error, where it must
  // not be taken for HTTP status 401 and reported as a bad key.
  const rig = await startRig(t, { qwen: { realtimeWsUrl: 'wss://127.0.0.1:401/' } });
  await assert.rejects(rig.gateway.probe('qwen', 'en'), { message: '网络连接失败' });
});

const noKey = { gateway: { getCredentials: async () => undefined } };
const noConsent = { gateway: { isEndpointConsentGranted: () => false } };
/**
 * The last column is the number of "probe_failed" entries. It is 1 where checkPreconditions
 * refuses the separate voice, which logs a classified failure, and 0 where a plain error is thrown
 * outside runProbePhase.
 */
const refusals: [RigOptions, ProviderId, target: string, message: string, logged: number][] = [
  [noKey, 'qwen', 'en', '等待加密保存接口密钥', 0],
  [{}, 'volcengine', 'zh', '火山引擎当前配置不支持该目标语言', 0],
  [{}, 'qwen', 'yue', '千问该目标语言只支持字幕输出', 0],
  [{}, 'volcengine', 'ru', '接口配置不完整', 1],
  [{ volcengine: { advancedTtsWsConfirmed: false } }, 'volcengine', 'en', '鉴权失败', 1],
  [noConsent, 'qwen', 'en', '高级自定义接口没有与当前完整地址绑定的主程序授权，已拒绝发送厂商凭据', 0],
];
for (const [options, provider, target, message, logged] of refusals)
  test(`dials nothing: ${message}`, async (t) => {
    const rig = await startRig(t, options);
    await assert.rejects(rig.gateway.probe(provider, target), { message });
    assert.equal(rig.logged(`direct.${provider}.probe_failed`).length, logged);
    // The translation is always dialled before the voice, so untouched translation services mean
    // that the probe stopped before its first phase.
    assert.deepEqual([...rig.qwen.connections, ...rig.volcengineAst.connections], []);
  });

test('the address of the voice needs a consent of its own', async (t) => {
  // Consent is granted by purpose. The translation phase may therefore run, and the probe fails
  // only when it reaches the voice.
  const rig = await startRig(t, { gateway: { isEndpointConsentGranted: ({ purpose }) => purpose === 'translation' } });
  await assert.rejects(rig.gateway.probe('volcengine', 'en'), /已拒绝发送厂商凭据/);
  assert.equal(rig.seedTts.connections.length, 0);
});

test("the anchor's own voice needs no provider", async (t) => {
  // Even a missing key does not matter, since the skipped result is returned before the
  // credentials are looked up.
  const { gateway } = await startRig(t, noKey);
  const result = await gateway.probe('qwen', 'en', 'original');
  assert.partialDeepStrictEqual(result, { ok: true, skipped: true, actualProviderCall: false });
});

test('a substitute never counts as a real call, whatever it claims', async (t) => {
  // Claims everything a real phase could claim. runProbePhase still turns actualProviderCall into
  // false, and that makes the whole probe not ok.
  const claim = async () => ({ ok: true, latencyMs: 1, actualProviderCall: true, providerResponseObserved: true });
  const rig = await startRig(t, { settings: { apiSource: 'platform' }, gateway: { probeQwenTts: claim } });
  // The probe resolves and does not reject: evidence that is not real is an outcome, not a
  // failure.
  const result = await rig.gateway.probe('qwen', 'en');
  assert.partialDeepStrictEqual(result, { ok: false, splitTtsReady: false, ttsEvidenceClass: 'injected-test-double' });
  assert.equal(rig.logged('direct.qwen.probe')[0]?.outcome, 'non-real-evidence');
});

test("a substitute for the translation is told whether Qwen's own voice is wanted", async (t) => {
  const outputModes: unknown[] = [];
  const probeTranslation: ProbeSubstitutes['probeTranslation'] = async (_config, _credentials, _target, outputMode) => {
    outputModes.push(outputMode);
    return { ok: true, latencyMs: 1, actualProviderCall: true, providerResponseObserved: true };
  };
  const { gateway } = await startRig(t, { gateway: { probeTranslation } });
  // Both results are not ok because the translation was a substitute. What matters is that the
  // output mode reached it in its fourth argument.
  for (const outputMode of ['voice', 'subtitles'])
    assert.equal((await gateway.probe('qwen', 'en', outputMode)).ok, false);
  assert.deepEqual(outputModes, ['voice', 'subtitles']);
});

/**
 * Several texts contain words that point to more than one failure, so they pin down which one
 * wins. "quota of this app-id" is about authentication although it mentions a quota, and "Service
 * not open for this speaker" is about entitlement although "invalid speaker" is about the voice.
 */
const texts = [
  ['quota of this app-id', 'authentication'],
  ['Service not open for this speaker', 'entitlement-or-resource'],
  ['invalid speaker', 'voice'],
  ['socket timeout', 'timeout'],
  ['没有返回任何音频', 'empty-audio'],
  ['unknown language', 'configuration'],
  ['Bearer quota', 'unknown'],
] as const;
for (const [text, code] of texts)
  test(`"${text}" is ${code}`, () =>
    assert.equal(classifyProviderProbeFailure(text, { provider: 'qwen', phase: 'tts' }).code, code));

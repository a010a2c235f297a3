/*
 * Tests the rules behind the check before a session, mostly as tables of small differences from a
 * passing base. The service checks either throw the seller's text or accept the settings, and the
 * chat's verdict is followed on into the card's texts. Probe reuse is tested with fixed times
 * instead of a clock. Only the last test runs a step with ports, of which it builds just the parts
 * that the step touches.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { DirectStatuses } from '../../../src/shared/providers/provider-types.ts';
import type { PreflightCheck } from '../../../src/shared/public-chat/public-chat-status.ts';
import { ProbeRecord } from '../../state/records/probe-record.ts';
import { judgeChatProbe, type ChatVerdict } from './chat-preflight.ts';
import { checkMicrophone, type StepPorts } from './preflight-steps.ts';
import { passedPreflightTexts, serviceStatus } from './preflight-texts.ts';
import { fingerprintOf, probeAgeMs } from './probe-reuse.ts';
import { checkOwnKeys, checkPlatformService, type OwnKeyFacts, type PlatformFacts } from './service-check.ts';

/**
 * The base for every settings case: own keys, a direct connection and voice output. The odd source
 * volume is there for the rounding in the live mix test.
 */
const saved = {
  apiSource: 'byok',
  connectionMode: 'direct',
  proxyBaseUrl: '',
  provider: 'volcengine',
  targetLanguage: 'en',
  outputMode: 'voice',
  voice: 'Cherry',
  presenterStyle: 'gentle',
  sourceVolume: 0.255,
  translatedVolume: 1,
} as Settings;

const withKey = { credentialStatus: { configured: true } };
const withoutKey = { credentialStatus: { configured: false } };
const keys: OwnKeyFacts = { hasSavedConnections: true, translation: withKey, voice: withKey, providerKeySaved: false };
/**
 * `null` means that the check accepts. A proxy needs an address but no translation connection. The
 * voice connection is not required for `qwen` or for subtitles, and with no saved connections at
 * all the provider's saved key is enough.
 */
const ownKeyCases: [Partial<Settings>, Partial<OwnKeyFacts>, RegExp | null][] = [
  [{}, {}, null],
  [{ connectionMode: 'proxy', proxyBaseUrl: ' ' }, {}, /请先填写当前中转接口地址/],
  [{ connectionMode: 'proxy', proxyBaseUrl: 'https://proxy.example' }, { translation: null }, null],
  [{}, { translation: null }, /请先选择当前统一 API 连接/],
  [{}, { translation: withoutKey }, /当前豆包翻译连接未保存密钥/],
  [{}, { voice: withoutKey }, /当前发声连接未保存密钥/],
  [{ provider: 'qwen' }, { voice: null }, null],
  [{ outputMode: 'subtitles' }, { voice: null }, null],
  [{}, { hasSavedConnections: false }, /请先保存豆包当前接口凭证/],
  [{}, { hasSavedConnections: false, providerKeySaved: true, translation: null }, null],
];
for (const [settings, facts, refusal] of ownKeyCases)
  test(`own keys ${refusal ? 'fail' : 'pass'} with ${JSON.stringify({ ...settings, ...facts })}`, () => {
    const check = () => checkOwnKeys({ ...saved, ...settings }, { ...keys, ...facts });
    if (refusal) assert.throws(check, refusal);
    else assert.doesNotThrow(check);
  });

/**
 * `th` can be translated but is in neither list of spoken languages, so it passes with subtitles
 * and is refused with voice.
 */
const translation = {
  target_languages: ['en', 'th'],
  audio_target_languages: ['en'],
  upstream_output_modes: [],
  voice_clone: { supported: false, models: [] },
};
const catalog = {
  available: true,
  admission: 'OPEN',
  capabilities: { qwen: { translation, tts: { target_languages: ['en'] } } },
};
const platform: PlatformFacts = { catalog, route: { providerVoice: false }, hostedVoice: 'Ethan' };
/**
 * A string is the voice expected in the result. Subtitles keep the saved `Cherry`, while voice
 * output takes the hosted one. A route with the provider's voice refuses `Ethan` and accepts
 * `provider-default`.
 */
const platformCases: [Partial<Settings>, Partial<PlatformFacts>, voiceOrRefusal: string | RegExp][] = [
  [{}, {}, 'Ethan'],
  [{ targetLanguage: 'th', outputMode: 'subtitles' }, {}, 'Cherry'],
  [{ targetLanguage: 'th' }, {}, /尚不支持当前语言或音色/],
  [{ targetLanguage: 'xx', outputMode: 'subtitles' }, {}, /尚不支持当前语言或音色/],
  [{}, { route: { providerVoice: true } }, /尚不支持当前语言或音色/],
  [{}, { route: { providerVoice: true }, hostedVoice: 'provider-default' }, 'provider-default'],
  [{}, { route: null }, /平台接口尚未开通/],
  [{}, { catalog: { ...catalog, available: false, admission: 'BUSY' } }, /访问繁忙/],
];
for (const [index, [settings, facts, outcome]] of platformCases.entries())
  test(`the platform, case ${index + 1}, gives ${String(outcome)}`, () => {
    const check = () => checkPlatformService({ ...saved, ...settings }, { ...platform, ...facts });
    // The saved settings name another provider and a `gentle` style, so this also proves that the
    // platform's values replace them.
    if (outcome instanceof RegExp) assert.throws(check, outcome);
    else assert.partialDeepStrictEqual(check(), { provider: 'qwen', presenterStyle: 'natural', voice: outcome });
  });

test('a probe is reused for one minute, and only for the same settings', () => {
  const fingerprint = (changes: Partial<Settings>) =>
    fingerprintOf({ ...saved, ...changes }, { translation: null, voice: null });
  const probe = new ProbeRecord();
  const proves = { fingerprint: fingerprint({}), passedAt: 5000 };
  probe.notePassed({
    result: { actualProviderCall: true },
    directStatuses: {} as DirectStatuses,
    provider: 'qwen',
    proves,
  });
  // 65,000 − 5,000 is exactly 60,000 ms, which still counts. The changed speech rate does not
  // matter, as it leaves the fingerprint the same.
  assert.equal(probeAgeMs(probe, fingerprint({ speechRate: 2 }), 65_000), 60_000);
  // One millisecond more is too old, and a time before the pass, here by 1 ms, gives no age
  // either.
  assert.equal(probeAgeMs(probe, fingerprint({}), 65_001), null);
  assert.equal(probeAgeMs(probe, fingerprint({}), 4999), null);
  assert.equal(probeAgeMs(probe, fingerprint({ targetLanguage: 'ja' }), 5000), null);
  // An age of 0 is worded as one second.
  assert.equal(serviceStatus(saved, 0)[1], '豆包在 1 秒前测试通过；开始不会重复运行测试');
});

const check = (status: PreflightCheck['status'], message = '') => ({ status, message });
/**
 * The reply permission is unknown in the base, which matters only when automatic replies are on. A
 * delivery that was not run does not prevent `ready`.
 */
const checks = {
  configuration: check('pass'),
  translation: check('pass'),
  transport: check('pass'),
  replyPermission: check('unknown', '发言权限未知'),
  delivery: check('not_run'),
};
/**
 * In the third case a failed transport and an unproven permission meet, and the failure decides.
 * Only a failed translation names its own area.
 */
const chats: [Partial<typeof checks>, autoReply: boolean, ChatVerdict, readiness: string, tone: string][] = [
  [{}, false, { outcome: 'ready' }, 'ready', 'normal'],
  [{}, true, { outcome: 'unproven', problem: '发言权限未知' }, 'configured', 'normal'],
  [{ transport: check('failed', '授权失败') }, true, { outcome: 'failed', problem: '授权失败' }, 'error', 'error'],
  [
    { translation: check('failed', '密钥无效') },
    false,
    { outcome: 'failed', problem: '密钥无效', area: 'chat-translation' },
    'error',
    'error',
  ],
];
for (const [difference, autoReply, verdict, readiness, tone] of chats)
  test(`a chat that is ${verdict.outcome} leaves the card "${readiness}"`, () => {
    // `ok` stays true throughout, so the verdict comes from the single checks alone.
    const chat = judgeChatProbe({ ok: true, checks: { ...checks, ...difference } }, autoReply);
    assert.deepEqual(chat, verdict);
    const texts = passedPreflightTexts({ settings: saved, outputLabel: '', mixWarning: undefined, chat });
    assert.partialDeepStrictEqual(texts, { readiness, tone });
    // A verdict without a problem must still show the text of a passed check.
    assert.match(texts.detail, new RegExp(verdict.problem ?? '预检通过'));
  });

test('a live mix names its volumes, and its warning takes the place of the success', () => {
  const settings = { ...saved, liveMixEnabled: true, outputMode: 'subtitles' } as const;
  const texts = passedPreflightTexts({
    settings,
    outputLabel: 'CABLE',
    mixWarning: '原声为 0',
    chat: { outcome: 'off' },
  });
  // 0.255 is rounded to 26%, and the translated sound reads as off because subtitles play none,
  // although its volume is 1.
  assert.match(texts.binding[1], /^CABLE · 原声 26% · 译音 关闭；/);
  assert.match(texts.message, /确认。 注意：原声为 0。$/);
  assert.equal(texts.tone, 'normal');
});

test('a missing output is waited for, but not once the start is cancelled', async () => {
  const live = { liveStopRequested: false };
  const settings = { loaded: { ...saved, outputDeviceId: 'headset' } };
  let reads = 0;
  async function refreshAudioDevices() {
    // The first read leaves the flag false and lacks the headset, so the step waits and reads
    // again. The second sets the flag, which now differs from its value at the beginning, and the
    // loop ends after 2 reads without an error.
    live.liveStopRequested = ++reads === 2;
    return { microphoneCount: 1, outputDeviceIds: [] };
  }
  // Equal to the saved choice, so only the missing output keeps the loop going.
  const elements = { microphone: { value: saved.microphoneId } };
  await checkMicrophone({
    elements,
    state: { live, settings },
    account: { refreshAudioDevices },
  } as unknown as StepPorts);
  assert.equal(reads, 2);
});

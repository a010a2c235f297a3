/*
 * Runs the provider catalog and the shared address and configuration functions against tables of
 * inputs and expected results. Most tables are expanded by a loop into one named test per row, so
 * a failure names its case. The first group covers languages, voices and the copy made for the
 * pages, the second the judging of addresses and the cleaning of saved settings, and the last the
 * final URLs or the refusal to build one. Everything is computed in memory, and no test depends on
 * another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  DEFAULT_PROVIDER_CONFIGS,
  buildQwenRealtimeUrl,
  buildQwenTtsUrl,
  buildVolcengineRealtimeUrl,
  buildVolcengineTtsUrl,
  sanitizeProviderConfigs,
} from '../../shared/providers/provider-configs.ts';
import { isOfficialProviderEndpointHost, validateRealtimeWsUrl } from '../../shared/providers/provider-endpoints.ts';
import {
  isSupportedTarget,
  publicProviderCatalog,
  supportsAudioOutput,
  supportsQwenIndependentTts,
  supportsVolcengineIndependentTts,
  volcengineTtsVoice,
} from './provider-catalog.ts';

/**
 * Also serves as the expected result of normalising the differently written address in the
 * endpoints table, so it has to stay in normal form: lower case, without the default port.
 */
const CUSTOM = 'wss://gateway.test/live';
const QWEN_MODEL = 'model=qwen3.8-livetranslate-flash-realtime';

/**
 * Cantonese (yue) is translated but spoken by neither voice, so the three answers must stay
 * independent. The code 'constructor' is a property that plain objects inherit; it would pass if a
 * lookup ever went through an object's prototype.
 */
const targets = [
  // provider, target, translated, spoken by the model, spoken by the separate voice
  ['qwen', 'zh', true, true, true],
  ['qwen', 'th', true, true, false],
  ['qwen', 'yue', true, false, false],
  ['qwen', 'constructor', false, false, false],
  ['volcengine', 'zh', false, false, false],
  ['volcengine', 'en', true, true, true],
  ['volcengine', 'id', true, true, true],
  ['volcengine', 'ru', true, false, false],
] as const;
for (const [provider, code, ...expected] of targets)
  test(`what ${provider} does for the target ${code}`, () => {
    // The separate voice has one predicate per provider, while the other two functions take the
    // provider as an argument.
    const separate = provider === 'qwen' ? supportsQwenIndependentTts : supportsVolcengineIndependentTts;
    assert.deepEqual(
      [isSupportedTarget(provider, code), supportsAudioOutput(provider, code), separate(code)],
      expected,
    );
  });

// Guards two tables that are kept apart: a language marked with audioOutput but absent from the
// voice table would show up in the filtered list.
test('each target that Volcengine speaks also has a separate voice', () => {
  const spoken = publicProviderCatalog().volcengine.languages.filter(({ audioOutput }) => audioOutput);
  assert.deepEqual(
    spoken.filter(({ code }) => !supportsVolcengineIndependentTts(code)),
    [],
  );
});

// The configured voice 'mine' is ignored for Japanese, which takes its voice from the table, and
// Russian has no voice to fall back on.
test('only English is spoken by the configured Volcengine speaker', () => {
  assert.equal(volcengineTtsVoice('en', 'mine'), 'mine');
  assert.equal(volcengineTtsVoice('ja', 'mine'), 'zh_female_vv_uranus_bigtts');
  assert.throws(() => volcengineTtsVoice('ru'), { message: '豆包当前不支持该语言的译音，请选择仅字幕' });
});

test("the pages' catalog is a copy without the credential fields", () => {
  // Alters the first copy and then asks for a second one. Handing out the catalog's own objects
  // would make this assignment throw, if they are frozen, or leak 'changed' into the next result.
  Object.assign(publicProviderCatalog().qwen.languages[0]!, { label: 'changed' });
  const { qwen, volcengine } = publicProviderCatalog();
  assert.deepEqual(qwen.languages[0], { code: 'zh', label: '中文', audioOutput: true });
  assert.equal('credentialFields' in volcengine, false);
});

/**
 * Upper case and a trailing dot are tolerated, but a workspace host needs a non-empty label and a
 * real dot before the suffix. The padded host has the official suffix at characters 236 to 253 and
 * then goes on, so a check that cut the name at 253 would wrongly accept it.
 */
const hosts = [
  ['qwen', 'DashScope.aliyuncs.com.', true],
  ['qwen', 'mine.cn-beijing.maas.aliyuncs.com', true],
  ['qwen', '.maas.aliyuncs.com', false],
  ['qwen', 'evilmaas.aliyuncs.com', false],
  ['qwen', 'dashscope.aliyuncs.com.evil.test', false],
  ['qwen', `${'.maas.aliyuncs.com'.padStart(253, 'a')}.evil.test`, false],
  ['qwen', 'openspeech.bytedance.com', false],
  [undefined, 'openspeech.bytedance.com', true],
] as const;
// The title keeps the last 40 characters because the padded host is 263 long.
for (const [provider, host, official] of hosts)
  test(`${host.slice(-40)} is ${official ? 'an' : 'no'} official host of ${provider ?? 'either provider'}`, () =>
    assert.equal(isOfficialProviderEndpointHost(provider, host), official));

/**
 * Confirmation does not lift these rules. The second address breaks two of them, an account name
 * and a query, and expects the message about the account, which fixes the order of the checks.
 */
const refusedAddresses = [
  ['gateway.test', '实时接口地址格式不正确'],
  ['ws://me@gateway.test/?a', '实时接口地址不能包含账号或密码'],
  ['ws://gateway.test/?model=x', '实时接口地址不能包含查询参数或片段；模型请使用单独配置字段'],
  ['ws://dashscope.aliyuncs.com/', '厂商实时接口必须使用 WSS 加密连接'],
] as const;
for (const [address, error] of refusedAddresses)
  test(`refuses ${address} even when confirmed`, () =>
    assert.deepEqual(validateRealtimeWsUrl(address, { advancedConfirmed: true }), { ok: false, error }));

const official = DEFAULT_PROVIDER_CONFIGS.volcengine.ttsWsUrl;
/**
 * The last three columns are the resulting address, its confirmation and its refusal flag. A
 * confirmation survives only for a custom address and must be the boolean true, not the string
 * 'true'. An earlier refusal with a blank address stays a refusal instead of turning into the
 * official address; entering an acceptable address clears it.
 */
const endpoints = [
  ['a blank address', { ttsWsUrl: '  ', advancedTtsWsConfirmed: true }, official, false, false],
  ['an official address', { ttsWsUrl: official, advancedTtsWsConfirmed: true }, official, false, false],
  [
    'a confirmed address',
    { ttsWsUrl: 'WSS://Gateway.test:443/live', advancedTtsWsConfirmed: true },
    CUSTOM,
    true,
    false,
  ],
  ['an unconfirmed address', { ttsWsUrl: CUSTOM, advancedTtsWsConfirmed: 'true' }, '', false, true],
  ["the other purpose's confirmation", { ttsWsUrl: CUSTOM, advancedRealtimeWsConfirmed: true }, '', false, true],
  ['an earlier refusal', { ttsWsUrl: '', ttsWsRejected: true }, '', false, true],
  ['a new address after a refusal', { ttsWsUrl: official, ttsWsRejected: true }, official, false, false],
] as const;
for (const [what, volcengine, ...expected] of endpoints)
  test(`normalises ${what}`, () => {
    const { ttsWsUrl, advancedTtsWsConfirmed, ttsWsRejected } = sanitizeProviderConfigs({
      volcengine,
    }).volcengine;
    assert.deepEqual([ttsWsUrl, advancedTtsWsConfirmed, ttsWsRejected], expected);
  });

test('bad fields become their defaults, long ones are cut and unknown ones dropped', () => {
  // The region fails on its capital letter and the workspace on its slash; the model is cut from
  // 200 to 160 characters.
  const qwen = {
    region: 'Singapore',
    workspaceId: 'a/b',
    realtimeModel: 'm'.repeat(200),
    ttsModel: 7,
    voice: ' ',
    apiKey: 'k',
  };
  // The strict deepEqual also fails on surplus keys, which proves that apiKey is dropped.
  assert.deepEqual(sanitizeProviderConfigs({ qwen }).qwen, {
    ...DEFAULT_PROVIDER_CONFIGS.qwen,
    realtimeModel: 'm'.repeat(160),
    realtimeWsRejected: false,
    ttsWsRejected: false,
  });
});

/**
 * A workspace may be given as a bare id, a host or a whole address, and all three lead to the same
 * form of URL. A custom address gets the model appended, and a null block means the defaults.
 */
const built = [
  [
    buildQwenRealtimeUrl,
    { workspaceId: 'w1' },
    `wss://w1.cn-beijing.maas.aliyuncs.com/api-ws/v1/realtime?${QWEN_MODEL}`,
  ],
  [
    buildQwenRealtimeUrl,
    { workspaceId: 'w1.ap-southeast-1.maas.aliyuncs.com', region: 'singapore' },
    `wss://w1.ap-southeast-1.maas.aliyuncs.com/api-ws/v1/realtime?${QWEN_MODEL}`,
  ],
  [
    buildQwenRealtimeUrl,
    { workspaceId: 'WSS://llm-1.CN-BEIJING.maas.aliyuncs.com:443/api-ws/v1/realtime' },
    `wss://llm-1.cn-beijing.maas.aliyuncs.com/api-ws/v1/realtime?${QWEN_MODEL}`,
  ],
  [buildQwenRealtimeUrl, { realtimeWsUrl: CUSTOM, advancedRealtimeWsConfirmed: true }, `${CUSTOM}?${QWEN_MODEL}`],
  [
    buildQwenTtsUrl,
    { region: 'singapore', ttsModel: 't' },
    'wss://dashscope-intl.aliyuncs.com/api-ws/v1/realtime?model=t',
  ],
  [buildVolcengineRealtimeUrl, null, 'wss://openspeech.bytedance.com/api/v4/ast/v2/translate'],
] as const;
for (const [build, block, address] of built) test(`builds ${address}`, () => assert.equal(build(block), address));

/**
 * An unconfirmed custom address is an error even when a usable workspace is present: 'w1' alone
 * builds, but not beside CUSTOM. Falling back silently would connect the user to another host than
 * the one entered.
 */
const unbuildable = [
  [buildQwenRealtimeUrl, {}, '千问本机直连需要填写业务空间 ID，或填写完整自定义 WSS 地址'],
  [
    buildQwenRealtimeUrl,
    { workspaceId: 'ws-1.us-east-1.maas.aliyuncs.com' },
    '千问本机直连需要填写业务空间 ID，或填写完整自定义 WSS 地址',
  ],
  [buildQwenRealtimeUrl, { workspaceId: 'sk-1' }, '千问本机直连需要填写业务空间 ID，或填写完整自定义 WSS 地址'],
  [buildQwenRealtimeUrl, { workspaceId: 'w1', realtimeWsUrl: CUSTOM }, '千问自定义实时接口尚未完成高级地址确认'],
  [buildQwenTtsUrl, { ttsWsRejected: true }, '千问自定义 TTS 接口尚未完成高级地址确认'],
  [buildVolcengineRealtimeUrl, { realtimeWsUrl: CUSTOM }, '火山引擎自定义实时接口尚未完成高级地址确认'],
  [buildVolcengineTtsUrl, { ttsWsUrl: 'nonsense' }, '火山引擎自定义 Seed TTS 2.0 接口尚未完成高级地址确认'],
] as const;
for (const [build, block, message] of unbuildable)
  test(`${build.name} refuses ${JSON.stringify(block)}`, () => assert.throws(() => build(block), { message }));

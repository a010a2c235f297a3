/*
 * Checks how unchecked input is turned into complete settings and which proxy addresses are
 * accepted. Most cases are rows of a table: one value is put into the defaults, and the entire
 * result is compared, so a side effect on another field would show as well. Separate tables cover
 * the choices that depend on one another, such as source, language and output, and the verdicts on
 * proxy addresses.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sanitizeProviderConfigs } from '../../shared/providers/provider-configs.ts';
import { validateProxyBaseUrl } from './proxy-address.ts';
import { DEFAULT_SETTINGS, sanitizeSettings } from './settings-record.ts';

const fresh = { ...DEFAULT_SETTINGS, providerConfigs: sanitizeProviderConfigs(null) };

test('the defaults pass unchanged, in their order, and nothing else does', () => {
  // Comparing the JSON texts also checks the order of the keys, which deepEqual would ignore.
  const sanitized = sanitizeSettings({ unknown: 1, ...DEFAULT_SETTINGS });
  assert.equal(JSON.stringify(sanitized), JSON.stringify(fresh));
});

// These inputs give different values from the defaults of a fresh installation: the user's own
// keys as the source, and no prewarming.
test('what is no record counts as one from before the platform and the prewarming', () => {
  for (const input of [{}, null, 'text', []])
    assert.deepEqual(sanitizeSettings(input), {
      ...fresh,
      apiSource: 'byok',
      prewarmConnection: false,
      prewarmTtsFixedRate: false,
      presenterStyle: '',
    });
});

/**
 * Numbers are converted first, then limited: null ends at the lower bound 0.5 and 3 at the upper
 * bound 2, while 18.5 is rounded to 19. What cannot be converted, like the object whose toString
 * is no function, gets the default. Booleans are not converted, so the text "false" leaves the
 * click-through on.
 */
const values = [
  ['speechRate', null, 0.5],
  ['speechRate', '1.5', 1.5],
  ['speechRate', 3, 2],
  ['speechRate', { toString: 1 }, 1.3],
  ['subtitleFontSize', 18.5, 19],
  ['subtitleFontSize', ['0x20'], 32],
  ['subtitleFontSize', 'abc', 34],
  ['localCatchupRate', Infinity, 1.08],
  ['subtitlePosition', 'Middle', 'bottom'],
  ['overlayClickThrough', 'false', true],
  ['liveMixEnabled', 1, false],
  ['queueProtectionEnabled', 0, true],
  ['sameSentenceBinding', false, true],
  ['nativeVoice', 'Eliška', 'Eliška'],
  ['nativeVoice', 'Cherry', 'Tina'],
  ['proxyBaseUrl', 'http://proxy.test', ''],
  ['memoryScope', { shop: ' 店 ', other: 'x' }, { shop: '店', product: '', presenter: '', activity: '' }],
  ['contextMemoryOwnerHash', 'A'.repeat(64), ''],
  ['updateLastCheckedAt', '5', 0],
  ['updateLastCheckedAt', -1, 0],
] as const;
for (const [key, given, expected] of values)
  test(`${key} ${JSON.stringify(given)} becomes ${JSON.stringify(expected)}`, () =>
    assert.deepEqual(sanitizeSettings({ ...DEFAULT_SETTINGS, [key]: given }), { ...fresh, [key]: expected }));

/**
 * The source language given is English throughout. With the user's own keys, Chinese as the target
 * turns the pair round to Chinese into English, and Russian falls back from voice to subtitles;
 * the platform keeps both the pair and the voice.
 */
const languages = [
  ['platform', 'zh', 'voice', ['en', 'zh', 'voice']],
  ['byok', 'zh', 'voice', ['zh', 'en', 'voice']],
  ['platform', 'ru', 'voice', ['zh', 'ru', 'voice']],
  ['byok', 'ru', 'voice', ['zh', 'ru', 'subtitles']],
  ['platform', 'yue', 'original', ['zh', 'yue', 'original']],
] as const;
for (const [apiSource, targetLanguage, outputMode, expected] of languages)
  test(`with Volcengine chosen, ${apiSource} and ${outputMode} into ${targetLanguage} give ${expected.join(', ')}`, () => {
    const settings = sanitizeSettings({
      apiSource,
      provider: 'volcengine',
      sourceLanguage: 'en',
      targetLanguage,
      outputMode,
    });
    assert.deepEqual([settings.sourceLanguage, settings.targetLanguage, settings.outputMode], expected);
  });

test("an empty voice is the Qwen configuration's", () => {
  assert.equal(sanitizeSettings({ voice: '', providerConfigs: { qwen: { voice: 'Ethan' } } }).voice, 'Ethan');
});

const NOT_HTTPS = '正式代理必须使用 HTTPS；本机开发只允许 localhost 或 127.0.0.1';
/**
 * A loopback name must be the complete host, so "localhost.evil.test" does not earn the exception
 * for plain HTTP. That exception covers HTTP alone, and FTP to localhost is refused.
 */
const proxies = [
  [' ', { ok: true, value: '', kind: 'unset' }],
  ['https://Proxy.test:443/base//?a=1#b', { ok: true, value: 'https://proxy.test/base', kind: 'https' }],
  ['http://localhost:8080/', { ok: true, value: 'http://localhost:8080', kind: 'local' }],
  ['https://[::1]', { ok: true, value: 'https://[::1]', kind: 'local' }],
  ['proxy.test', { ok: false, error: '代理地址格式不正确' }],
  ['https://me@proxy.test', { ok: false, error: '代理地址不能包含账号或密码' }],
  ['http://localhost.evil.test', { ok: false, error: NOT_HTTPS }],
  ['ftp://localhost', { ok: false, error: NOT_HTTPS }],
] as const;
for (const [address, verdict] of proxies)
  test(`judges the proxy "${address}"`, () => assert.deepEqual(validateProxyBaseUrl(address), verdict));

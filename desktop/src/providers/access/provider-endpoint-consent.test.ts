import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { sha256 } from '../../shared/sha256.ts';
import {
  canonicalizeProviderEndpointConsent,
  createProviderEndpointConsentStore,
  isValidProviderEndpointConsentSnapshot,
  type ConsentedEndpoint,
} from './provider-endpoint-consent.ts';

const context = sha256('anna:legacy');
const endpoint: ConsentedEndpoint = {
  provider: 'qwen',
  purpose: 'tts',
  contextFingerprint: context,
  url: 'wss://gateway.test/live',
  allowedQueryKeys: ['model'],
};

test('the fingerprint keeps the form on which stored consents depend', () => {
  const identity = `{"provider":"qwen","purpose":"tts","context":"${context}","scheme":"wss","hostname":"gateway.test","port":"443","pathname":"/live","allowedQueryKeys":["a","model"]}`;
  const { fingerprint } = canonicalizeProviderEndpointConsent({
    ...endpoint,
    allowedQueryKeys: ['model', '1x', 'a', 'model'],
  });
  assert.equal(fingerprint, `sha256:${createHash('sha256').update(identity).digest('hex')}`);
});

const questions = [
  [{ url: ' wss://GATEWAY.test.:443/live ' }, true],
  [{ url: 'wss://gateway.test/live?model=any' }, true],
  [{ url: 'wss://gateway.test/live?model=any&to=evil' }, false],
  [{ url: 'wss://gateway.test:8443/live' }, false],
  [{ url: 'wss://gateway.test/live/' }, false],
  [{ provider: 'volcengine' }, false],
  [{ purpose: 'translation' }, false],
  [{ contextFingerprint: sha256('ben:legacy') }, false],
  [{ contextFingerprint: '' }, false],
] as const;
for (const [change, granted] of questions)
  test(`a consent ${granted ? 'covers' : 'does not cover'} ${JSON.stringify(change)}`, () => {
    const store = createProviderEndpointConsentStore();
    store.grant(endpoint);
    assert.equal(store.isGranted({ ...endpoint, ...change }), granted);
  });

const refused = [
  ['gateway.test', '高级接口地址格式不正确'],
  ['ws://gateway.test', '高级接口必须使用 WSS 加密连接'],
  ['wss://me@gateway.test', '高级接口地址不能包含账号或密码'],
  ['wss://gateway.test/#a', '高级接口地址不能包含片段'],
  ['wss://gateway.test/?key=1', '高级接口地址包含未获准的查询参数'],
  ['wss://./', '高级接口地址缺少主机名'],
] as const;
for (const [url, message] of refused)
  test(`grants nothing for ${url}`, () =>
    assert.throws(() => createProviderEndpointConsentStore().grant({ ...endpoint, url }), { message }));

test('a second address replaces the first, and only real changes are written', () => {
  const written: number[] = [];
  const store = createProviderEndpointConsentStore({ persist: ({ consents }) => written.push(consents.length) });
  store.grant(endpoint);
  store.grant({ ...endpoint, url: 'wss://other.test/' });
  assert.equal(store.isGranted(endpoint), false);
  assert.deepEqual([store.revoke('qwen', 'tts', context), store.revoke('qwen', 'tts', context)], [true, false]);
  assert.deepEqual(written, [1, 1, 0]);
});

test('a change that cannot be written does not take effect', () => {
  const store = createProviderEndpointConsentStore({ persist: () => assert.fail('disk full') });
  assert.throws(() => store.grant(endpoint), /disk full/);
  assert.equal(store.isGranted(endpoint), false);
});

test('one bad entry makes a whole file invalid', () => {
  const good = createProviderEndpointConsentStore().grant(endpoint);
  const validWith = (change: object) =>
    isValidProviderEndpointConsentSnapshot({ schemaVersion: 2, consents: [good, { ...good, ...change }] });
  assert.equal(validWith({}), true);
  for (const change of [{ purpose: 'chat' }, { fingerprint: 'sha256:00' }, { grantedAt: 'never' }])
    assert.equal(validWith(change), false);
});

/*
 * Checks which platform routes can be used and speak by themselves, when a session shows a price,
 * when a service is ready, and how a connection is labelled. Small builders give a valid case, and
 * most table rows then change one or two facts, so a failing row points to the rule that broke.
 * The facts are plain partial objects cast to the full types, without a page or a host. A rule
 * that begins to read another property may need it added to the builders first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { HostedCatalog, PriceComponent } from '../../../src/shared/membership/membership-platform-types.ts';
import type { ApiConnectionView, ProviderId } from '../../../src/shared/providers/provider-types.ts';
import { QWEN38_MODEL } from '../../../src/shared/providers/realtime-events.ts';
import { createServiceReaders } from './service-readers.ts';
import { apiConnectionLabel, isServiceReady, routeSpeaksItself, usableRoutes } from './service-rules.ts';

/**
 * The defaults meet every condition for a translation that speaks by itself, with the supported
 * model and a price for audio output. A test overrides only what it wants to break.
 */
const component = (changes: Partial<PriceComponent> = {}): PriceComponent => ({
  purpose: 'translation',
  provider: 'qwen',
  region: 'beijing',
  model: QWEN38_MODEL,
  items: [{ item: 'audio_output_token', price: { numerator: 1, denominator: 1 } }],
  ...changes,
});
const route = (...components: PriceComponent[]) => ({ id: 'price', route_id: 'direct', available: true, components });
const good = route(component());
/**
 * The two routes differ only in their ids, so whatever tells them apart must go by those. `modes`
 * is a parameter of its own because it lies too deep for `changes`, which replaces whole top-level
 * properties.
 */
const catalog = (changes: Partial<HostedCatalog> = {}, modes = ['audio']) =>
  ({
    available: true,
    routes: [good, { ...good, id: 'other', route_id: 'relayed' }],
    direct_price: good,
    capabilities: { qwen: { translation: { upstream_output_modes: modes, audio_target_languages: ['en'] } } },
    ...changes,
  }) as HostedCatalog;

/**
 * Each row holds the end of the test's name, the catalog, the chosen route, the language and
 * whether the route speaks. A voice component beside the translation does no harm, but a second
 * translation does.
 */
const voices = [
  ['alone', catalog(), good, 'en', true],
  ['beside a voice component', catalog(), route(component(), component({ purpose: 'tts' })), 'en', true],
  ['beside a second translation', catalog(), route(component(), component()), 'en', false],
  ['in a language without speech', catalog(), good, 'uk', false],
  ['on a platform that gives text only', catalog({}, ['text']), good, 'en', false],
  ['of another model', catalog(), route(component({ model: 'qwen-mt' })), 'en', false],
  ['without a price for speech', catalog(), route(component({ items: [] })), 'en', false],
] as const;
for (const [name, offered, chosen, language, speaks] of voices)
  test(`a translation ${name} ${speaks ? 'speaks' : 'does not speak'} itself`, () =>
    assert.equal(routeSpeaksItself(offered, chosen, language), speaks));

test('only the priced, direct route of the supported model can be used', () => {
  // The relayed route is left out although it is available and has the same components as the
  // direct one.
  assert.deepEqual(usableRoutes(catalog()), [good]);
  assert.deepEqual(usableRoutes(catalog({ available: false })), []);
  assert.deepEqual(usableRoutes(catalog({ direct_price: null })), []);
  // The routes still carry the supported model here; an unsupported model in the direct price
  // alone is enough to leave nothing usable.
  assert.deepEqual(usableRoutes(catalog({ direct_price: route(component({ model: 'older' })) })), []);
});

test('a session that costs the member nothing has no price', () => {
  // `elements` can do without the route select, because the catalog has a direct price and the
  // reader stops there. Without that price it would go on to read the select and throw.
  const prices = ['WALLET', 'COMPANY_TEST'].map((funding_source) => {
    const state = { service: { hostedCatalog: catalog({ funding_source }) } };
    return createServiceReaders({ elements: { apiSource: { value: 'platform' } }, state } as never).currentPriceItems();
  });
  assert.deepEqual(prices, [good.components[0]!.items, null]);
});

const connection = (provider: ProviderId, configured: boolean) =>
  ({ provider, credentialStatus: { configured } }) as ApiConnectionView;
const keyless = connection('volcengine', false);
/**
 * Each row holds changes to the settings, changes to the facts, and the expected answer. A voice
 * without a key blocks Volcengine, but not subtitles, nor a Qwen translation, which needs no
 * separate voice.
 */
const readiness = [
  [{}, {}, true],
  [{}, { translation: keyless }, false],
  [{}, { voice: keyless }, false],
  [{}, { voice: null }, false],
  [{ outputMode: 'subtitles' }, { voice: keyless }, true],
  [{}, { translation: connection('qwen', true), voice: keyless }, true],
  [{ outputMode: 'original' }, { translation: null }, true],
  [{ connectionMode: 'proxy' }, { translation: null }, true],
  [{}, { hasConnections: false }, false],
  [{}, { hasConnections: false, providerKeySaved: true }, true],
  [{ apiSource: 'platform' }, {}, false],
  [{ apiSource: 'platform' }, { platformReady: true }, true],
] as const;
for (const [settings, facts, ready] of readiness)
  test(`the service is ${ready ? '' : 'not '}ready with ${JSON.stringify({ ...settings, ...facts })}`, () => {
    const keyed = connection('volcengine', true);
    const base = {
      translation: keyed,
      voice: keyed,
      hasConnections: true,
      providerKeySaved: false,
      platformReady: false,
    };
    // The starting point needs both connections: own keys, a direct connection and a spoken
    // translation. Rows that relax one of these show which connection stops mattering.
    const own = { apiSource: 'byok', connectionMode: 'direct', outputMode: 'voice' } as const;
    assert.equal(isServiceReady({ ...own, ...settings }, { ...base, ...facts }), ready);
  });

test('a connection that is named by an id shows its provider', () => {
  // Upper case makes sure that an id is recognised whatever its case; the second check keeps a
  // name that a person gave.
  assert.equal(apiConnectionLabel({ name: crypto.randomUUID().toUpperCase(), provider: 'qwen' }), '千问 · 已配置服务');
  assert.equal(apiConnectionLabel({ name: '主号', provider: 'qwen' }), '主号');
});

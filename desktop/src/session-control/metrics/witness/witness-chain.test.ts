/*
 * Drives the witness chain through a metrics rig: events go in through `send`, whose boolean tells
 * whether the event was accepted, and the current snapshot shows which links were joined. Each
 * test builds its own rig, so no chain state leaks between tests. Two tables generate the tests
 * for competing generations and for refused links; the rest cover early, repeated and evicted
 * links and a session that builds no chain.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PlainRecord } from '../../../shared/values.ts';
import { metricsRig } from '../testing/metrics-rig.ts';
import { WITNESS_LINKS } from '../testing/sample-events.ts';

/**
 * The key order of the samples is the order of sending, so it must agree with the indexes in
 * `STEP`.
 */
const LINKS = Object.keys(WITNESS_LINKS) as (keyof typeof WITNESS_LINKS)[];
const STEP = { dial: 0, ready: 1, ingress: 2, response: 3, stop: 4, closeRequest: 5, close: 6 };
type Step = keyof typeof STEP;

/**
 * The same provider goes to the session and into each event, so a mismatch arises only where a
 * test asks for one.
 */
function chainRig(provider = 'volcengine') {
  const { send, current } = metricsRig({ provider });
  return {
    current,
    // The difference is spread last and can override even the provider. Without a generation in
    // it, the sample's own applies, and the tests below count on that being 1.
    link: (step: Step, difference?: PlainRecord) => send(LINKS[STEP[step]]!, { provider, ...difference }),
    /** Sends a generation's links from the dial on. Those that it has already are kept as they were. */
    grow(connectionGeneration: number, last: Step): boolean[] {
      // The end of a slice is exclusive, hence the 1: up to 'ingress' is index 2, so three events
      // go out and three booleans come back.
      return LINKS.slice(0, STEP[last] + 1).map((type) => send(type, { provider, connectionGeneration }));
    },
  };
}

/**
 * In the third row generation 2 wins although it is older, because it has a response and 3 has
 * none. In the fourth, 3 stays: once an answered chain is shown, only a complete one takes its
 * place.
 */
const contests: [first: [number, Step], second: [number, Step], shown: number][] = [
  [[2, 'ingress'], [3, 'ingress'], 3],
  [[3, 'ingress'], [2, 'ingress'], 3],
  [[3, 'ingress'], [2, 'response'], 2],
  [[3, 'response'], [4, 'closeRequest'], 3],
  [[3, 'response'], [2, 'close'], 2],
  [[3, 'close'], [4, 'response'], 3],
  [[3, 'close'], [4, 'close'], 4],
  [[4, 'close'], [3, 'close'], 4],
];
for (const [first, second, shown] of contests)
  test(`after generation ${first.join(' up to its ')} and ${second.join(' up to its ')}, ${shown} is shown`, () => {
    const { grow, current } = chainRig();
    grow(...first);
    grow(...second);
    assert.partialDeepStrictEqual(current(), {
      providerActualDial: { connectionGeneration: shown },
      providerIngressWhileOutputGateClosed: { connectionGeneration: shown },
      audio: { providerSessionReadyGeneration: shown },
    });
  });

/**
 * The middle name is the event under test, sent after a sound chain up to the first. Rows with an
 * empty flaw are wrong only in their position: an ingress without a ready, a response without an
 * ingress.
 */
const flawedLinks: [before: Step, flawed: Step, flaw: PlainRecord][] = [
  ['dial', 'dial', { officialEndpointHost: 'example.com' }],
  ['dial', 'dial', { endpointClass: 'official', officialEndpointHost: 'example.com' }],
  ['dial', 'dial', { url: 'wss://example.com' }],
  ['dial', 'ready', { connectionGeneration: 0 }],
  ['dial', 'ready', { provider: 'qwen' }],
  ['dial', 'ingress', {}],
  ['ready', 'ingress', { suppressedProviderPcmChunks: 1 }],
  ['ready', 'ingress', { sentProviderPcmChunks: 9 }],
  ['ready', 'ingress', { rawPcmPersisted: true }],
  ['ready', 'response', {}],
  ['ingress', 'response', { responseKind: 'error' }],
  ['response', 'stop', { reason: 'user' }],
  ['stop', 'closeRequest', { remoteCloseObserved: true }],
];
for (const [before, flawed, flaw] of flawedLinks)
  test(`after the ${before}, a ${flawed} with ${JSON.stringify(flaw)} is refused`, () => {
    const { grow, link } = chainRig();
    grow(1, before);
    assert.equal(link(flawed, flaw), false);
  });

test('a link that comes too early is counted but not joined, and a second one changes nothing', () => {
  const { grow, link, current } = chainRig();
  grow(1, 'ingress');
  assert.equal(link('stop'), true);
  assert.equal(current().rendererStopRequested, null);
  link('response');
  link('stop');
  link('stop', { requestedAtMonotonicMs: 1 });
  // One millisecond before the stop request's 2000, so it is counted but not joined. The close
  // after it then finds no close request to follow, and its time stays null.
  link('closeRequest', { requestedAtMonotonicMs: 1999 });
  link('close');
  assert.partialDeepStrictEqual(current(), {
    rendererStopRequested: { requestedAtMonotonicMs: 2000 },
    providerTranslationSocketCloseRequested: null,
    audio: {
      translationSocketCloseRequestEvents: 1,
      translationSocketCloseEvents: 1,
      lastTranslationSocketClosedAt: null,
    },
  });
});

test('a repeated link does not move the time of the first', () => {
  const { grow, current } = chainRig();
  grow(1, 'close');
  const first = current();
  grow(1, 'close');
  const { audio, providerActualDial, providerIngressWhileOutputGateClosed } = current();
  assert.deepEqual(providerActualDial, first.providerActualDial);
  assert.deepEqual(providerIngressWhileOutputGateClosed, first.providerIngressWhileOutputGateClosed);
  assert.equal(audio.firstProviderPostIngressResponseAt, first.audio.firstProviderPostIngressResponseAt);
  assert.equal(audio.lastTranslationSocketClosedAt, first.audio.lastTranslationSocketClosedAt);
});

// The early ready is kept as the first of its generation. The later one is accepted but does not
// replace it, so the ingress finds a ready older than its dial.
test('a second ready event does not make up for one that came before the dial', () => {
  const { grow, link } = chainRig();
  link('ready');
  assert.deepEqual(grow(1, 'ingress'), [true, true, false]);
});

test('the 65th generation pushes out the first, whose answered chain is still shown', () => {
  const { grow, link, current } = chainRig();
  grow(1, 'response');
  // Generation 1 and these 63 fill the 64 places, so a response for 1 is still accepted
  // afterwards. Generation 65 evicts it, yet the projected candidate remains, since unanswered
  // chains do not replace an answered one.
  for (let generation = 2; generation <= 64; generation++) grow(generation, 'ingress');
  assert.equal(link('response'), true);
  grow(65, 'ingress');
  assert.equal(link('response'), false);
  assert.equal(current().audio.firstProviderPostIngressResponseGeneration, 1);
});

test('a Qwen session builds no chain, and keeps its first ready event and stop request', () => {
  const { grow, current } = chainRig('qwen');
  // Ready, stop and close are accepted; dial, ingress and close request are refused for this
  // provider, and the response has no ingress to follow.
  assert.deepEqual(grow(1, 'close'), [false, true, false, false, true, false, true]);
  grow(2, 'close');
  assert.partialDeepStrictEqual(current(), {
    providerActualDial: null,
    rendererStopRequested: { provider: 'qwen', connectionGeneration: 1 },
    audio: { providerSessionReadyGeneration: 1, translationSocketCloseEvents: 2, lastTranslationSocketClosedAt: null },
  });
});

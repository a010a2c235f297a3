import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test, type TestContext } from 'node:test';
import type { WebSocket } from 'ws';
import { mandarinSpeech } from '../../../tests/fixtures/speech/mandarin.ts';
import { systemNetwork } from '../base/network.ts';
import { until } from '../base/testing/until.ts';
import { appends, appendText, commit, ttsSession, update } from './gateway/testing/page.ts';
import { dialWithoutPings, startRig } from './gateway/testing/rig.ts';

const CHECK_MS = 500;
/**
 * Twice what a quick, idle line gets: that one is ended at its tenth silent check, after five
 * seconds.
 */
const TEN_SECONDS = 20 * CHECK_MS;

const roads = {
  'the translation (Qwen)': ['/api/realtime/qwen', 'qwen', update(), 'session.updated'],
  'the translation (Volcengine)': ['/api/realtime/volcengine', 'volcengineAst', update(), 'session.started'],
  'the separate voice (Qwen)': ['/api/tts/qwen', 'qwen', update(ttsSession), 'session.updated'],
  'the separate voice (Volcengine)': ['/api/tts/volcengine', 'seedTts', update(ttsSession), 'session.updated'],
} as const;

async function openLine(t: TestContext, road: keyof typeof roads, { answersPings = true } = {}) {
  const [route, service, opening, ready] = roads[road];
  const { promise: upstream, resolve } = Promise.withResolvers<WebSocket>();
  // Wraps the dialling to get hold of the gateway's own socket. If the gateway dials again,
  // `upstream` stays the first socket, because a promise settles once.
  const dial: typeof systemNetwork.dial = (address, options) => {
    const socket = (answersPings ? systemNetwork.dial : dialWithoutPings)(address, options);
    // The answer to the first ping can arrive after the service's first words, and only it has the line judged.
    if (answersPings) socket.once('pong', () => resolve(socket));
    else resolve(socket);
    return socket;
  };
  const rig = await startRig(t, { gateway: { dial } });
  const page = await rig.openPage(route);
  if (service === 'seedTts') await page.hear('session.created');
  page.send(opening);
  await page.hear(ready);
  return { clock: rig.clock, page, provider: rig[service].connections[0]!, upstream: await upstream };
}

for (const road of Object.keys(roads) as (keyof typeof roads)[])
  test(`a line of ${road} that dies right after its opening is closed within ten seconds`, async (t) => {
    const line = await openLine(t, road);
    line.provider.strike({ kind: 'stall' });
    line.clock.tick(TEN_SECONDS);
    // `terminate` closes the real socket a little later, which the manual clock does not govern.
    await until(() => line.upstream.readyState === line.upstream.CLOSED);
    // Volcengine's voice is dialled again for the next clause, and the page need not know.
    if (!road.includes('voice (Volc')) assert.deepEqual(await line.page.closed, [1011, 'provider closed']);
    // The watch's repeating timer must go with the socket, or it would run on for a line that no
    // longer exists.
    assert.equal(line.clock.pendingTimers, 0);
  });

test('a clause whose line dies is told to the page', async (t) => {
  const line = await openLine(t, 'the separate voice (Volcengine)');
  line.provider.strike({ kind: 'stall' });
  line.page.send(appendText('On sale.'), commit);
  // The clause has to be under way before time passes. The death of an idle voice line need not
  // reach the page, but this one must.
  await line.page.hear('response.created');
  line.clock.tick(TEN_SECONDS);
  assert.deepEqual(await line.page.closed, [1011, 'seed tts failed']);
});

test('a service that never answers a ping is left alone', async (t) => {
  const { clock, provider, upstream } = await openLine(t, 'the translation (Qwen)', { answersPings: false });
  provider.strike({ kind: 'stall' });
  // 200 checks. Without a first answer the watch's average stays NaN, and a comparison with NaN is
  // false however many checks were silent.
  clock.tick(10 * TEN_SECONDS);
  assert.equal(upstream.readyState, upstream.OPEN);
});

test('a line may be silent for as long as a short gap in the Wi-Fi makes it', async (t) => {
  const { clock, provider, upstream } = await openLine(t, 'the translation (Qwen)');
  clock.tick(CHECK_MS);
  await once(upstream, 'pong');
  provider.strike({ kind: 'stall' });
  // Ten checks. The first still finds the bytes of the `pong` awaited above and counts as alive;
  // the other nine are silent, which is just allowed.
  clock.tick(5000);
  assert.equal(upstream.readyState, upstream.OPEN);
});

test('a line that takes long for every answer may be silent for longer', async (t) => {
  const { clock, provider, upstream } = await openLine(t, 'the translation (Qwen)');
  clock.tick(CHECK_MS);
  // Each ping leaves on a check and is answered 400 ms later. The average starts at 0 and moves by
  // 1/32 of the difference each time, so 100 answers bring it to about 383 ms. That allows 4 × 383
  // / 500, or about three, more silent checks.
  for (let answer = 0; answer < 100; answer++) {
    const answered = once(upstream, 'pong');
    clock.tick(CHECK_MS - 100);
    await answered;
    clock.tick(100);
  }
  provider.strike({ kind: 'stall' });
  // Twelve silent checks, within the 9 + 3 allowed. The thirteenth, in the next tick, ends the
  // line.
  clock.tick(6000);
  assert.equal(upstream.readyState, upstream.OPEN);
  clock.tick(3000);
  assert.notEqual(upstream.readyState, upstream.OPEN);
});

test('a slow line of the voice is closed before the page gives up the sentence that it speaks', async (t) => {
  const { clock, provider, upstream } = await openLine(t, 'the separate voice (Qwen)');
  clock.tick(CHECK_MS);
  await once(upstream, 'pong');
  for (let round = 0; round < 10; round++) {
    const answered = once(upstream, 'pong');
    // Eight checks pass before an answer is read, few enough for the line to survive. Most of
    // these answers seem to take far more than 600 ms but count as 600, so the allowance stays
    // below 9 + 4.8 checks. The stalled line thus ends after about seven seconds.
    clock.tick(8 * CHECK_MS);
    await answered;
  }
  provider.strike({ kind: 'stall' });
  clock.tick(8000);
  assert.notEqual(upstream.readyState, upstream.OPEN);
});

test('an answer that waits behind a long upload may come later', async (t) => {
  const line = await openLine(t, 'the translation (Qwen)');
  line.clock.tick(CHECK_MS);
  await once(line.upstream, 'pong');
  line.provider.strike({ kind: 'stall' });
  // Sent after the awaited `pong`, whose bytes make the next check count as alive. Only such a
  // check measures what is still waiting, here the whole upload. With 16-bit samples, 50 chunks
  // are about 213,000 base64 characters, worth 13 more checks: the line outlasts the first 20
  // checks but not 40.
  line.page.send(...appends(mandarinSpeech()).slice(0, 50));
  await line.page.handled();
  line.clock.tick(TEN_SECONDS);
  assert.equal(line.upstream.readyState, line.upstream.OPEN);
  line.clock.tick(TEN_SECONDS);
  assert.notEqual(line.upstream.readyState, line.upstream.OPEN);
});

test('what a line has carried before it dies delays nothing', async (t) => {
  const { clock, page, provider, upstream } = await openLine(t, 'the translation (Qwen)');
  page.send(...appends(mandarinSpeech()).slice(0, 50));
  await page.handled();
  // This ping leaves after the upload, so its answer proves that the upload has arrived. Nothing
  // but a ping is then left waiting, and the usual limit applies.
  clock.tick(CHECK_MS);
  await once(upstream, 'pong');
  provider.strike({ kind: 'stall' });
  clock.tick(TEN_SECONDS);
  assert.notEqual(upstream.readyState, upstream.OPEN);
});

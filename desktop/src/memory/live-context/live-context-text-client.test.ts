/*
 * Drives the text client through real requests to local test services, which are started once and
 * closed after the last test. A test pushes a fault onto the shared queue, and the next request
 * uses it up; with an empty queue the service answers normally. Each test must therefore consume
 * the faults it pushes, or the following one would meet them. Timeouts run on a manual clock, and
 * endless bodies come from a fetch function made in the test.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { STAND_IN_KEY } from '../../../../stand-ins/network/routes.ts';
import { startStandIns } from '../../../../stand-ins/network/start-stand-ins.ts';
import type { TextFault } from '../../../../stand-ins/text/replies.ts';
import { until } from '../../base/testing/until.ts';
import { CONTEXT_TEXT_MODEL, DEFAULT_CONTEXT_ENDPOINT } from '../../shared/memory/context-memory.ts';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import type { CompletionRequest } from './completion-request.ts';
import { createLiveContextTextClient, DEADLINE_MS, type TextClientOptions } from './live-context-text-client.ts';

const { text, network, close } = await startStandIns();
after(close);

const connection = { endpoint: DEFAULT_CONTEXT_ENDPOINT, model: CONTEXT_TEXT_MODEL, apiKey: STAND_IN_KEY };
const request: CompletionRequest = {
  messages: [
    { role: 'system', content: 'JSON' },
    { role: 'user', content: '{}' },
  ],
  maxOutputTokens: 100,
  temperature: 0,
};
const client = (options: Partial<TextClientOptions> = {}) =>
  createLiveContextTextClient({ getConnection: () => connection, fetchFn: network.fetch, ...options });

/**
 * A redirect ends as NETWORK_FAILED because the client's fetch policy makes the request itself
 * fail, before the head of a reply can be checked.
 */
const failures: [TextFault, string][] = [
  ['status-401', 'AUTH_FAILED'],
  ['status-403', 'AUTH_FAILED'],
  ['status-429', 'RATE_LIMITED'],
  ['status-500', 'HTTP_FAILED'],
  ['redirect', 'NETWORK_FAILED'],
  ['cut-off-body', 'NETWORK_FAILED'],
  ['oversized-body', 'RESPONSE_TOO_LARGE'],
  ['not-utf8', 'RESPONSE_INVALID'],
  ['other-content-type', 'RESPONSE_INVALID'],
  ['length-limit', 'OUTPUT_INVALID'],
  ['reasoning', 'OUTPUT_INVALID'],
  ['markdown-fence', 'OUTPUT_INVALID'],
];
for (const [fault, suffix] of failures)
  test(`${fault} is ${suffix}`, () => {
    text.faults.push(fault);
    return assert.rejects(client().complete(request), { code: `LIVE_CONTEXT_TEXT_${suffix}` });
  });

for (const fault of ['silence', 'stalled-body'] as const)
  test(`${fault} keeps the client busy until the deadline, and no longer`, async () => {
    const timers = new ManualClock();
    const { complete } = client({ timers });
    text.faults.push(fault);
    const hanging = complete(request);
    // The queue is empty once the service has taken the fault, so the first request is known to be
    // under way before the second call and the clock tick.
    await until(() => text.faults.length === 0);
    await assert.rejects(complete(request), /BUSY/);
    timers.tick(DEADLINE_MS);
    await assert.rejects(hanging, /TIMEOUT/);
    // The same client must work again after the timeout, which shows that its busy state was
    // released.
    assert.equal(await complete(request), '{"facts":[]}');
  });

test('usage is reported only when it adds up', async (t) => {
  const onUsage = t.mock.fn();
  text.faults.push('wrong-usage');
  // The first round meets the wrong usage and still resolves, but reports nothing. The second gets
  // a proper reply, which brings the count to 1.
  for (const reported of [0, 1]) {
    await client({ onUsage }).complete(request);
    assert.equal(onUsage.mock.callCount(), reported);
  }
});

for (const [chunk, failure] of [
  [Buffer.from(' '), /RESPONSE_TOO_LARGE/],
  [Buffer.alloc(0), /RESPONSE_INVALID/],
] as const)
  test(`an endless body in chunks of ${chunk.length} bytes is cut short`, async () => {
    let reads = 0;
    // After 5000 reads the stream fails by itself, so a client without a limit would end with
    // another error instead of hanging. One-byte chunks stay far below the byte limit, so the
    // number of reads has to stop them; empty chunks are refused outright.
    const body = new ReadableStream({ pull: (stream) => (++reads > 5000 ? stream.error() : stream.enqueue(chunk)) });
    const fetchFn = async () => new Response(body, { headers: { 'Content-Type': 'application/json' } });
    await assert.rejects(client({ fetchFn }).complete(request), failure);
  });

// A page that hangs, crashes or has broken out of its world is reported or ignored; the host goes on.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import { until } from '../../desktop/src/base/testing/until.ts';
import type { BridgeChannel } from '../../desktop/src/shared/bridge/bridge-channel.ts';
import { startDesktop } from '../harness/desktop.ts';
import { createWindow, enterHostWorld, eventsOf, setStage } from './stage.ts';

/**
 * All tests share one stage, so the platform has to survive each fault to serve the tests after
 * it. Each test opens windows of its own, provokes a fault through the page, the DevTools protocol
 * or the bridge, and then looks at events or at a further request. `host` exists only in the
 * pages, so it is named only in callbacks that run there.
 */
declare const host: BridgeChannel;

const stage = await setStage(await startDesktop({ after }));
stage.platform.messaging.handle('echo', (_from, value) => value);

test('a crashed page is reported, and the other windows go on', async (t) => {
  const [main, overlay] = await Promise.all([stage.open(t), stage.open(t, { role: 'overlay' })]);
  // The listener is set before the crash, so the event cannot be missed.
  const gone = new Promise<{ reason: string }>((resolve) => overlay.window.on('pageGone', resolve));
  const session = await overlay.page.context().newCDPSession(overlay.page);
  // The page does not live to answer.
  session.send('Page.crash').catch(() => {});
  assert.equal((await gone).reason, 'crashed');
  // Sending to the crashed page and showing its window must not throw.
  overlay.window.send('news', 'to nobody');
  overlay.window.show();
  assert.deepEqual([overlay.window.destroyed, await main.page.evaluate(() => host.request('echo', 1))], [false, 1]);
});

test('a window whose bridge script is missing fails to load', async (t) => {
  const window = createWindow(t, stage.platform, { role: 'agreement', bridge: `${stage.bridge}.missing` });
  await assert.rejects(window.load(stage.pageFile), { code: 'ENOENT' });
  await assert.rejects(window.loadMarkup('again'), { code: 'ENOENT' });
});

test('a hung page is reported once, and again when it answers', async (t) => {
  const { window, page } = await stage.open(t);
  const events = eventsOf(window, 'unresponsive', 'responsive');
  const session = await page.context().newCDPSession(page);
  // The endless loop sits in a timer so that this evaluation can answer first; run directly, it
  // would keep the `await` waiting.
  await session.send('Runtime.evaluate', { expression: 'setTimeout(() => { for (;;); })' });
  await until(() => events.length > 0);
  await session.send('Runtime.terminateExecution');
  await until(() => events.length > 1);
  // The whole list is compared, so a second `unresponsive` during the hang would fail the test.
  assert.deepEqual(events, ['unresponsive', 'responsive']);
});

test('5 MiB of bytes are no fault: they pass in both directions', async (t) => {
  const { page } = await stage.open(t);
  t.after(
    stage.platform.messaging.handle('increment', (_from, bytes) => (bytes as Uint8Array).map((byte) => byte + 1)),
  );
  const whole = await page.evaluate(async () => {
    // The values run from 0 to 250, so adding one never overflows a byte. As 251 is prime, the
    // pattern does not line up with blocks of a power of two, and a misplaced block would show.
    const sent = new Uint8Array(5 * 1024 * 1024).map((_, index) => index % 251);
    const answered = (await host.request('increment', sent)) as Uint8Array;
    // The comparison runs in the page, so only a boolean goes back through Playwright.
    return sent.every((byte, index) => answered[index] === byte + 1) && answered.length === sent.length;
  });
  assert.equal(whole, true);
});

const policies = { allows: "connect-src 'self'", forbids: "connect-src 'none'" };
for (const [verdict, policy] of Object.entries(policies))
  test(`long events keep their place among short ones, in a page that ${verdict} downloads`, async (t) => {
    const { window, page } = await stage.open(t, {}, `<meta http-equiv="Content-Security-Policy" content="${policy}">`);
    // The second text has 7 × 50,000 = 350,000 UTF-16 units. Its lone surrogate has no UTF-8 form
    // and would be replaced by a plain encoding.
    const sent = ['first', '汀帆 \ud83d 🛒'.repeat(50_000), 'between', 'x'.repeat(200_000), 'last'];
    // The handle keeps the array in the page, where the listener goes on filling it after this
    // call.
    const heard = await page.evaluateHandle(() => {
      const texts: unknown[] = [];
      host.listen('news', (text) => texts.push(text));
      return texts;
    });
    const downloads: string[] = [];
    page.on('response', (response) => downloads.push(response.url()));
    for (const text of sent) window.send('news', text);
    await until(() => heard.evaluate((texts) => texts.includes('last')));
    assert.ok(isDeepStrictEqual(await heard.jsonValue(), sent));
    // Two of the five texts are long, hence two downloads; where the policy forbids them, the same
    // texts must arrive without any.
    assert.equal(downloads.length, verdict === 'allows' ? 2 : 0);
    // An address that has been used must answer 404. `splice(0)` loops over a detached list, since
    // these fetches add their own responses to `downloads`.
    for (const url of downloads.splice(0))
      assert.equal(await page.evaluate(async (used) => (await fetch(used)).status, url), 404);
  });

test('a download that a reload cuts short holds up no message to the next document', async (t) => {
  const { window, page } = await stage.open(t);
  // A route handler that does nothing leaves the request pending, so the reload is certain to
  // interrupt it.
  await page.route('**/*.json', () => {});
  const requested = page.waitForRequest('**/*.json');
  window.send('news', 'x'.repeat(200_000));
  await requested;
  await page.reload();
  assert.equal(await page.evaluate(() => host.request('echo', 'again')), 'again');
});

test('malformed texts on the raw line are ignored, and an answer that cannot be sent fails its request', async (t) => {
  const { page } = await stage.open(t);
  const inHostWorld = await enterHostWorld(page);
  const malformed = [
    '',
    '{',
    'null',
    '["bytes",7]',
    '{"type":"request"}',
    '{"type":"request","id":9,"kind":{"toString":1},"values":["list",[]]}',
    '{"type":"request","id":9,"kind":"echo","values":["list",{"length":1e9}]}',
    '{"type":"drag","x":"left","y":null}',
    '["list",['.repeat(50_000) + ']]'.repeat(50_000),
  ];
  // The count comes out only if none of the calls to `hostSend` threw.
  assert.equal(
    await inHostWorld(`${JSON.stringify(malformed)}.map((text) => hostSend(text)).length`),
    malformed.length,
  );

  // A `Map` is not plain data, so the answer fails on its way out and the page's request must
  // reject instead of waiting.
  t.after(stage.platform.messaging.handle('unsendable', () => new Map()));
  await assert.rejects(
    page.evaluate(() => host.request('unsendable')),
    /Only plain data/,
  );
  assert.equal(await page.evaluate(() => host.request('echo', 'alive')), 'alive');
});

// What every platform promises, asked of the real one and of its twin in memory alike.
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { after, describe, test, type TestContext } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import type { PageIdentity, PageWindow, Platform, WindowOptions } from '../../desktop/src/platform/platform.ts';
import { createMemoryPlatform } from '../../desktop/src/platform/testing/memory-platform.ts';
import type { BridgeChannel } from '../../desktop/src/shared/bridge/bridge-channel.ts';
import { startDesktop } from '../harness/desktop.ts';
import { createWindow, eventsOf, setStage } from './stage.ts';

/**
 * Lives only in the page. The functions given to `page.evaluate` below are serialised and run
 * there, so this gives them a type and promises no value in the test process.
 */
declare const host: BridgeChannel;

/**
 * The kind comes first, so a whole tuple can be spread into `host.request` or `window.request` as
 * its arguments.
 */
type Request = readonly [kind: string, ...values: unknown[]];

/** A loaded window, with the part of its page and of its user. */
interface Cast {
  readonly window: PageWindow;
  /** Makes all the requests without waiting in between. A failure comes back as `{ failed: message }`. */
  request(...requests: Request[]): Promise<unknown[]>;
  /** Subscribes, and gives the way to look at the payloads so far. */
  listen(kind: string): Promise<() => Promise<unknown[]>>;
  pressClose(): Promise<void>;
}

/**
 * What a platform has to offer to go through the tests below. `open` hides how its page is
 * reached, and `exited` is awaited by the last test alone.
 */
interface Subject {
  readonly platform: Platform;
  readonly exited: Promise<void>;
  open(t: TestContext, options?: Partial<WindowOptions>): Promise<Cast>;
}

/**
 * One desktop serves both subjects: the twin borrows its folder here, and the page file of the
 * stage further down.
 */
const desktop = await startDesktop({ after });
const stage = await setStage(desktop);

/**
 * `platform` and `exited` come from the stage. Only `open` is replaced, to wrap the Playwright
 * page in a `Cast`.
 */
const chromium: Subject = {
  ...stage,
  async open(t, options) {
    const { window, page } = await stage.open(t, options);
    return {
      window,
      // The whole list crosses in one `evaluate`, and `map` starts the requests in one turn of the
      // page. Each catches its own failure, so `Promise.all` does not give up at the first one and
      // every result keeps the place of its request.
      request: (...requests) =>
        page.evaluate(
          (list) => Promise.all(list.map((one) => host.request(...one).catch(({ message }) => ({ failed: message })))),
          requests,
        ),
      async listen(kind) {
        // A handle leaves the array in the page, where the listener goes on filling it. Each
        // `jsonValue()` then copies what is there at that moment; a plain `evaluate` would give
        // one copy, taken while it was still empty.
        const heard = await page.evaluateHandle((wanted) => {
          const payloads: unknown[] = [];
          host.listen(wanted, (payload) => payloads.push(payload));
          return payloads;
        }, kind);
        return () => heard.jsonValue();
      },
      pressClose: () => desktop.screen.close(window.role),
    };
  },
};

const twin = createMemoryPlatform({ userData: desktop.folder });
const memory: Subject = {
  platform: twin,
  exited: twin.exited,
  async open(t, options) {
    await createWindow(t, twin, options).load(stage.pageFile);
    // The twin looks up its own window object, which has `request` and `sent` besides the common
    // interface. The fallback 'main' must be the role that `createWindow` takes when none is
    // given, because the `!` would hide a miss.
    const window = twin.window(options?.role ?? 'main')!;
    return {
      window,
      request: (...list) =>
        Promise.all(list.map((one) => window.request(...one).catch(({ message }) => ({ failed: message })))),
      // Nothing is subscribed here. Each look filters the window's record of sent events afresh.
      listen: async (kind) => async () =>
        window.sent.filter((event) => event.kind === kind).map(({ payload }) => payload),
      pressClose: async () => window.close(),
    };
  },
};

/**
 * 0 to 499, used both as what is sent and as what is expected back.
 */
const numbers = Array.from({ length: 500 }, (_, index) => index);

// The tests of one subject run one after another on the same platform, and the quit has to stay
// last because it ends that platform.
for (const [name, { platform, exited, open }] of Object.entries({ chromium, memory }))
  describe(name, () => {
    const { messaging, lifecycle, displays, protectedStrings, power } = platform;

    test('plain data arrives as it was sent, there and back', async (t) => {
      const { request } = await open(t);
      // Each value is one that a careless encoding changes: JSON makes NaN null and drops
      // undefined, UTF-8 cannot hold the lone surrogate, and the `$bytes` and 'bytes' shapes look
      // like marks for binary data. The undefined at either end shows that the number of values is
      // kept too.
      const values = [
        undefined,
        null,
        '汀帆 \0 \u2028 \ud83d 🛒',
        [Number.NaN, Infinity, 0.1, undefined],
        { absent: undefined, deep: { list: [[], {}] } },
        { $bytes: 'AAAA' },
        ['bytes', 'AAAA'],
        Uint8Array.of(0, 255, 7),
        undefined,
      ];
      let received: unknown[] = [];
      // The assignment is also the answer, so one handler checks both directions: `received` shows
      // the way in, the reply the way back.
      t.after(messaging.handle('echo', (_from, ...sent) => (received = sent)));
      t.after(messaging.handle('nothing', () => {}));
      assert.deepEqual(await request(['echo', ...values], ['nothing']), [values, undefined]);
      assert.deepEqual(received, values);
    });

    test('a hidden window evaluates a script, which fails when it throws or the window is gone', async (t) => {
      const { window } = await open(t);
      window.hide();
      assert.deepEqual(await window.evaluate('({ list: [1 + 1, "汀帆"], none: null })'), {
        list: [2, '汀帆'],
        none: null,
      });
      await assert.rejects(window.evaluate('missingName'), /missingName/);
      window.destroy();
      await assert.rejects(window.evaluate('1'));
    });

    test('requests arrive in order, and a slow answer holds up no other', async (t) => {
      const { request } = await open(t);
      const arrived: unknown[] = [];
      const lastArrived = Promise.withResolvers<void>();
      const count = (_from: PageIdentity, number: unknown) => {
        // `push` gives the new length, so the 500th arrival releases the answer to number 0. If
        // that open answer held up the others, they would never arrive and the test would not
        // finish.
        if (arrived.push(number) === numbers.length) lastArrived.resolve();
        return number === 0 ? lastArrived.promise.then(() => number) : number;
      };
      t.after(messaging.handle('count', count));
      // Numbers 1, 101, 201, 301 and 401 carry 200,000 characters and the rest carry none, so
      // small requests have the chance to overtake a big one.
      const padding = (number: number) => 'x'.repeat(number % 100 === 1 ? 200_000 : 0);
      assert.deepEqual(await request(...numbers.map((number) => ['count', number, padding(number)] as const)), numbers);
      assert.deepEqual(arrived, numbers);
    });

    test('a failure carries the text of the host and nothing else', async (t) => {
      const { request } = await open(t);
      const text = '请先安全停止同传："设置" <未保存>\n第二行';
      // `assert.fail` throws the very error that it is given, so this handler fails at once while
      // the next one fails through a promise. Both must give the bare message, without class name
      // or stack.
      t.after(messaging.handle('refuse', () => assert.fail(new TypeError(text))));
      t.after(messaging.handle('refuseLater', () => Promise.reject(new Error(text))));
      // `handle` gives back the function that takes the handler away. It is called at once, so the
      // kind has no handler when the request comes.
      messaging.handle('removed', () => 'still here')();
      // A second handler for a kind is refused and the first stays, as the answer to 'refuse'
      // below shows.
      assert.throws(() => messaging.handle('refuse', () => {}));
      assert.deepEqual(await request(['refuse'], ['refuseLater'], ['removed']), [
        { failed: text },
        { failed: text },
        { failed: 'No handler for removed' },
      ]);
    });

    test('each window speaks as itself, and hears its own events in order', async (t) => {
      const [main, overlay] = await Promise.all([open(t), open(t, { role: 'overlay' })]);
      const senders: PageIdentity[] = [];
      // `void` keeps the new length of the array from becoming the answer.
      t.after(messaging.handle('who', (from) => void senders.push(from)));
      await main.request(['who']);
      // The overlay claims in its payload to be main. `senders[1]` must still name the overlay,
      // since the identity comes from the platform.
      await overlay.request(['who', { window: 'main', topFrame: true }]);
      for (const [index, { window }] of [main, overlay].entries()) {
        assert.equal(senders[index]?.window, window);
        assert.deepEqual([senders[index].topFrame, senders[index].address], [true, window.address]);
      }

      // Both pages must be listening before the first event goes out, or early ticks would be
      // missed.
      const [mainHeard, overlayHeard] = await Promise.all([main.listen('tick'), overlay.listen('tick')]);
      for (const number of numbers) overlay.window.send('tick', number);
      // Sent ahead of the tick for main. Events keep their order, so once 'for main' is heard, a
      // wrongly delivered 'other' would be in the list as well.
      main.window.send('other', 'not subscribed');
      main.window.send('tick', 'for main');
      await until(async () => (await overlayHeard()).length >= numbers.length && (await mainHeard()).length > 0);
      assert.deepEqual([await overlayHeard(), await mainHeard()], [numbers, ['for main']]);
    });

    test('a window begins hidden and centred, and tells of every change once', async (t) => {
      // Made without `open`, so that the events are being collected before the load begins.
      const window = createWindow(t, platform, { bounds: { width: 600, height: 400 } });
      const events = eventsOf(window, 'loaded', 'readyToShow', 'shown', 'hidden', 'moved', 'resized', 'closed');
      const { workArea } = displays.primary();
      // Half of 600 and of 400 is taken from the middle of the work area: one of 1000 by 800 gives
      // x 200 and y 200.
      const centred = { x: workArea.width / 2 - 300, y: workArea.height / 2 - 200, width: 600, height: 400 };
      await window.load(stage.pageFile);
      assert.deepEqual([window.visible, window.bounds()], [false, centred]);

      // Show, hide and destroy are each called twice and may tell of it once. The `show` after
      // `destroy` must do nothing.
      window.show();
      window.show();
      assert.equal(window.visible, true);
      // The first call changes only x and must give 'moved'. The second changes only the height,
      // 400 to 300, and must give 'resized'.
      window.setBounds({ ...centred, x: 40 });
      window.setBounds({ ...centred, x: 40, height: 300 });
      assert.deepEqual(window.contentSize(), { width: 600, height: 300 });
      window.hide();
      window.hide();
      window.destroy();
      window.destroy();
      window.show();
      assert.deepEqual([window.destroyed, window.visible], [true, false]);
      assert.deepEqual(events, ['loaded', 'readyToShow', 'shown', 'moved', 'resized', 'hidden', 'closed']);
    });

    test('a missing page fails the load; a window destroyed while it loads does not', async (t) => {
      await assert.rejects(createWindow(t, platform, { role: 'agreement' }).load(join(desktop.folder, 'missing.html')));
      const window = createWindow(t, platform, { role: 'reminder' });
      const events = eventsOf(window, 'loaded', 'closed');
      const loading = window.load(stage.pageFile);
      // Destroyed before the load settles. `loading` must then resolve, since a rejection would
      // fail the `await`, and 'loaded' must not be told.
      window.destroy();
      await loading;
      assert.deepEqual(events, ['closed']);
    });

    test('the host can keep a window that the user closes; the last one closed is told after its own event', async (t) => {
      const { window, pressClose } = await open(t);
      const events = eventsOf(window, 'closing', 'closed');
      // Goes into the same array as the window's events, which is what makes their order
      // comparable.
      lifecycle.on('allWindowsClosed', () => events.push('allWindowsClosed'));
      // Relies on `eventsOf` having listened first: at the first press its 'closing' makes the
      // length 1 and the window is kept, at the second the length is 2 and it closes.
      window.on('closing', (keep) => events.length === 1 && keep());
      window.show();
      await pressClose();
      await until(() => events.length > 0);
      assert.equal(window.destroyed, false);
      // A press is lost while the browser takes in the refusal. It answers this only afterwards.
      await window.evaluate('0');
      await pressClose();
      await until(() => events.length >= 4);
      assert.deepEqual(events, ['closing', 'closing', 'closed', 'allWindowsClosed']);
    });

    test('a rectangle outside every display belongs to the primary one', () => {
      assert.deepEqual(displays.matching({ x: -9000, y: 0, width: 10, height: 10 }), displays.primary());
    });

    test('a protected string comes back, is not readable, and foreign bytes are refused', async () => {
      const secret = 'sk-密钥-0123456789';
      const bytes = await protectedStrings.encrypt(secret);
      assert.equal(await protectedStrings.available(), true);
      // The ASCII tail would stand unchanged in a UTF-8 copy of the text, so it is the part to
      // look for.
      assert.equal(bytes.includes('0123456789'), false);
      assert.equal(await protectedStrings.decrypt(bytes), secret);
      await assert.rejects(protectedStrings.decrypt(randomBytes(64)));
    });

    test('each power blocker is released by itself', () => {
      const [first, second] = [power.block(), power.block()];
      power.release(first);
      assert.deepEqual([power.blocking(first), power.blocking(second)], [false, true]);
    });

    test('a quit that is held ends nothing, and the next one asks again', async (t) => {
      let asked = 0;
      // Holds the first request only. The window that opens next shows that the platform still
      // runs.
      lifecycle.on('quitRequested', (hold) => ++asked === 1 && hold());
      lifecycle.quit();
      await open(t);
      lifecycle.quit();
      // Three quits, yet `asked` ends at 2: the held one and the one that went through. The last
      // call comes while the platform is already quitting and asks nothing.
      lifecycle.quit();
      await exited;
      assert.equal(asked, 2);
    });
  });

// A stop, a second start, a dead page, a quit and a failing service at every wait of a start and a stop: nothing is left behind.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { REQUEST_TIMEOUT_MS } from '../../desktop/src/membership/service/http.ts';
import type { SessionControlPorts } from '../../desktop/src/session-control/ports.ts';
import { errorMessage } from '../../desktop/src/shared/errors.ts';
import type { RuntimeStartMetadata } from '../../desktop/src/shared/session-control/start-and-stop.ts';
import { END_ROUTE, GRANT_ROUTE, ROADS, sessionHost, type ReadyHost, type Road } from './session-host.ts';

/**
 * One place where a start or a stop can be held: a test sends the call, polls `reached` until the
 * call stands there, interrupts it, and then calls `release`. The members are spread into other
 * objects and passed on alone, so none may rely on `this`.
 */
interface Wait {
  start(request: RuntimeStartMetadata): Promise<unknown>;
  stop(reason: string): Promise<unknown>;
  reached(): boolean;
  release(): void;
}

/** Through the bridge, with the service's next answer on this route held back. */
function atService({ ask, service }: ReadyHost, route: string): Wait {
  const answer = Promise.withResolvers<void>();
  // The entry has to be set before the call that is to be held. It is gone once the service has
  // taken it for a request, and that is how `reached` knows that the request has arrived.
  service.state.next[route] = { until: answer.promise };
  return {
    start: (request) => ask('startRuntime', request),
    stop: (reason) => ask('stopRuntime', reason),
    reached: () => !service.state.next[route],
    release: answer.resolve,
  };
}

type Pause = <Result>(result: Promise<Result>) => Promise<Result>;

/** For a wait inside the host: the first call that goes through `pause` is held back. */
function atPort(
  run: ReadyHost,
  change: (real: SessionControlPorts, pause: Pause) => Partial<SessionControlPorts>,
): Wait {
  const gate = Promise.withResolvers<void>();
  let calls = 0;
  // The real call has already been made when `pause` gets its promise, so only the outcome is kept
  // back. `finally` passes on the value or the rejection unchanged once the gate opens. Later
  // calls are not held, or a second start would hang at the same wait.
  const pause: Pause = (result) => (calls++ === 0 ? result.finally(() => gate.promise) : result);
  return { ...run.withPorts((real) => change(real, pause)), reached: () => calls > 0, release: gate.resolve };
}

const waits: Record<string, (run: ReadyHost, road: Road) => Wait> = {
  agreements: (run) => atService(run, 'GET account/agreements'),
  consents: (run) => atService(run, 'GET account/consents'),
  'earlier stop': (run) =>
    atPort(run, ({ runtimeStopCoordinator: real }, pause) => ({
      runtimeStopCoordinator: {
        // A getter, because a copied value would freeze the state at the moment when the ports
        // were made.
        get stopping() {
          return real.stopping;
        },
        stop: real.stop,
        waitForStop: () => pause(real.waitForStop()),
      },
    })),
  'provider status': (run) =>
    atPort(run, ({ providers }, pause) => ({
      providers: { ...providers, status: (name) => pause(providers.status(name)) },
    })),
  grant: (run, road) => atService(run, GRANT_ROUTE[road]),
  metrics: (run) =>
    atPort(run, ({ metrics }, pause) => ({ metrics: { ...metrics, flush: () => pause(metrics.flush()) } })),
  history: (run) =>
    atPort(run, ({ memory }, pause) => ({
      memory: { ...memory, beginHistory: (id, about) => pause(memory.beginHistory(id, about)) },
    })),
};

/**
 * Gives 'started' or the error's message, so a refused start is handled from the outset and cannot
 * surface as an unhandled rejection during the interruption.
 */
const outcomeOf = (start: Promise<unknown>) => start.then(() => 'started', errorMessage);

for (const road of ROADS)
  for (const [name, holdAt] of Object.entries(waits)) {
    // The platform brings its own key, so its start reads no provider status.
    if (road === 'platform' && name === 'provider status') continue;
    // At these two waits the start is so far on that it still resolves after a quit, and
    // `runtime.stopped` is logged. Held at the consents, for example, it fails on a quit and no
    // such record is written.
    const recordIsOpen = name === 'metrics' || name === 'history';

    async function heldStart(run: ReadyHost) {
      // The request comes before the hold. On the platform road it confirms a quote through the
      // host, and nothing it asks for may use up the held answer.
      const request = await run.request();
      const wait = holdAt(run, road);
      const outcome = outcomeOf(wait.start(request));
      await until(wait.reached);
      return { ...wait, request, outcome };
    }

    test(`a stop while a ${road} start waits for the ${name}`, async (t) => {
      const run = await sessionHost(t, road);
      const held = await heldStart(run);
      // The stop is awaited before the release, so it has to finish without waiting for the held
      // start.
      await held.stop('user');
      held.release();
      assert.match(
        await held.outcome,
        road === 'byok' || recordIsOpen ? /^started$/ : /^平台启动已取消$|^直连启动缺少有效确认/,
      );
      // The start may still resolve after the first stop has finished, as it does on the byok
      // road, so a second stop has to clear up before the check.
      await held.stop('startup_failed');
      run.assertNothingLeft();
      const { requests } = run.service.state;
      const count = (route: string) => requests.filter((sent) => sent === route).length;
      assert.equal(count(END_ROUTE[road]), count(GRANT_ROUTE[road]));
    });

    test(`a second start while a ${road} start waits for the ${name}`, async (t) => {
      const run = await sessionHost(t, road);
      const held = await heldStart(run);
      const second = outcomeOf(held.start(held.request));
      // On one lease request both starts wait for the same answer.
      if (name !== 'grant' || road === 'platform') await second;
      held.release();
      const outcomes = await Promise.all([held.outcome, second]);
      // Which of the two wins is left open. The loser must not clear away what the winner holds,
      // so the open task, the membership state and the power block are checked next.
      assert.equal(outcomes.filter((outcome) => outcome === 'started').length, 1, outcomes.join());
      assert.equal(run.openTasks().length, 1);
      assert.equal(run.services.membershipClient.snapshot().activeTranslation, true);
      assert.equal(run.isPowerBlocked(), true);
      await held.stop('user');
      run.assertNothingLeft();
    });

    test(`the page dies while a ${road} start waits for the ${name}`, async (t) => {
      const run = await sessionHost(t, road);
      const held = await heldStart(run);
      // Not awaited yet: the end of the page session may have to wait for the held start, and the
      // test would then block before its release. After a hold inside the host this is the
      // replaced session control, the same one that `held.start` calls.
      const ended = run.services.sessionControl.endPageSession('page_gone');
      held.release();
      await Promise.all([ended, held.outcome]);
      run.assertNothingLeft();
      // The new page starts at once.
      await held.start(await run.request());
      assert.equal(run.openTasks().length, 1);
      await held.stop('user');
      run.assertNothingLeft();
    });

    test(`a quit while a ${road} start waits for the ${name}`, async (t) => {
      const run = await sessionHost(t, road);
      const held = await heldStart(run);
      const exited = run.quit();
      // The release waits for this, so that the start wakes up in a host that is already closing.
      await until(() => run.host.quitting);
      held.release();
      await exited;
      assert.equal((await held.outcome) === 'started', recordIsOpen);
      run.assertNothingLeft();
      const types = run.log().map(({ type }) => type);
      assert.equal(types.includes('runtime.stopped'), recordIsOpen);
      assert.equal(types.includes('app.shutdown_step_failed'), false);
    });
  }

test('a session that is stopped during its start begins no history', async (t) => {
  const run = await sessionHost(t, 'byok');
  const beginHistory = t.mock.fn(async () => {});
  // The start is held at its metrics flush and stopped there. When it goes on it still resolves,
  // but it must notice the stop, or it would begin a history for a session that has already ended.
  const wait = atPort(run, ({ metrics, memory }, pause) => ({
    metrics: { ...metrics, flush: () => pause(metrics.flush()) },
    memory: { ...memory, beginHistory },
  }));
  const started = wait.start(await run.request());
  await until(wait.reached);
  await wait.stop('user');
  wait.release();
  assert.partialDeepStrictEqual(await started, { historyAvailable: false });
  assert.equal(beginHistory.mock.callCount(), 0);
});

for (const road of ROADS) {
  test(`a refusal at any request of a ${road} start leaves nothing`, async (t) => {
    const run = await sessionHost(t, road);
    for (const route of ['GET account/agreements', 'GET account/consents', GRANT_ROUTE[road]]) {
      // A new request in each round, as a stop voids a platform quote. It is made before the fault
      // is set, so that it cannot use the fault up.
      const request = await run.request();
      run.service.state.next[route] = { code: 'RESOURCE_BUSY', status: 503 };
      await assert.rejects(run.ask('startRuntime', request), /\p{Script=Han}/u);
      assert.equal(await run.ask('stopRuntime', 'startup_failed'), null);
      run.assertNothingLeft();
    }
  });

  test(`a quit during a ${road} stop keeps the stop's record, and a silent service costs one time-out`, async (t) => {
    const run = await sessionHost(t, road);
    await run.start();
    const wait = atService(run, END_ROUTE[road]);
    t.after(() => wait.release());
    const stopped = wait.stop('window_closed');
    await until(wait.reached);
    const exited = run.quit();
    await until(() => run.host.quitting);
    // A single time-out on the test's clock has to be enough for the stop and the quit together. A
    // quit that sent its own end request afterwards would need a second one.
    await run.clock.advance(REQUEST_TIMEOUT_MS);
    await Promise.all([exited, stopped]);
    assert.partialDeepStrictEqual(run.log(), [{ type: 'runtime.stopped', detail: { reason: 'window_closed' } }]);
    assert.equal(run.service.state.requests.filter((route) => route === END_ROUTE[road]).length, 1);
  });
}

test('a start waits for the stop before it', async (t) => {
  const run = await sessionHost(t, 'byok');
  await run.start();
  const wait = atService(run, END_ROUTE.byok);
  const stopped = wait.stop('user');
  await until(wait.reached);
  const started = run.start();
  await until(run.services.sessionControl.isRuntimeBusy);
  wait.release();
  await Promise.all([stopped, started]);
  const types = (await run.records(/^runtime\.(started|stopped)/)).map(({ type }) => type);
  assert.deepEqual(types, ['runtime.started', 'runtime.stopped', 'runtime.started']);
  assert.equal(run.isPowerBlocked(), true);
});

test('a start ends the session that the window has forgotten, with its lease', async (t) => {
  const run = await sessionHost(t, 'byok');
  const forgotten = await run.start();
  // No stop comes between the two starts, so the second has to end the first session itself. A
  // single open lease afterwards shows that the old one was given back.
  const { id } = await run.start();
  assert.notEqual(id, forgotten.id);
  assert.equal(run.openTasks().length, 1);
  await run.ask('stopRuntime');
  run.assertNothingLeft();
});

test('a platform grant whose answer was lost is retired by the next start', async (t) => {
  const run = await sessionHost(t, 'platform');
  // The page sees a failed start, though the service may hold a session for it. The final check
  // covers the service's platform sessions too, so one that the next start did not retire would
  // show up there.
  run.service.state.next[GRANT_ROUTE.platform] = { drop: true };
  await assert.rejects(run.start());
  await run.ask('stopRuntime', 'startup_failed');
  await run.start();
  await run.ask('stopRuntime');
  run.assertNothingLeft();
});

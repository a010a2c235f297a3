// Every way in which a session can end. After each, the next start works at once, and the service holds nothing open.
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { REQUEST_TIMEOUT_MS } from '../../desktop/src/membership/service/http.ts';
import { DEMO_LOGIN } from '../../desktop/src/membership/testing/member.ts';
import type { RequestFault } from '../../stand-ins/membership/state.ts';
import { END_ROUTE, GRANT_ROUTE, nextRun, ROADS, sessionHost, type ReadyHost, type Road } from './session-host.ts';

/** Returns the host in which the seller starts again. */
type Ending = (run: ReadyHost, road: Road, t: TestContext) => Promise<ReadyHost>;

const HEARTBEAT = {
  byok: 'POST translation-sessions/:id/heartbeat',
  platform: 'POST platform-sessions/:id/heartbeat',
};

/**
 * Lets a fault hold a request for as long as the test runs. The promise resolves in the clean-up,
 * so the held request is released then.
 */
function testEnd(t: TestContext): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  t.after(() => resolve());
  return promise;
}

/**
 * Built anew for each test, because two of the faults last until that very test ends.
 */
const faults = (t: TestContext): Record<string, RequestFault> => ({
  'a lost answer': { drop: true },
  'a garbled answer': { raw: '<html>' },
  'a busy service': { code: 'RESOURCE_BUSY', status: 503 },
  'an odd refusal': { code: 'INVALID_REQUEST' },
  'an unknown refusal': { code: 'SOMETHING_NEW', status: 409 },
  'a silent service': { until: testEnd(t) },
  'a dead network': { lostUntil: testEnd(t) },
});

/** The request in front of a fault may need its time-out, which only the test's clock can bring. */
async function settled<Result>(run: ReadyHost, request: Promise<Result>): Promise<PromiseSettledResult<Result>> {
  let ended = false;
  // Attached at once, so that a rejection while the clock is still being moved becomes an outcome
  // and not an unhandled error.
  const outcome = Promise.allSettled([request]).finally(() => (ended = true));
  await until(async () => {
    // Ten rounds add up to one full time-out. The rounds go on until the outcome is in, so a
    // second request that follows a timed-out one gets its time as well.
    await run.clock.advance(REQUEST_TIMEOUT_MS / 10);
    return ended;
  });
  return (await outcome)[0];
}

/** The platform's reports keep their own time. */
function beat({ clock, services }: ReadyHost): void {
  clock.tick(15_000);
  // Not awaited, since a fault may hold the answer. Callers wait for an effect instead, such as
  // the pushed event when the sign-in is lost.
  void services.directTransport.heartbeatNow();
}

const CRASH = { reason: 'crashed', exitCode: 1 };

/** Resolves when the seller has a new window. Nobody else would end what the old one has left. */
async function crashMainPage({ platform, assertNothingLeft }: ReadyHost): Promise<void> {
  const crashed = platform.window('main')!;
  // The answer must be in place before the event, because a dialog may open while the event is
  // being handled. Once the window is gone, later dialogs get the other button.
  platform.dialogs.answer = () => 0;
  crashed.events.emit('pageGone', CRASH);
  await until(() => crashed.destroyed);
  assertNothingLeft();
  platform.dialogs.answer = () => 1;
}

/**
 * The tests below call start on whatever an ending returns. A kill or a quit needs nextRun for
 * that; after the other endings the application is still up, and the same run goes on.
 */
const endings: Record<string, Ending> = {
  async 'a kill'(run, road, t) {
    await run.start();
    return nextRun(t, run, road);
  },
  async 'a kill during the start'(run, road, t) {
    const { next } = run.service.state;
    const killed = Promise.withResolvers<void>();
    next[GRANT_ROUTE[road]] = { until: killed.promise };
    void run.start();
    // The service takes a fault out of next when a request meets it. Its absence therefore shows
    // that the start is under way and waiting for its grant.
    await until(() => !next[GRANT_ROUTE[road]]);
    // The held answer is released only after the next run is there, so the new host has to come up
    // while the old request is still open.
    return nextRun(t, run, road).finally(killed.resolve);
  },
  async 'a kill during the stop'(run, road, t) {
    const { next } = run.service.state;
    await run.start();
    next[END_ROUTE[road]] = { code: 'RESOURCE_BUSY', status: 503 };
    void run.ask('stopRuntime');
    // The kill comes once the end request has met its refusal, and not before the stop has reached
    // the service.
    await until(() => !next[END_ROUTE[road]]);
    return nextRun(t, run, road);
  },
  async 'a crash of the main page'(run) {
    await run.start();
    await crashMainPage(run);
    return run;
  },
  async 'a crash of the main page during the start'(run, road) {
    const { next } = run.service.state;
    const answer = Promise.withResolvers<void>();
    next[GRANT_ROUTE[road]] = { until: answer.promise };
    // The crash may make this start fail. Either outcome is fine here, so it is collected and not
    // thrown.
    const started = Promise.allSettled([run.start()]);
    await until(() => !next[GRANT_ROUTE[road]]);
    // Runs up to its first wait before it returns, so the page is already gone when the next line
    // lets the grant through. Swapping the two would test a crash after the start.
    const crashed = crashMainPage(run);
    answer.resolve();
    await started;
    await crashed;
    return run;
  },
  async 'a crash of the overlay'(run) {
    await run.start();
    run.platform.window('overlay')!.events.emit('pageGone', CRASH);
    // The overlay is not needed for the session, which must still be open and so takes an ordinary
    // stop.
    assert.equal(run.openTasks().length, 1);
    await run.ask('stopRuntime');
    return run;
  },
  async 'a stop in which every store fails'(run) {
    let damaged = false;
    // The flag is read at each call, so the same wrapped functions work during the start and fail
    // during the stop. They call the real method without its object, so it must not depend on
    // this.
    const store = <Values extends unknown[], Result>(real: (...values: Values) => Result) =>
      function unlessDamaged(...values: Values): Result {
        if (damaged) throw new Error('The file is damaged');
        return real(...values);
      };
    const { start, stop } = run.withPorts(({ memory, products, publicChat, business }) => ({
      memory: { ...memory, stopContextMemory: store(memory.stopContextMemory), endSession: store(memory.endSession) },
      products: { ...products, clearCurrentProduct: store(products.clearCurrentProduct) },
      publicChat: { ...publicChat, stop: store(publicChat.stop) },
      business: { reset: store(business.reset) },
    }));
    await start(await run.request());
    damaged = true;
    // Awaited without a catch: the stop has to resolve although every wrapped store throws.
    await stop('user');
    return run;
  },
  async 'a reload of the main page'(run) {
    await run.start();
    // Nothing is awaited after the reload, so the next start has to cope with a session that
    // nobody has stopped.
    run.platform.window('main')!.events.emit('loaded');
    return run;
  },
  async 'a quit in a hang'(run, road, t) {
    await run.start();
    run.service.state.next[END_ROUTE[road]] = { lostUntil: testEnd(t) };
    // The end request gets no answer before the test ends, so the quit can only finish by its
    // time-outs, which the moved clock brings.
    await settled(run, run.quit());
    return nextRun(t, run, road);
  },
  async 'the loss of the sign-in'(run) {
    const { service, pushed, ask } = run;
    await run.start();
    service.state.logins.at(-1)!.refusal = 'SESSION_EXPIRED';
    // The refusal only shows when the service is next asked, and this report is what asks it.
    beat(run);
    await until(() => pushed('onMembershipEvent').some(({ kind }) => kind === 'session-lost'));
    await ask('stopRuntime', 'membership_SESSION_EXPIRED');
    await ask('loginMembership', DEMO_LOGIN);
    return run;
  },
};

for (const road of ROADS) {
  for (const [name, end] of Object.entries(endings))
    test(`a ${road} session starts at once after ${name}`, async (t) => {
      const run = await end(await sessionHost(t, road), road, t);
      await run.start();
      // Exactly one: none would mean that the start opened nothing, and two that the ending left
      // its session behind.
      assert.equal(run.openTasks().length, 1);
      await run.ask('stopRuntime');
      run.assertNothingLeft();
    });

  // Each reach takes the run to where the fault is met. For the stop it merely starts a session,
  // since the stopRuntime in the test then runs into the fault.
  const moments: Record<string, [route: string, reach: (run: ReadyHost) => unknown]> = {
    start: [GRANT_ROUTE[road], (run) => settled(run, run.start())],
    heartbeat: [HEARTBEAT[road], (run) => run.start().then(() => beat(run))],
    stop: [END_ROUTE[road], (run) => run.start()],
  };
  for (const [moment, [route, reach]] of Object.entries(moments))
    test(`a ${road} session starts at once after any fault of the ${moment}`, async (t) => {
      // One host goes through all the faults in turn, so whatever one of them leaves behind would
      // also disturb the next.
      const run = await sessionHost(t, road);
      const { next } = run.service.state;
      for (const [what, fault] of Object.entries(faults(t))) {
        next[route] = fault;
        await reach(run);
        // Depending on the fault there may be no session to stop, or the stop itself may fail, so
        // its outcome is not checked.
        await settled(run, run.ask('stopRuntime'));
        // A fault that is still waiting means that no request took this route, and the round would
        // have proved nothing.
        assert.equal(next[route], undefined, `${what} was never met`);

        assert.equal((await settled(run, run.start())).status, 'fulfilled', what);
        assert.equal(run.openTasks().length, 1, what);
        await run.ask('stopRuntime');
        run.assertNothingLeft();
      }
    });
}

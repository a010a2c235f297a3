/*
 * Starts a host against a test platform, ends it in different states, and checks what the shutdown
 * leaves behind: log entries, requests at the membership service, the exit code and the run marker
 * in the data folder. That marker also serves as a progress mark, because the shutdown writes it
 * after the session and the gateway have ended. A quit only begins the shutdown, so results are
 * read after the platform has exited, or polled for. Time moves by the test clock where a limit is
 * measured.
 */
import assert from 'node:assert/strict';
import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { readJson } from '../base/durable-json.ts';
import { until } from '../base/testing/until.ts';
import { sessionRequestOf } from '../membership/platform-route/quote.ts';
import { REQUEST_TIMEOUT_MS } from '../membership/service/http.ts';
import { asRecord } from '../shared/values.ts';
import type { HostServices } from './services.ts';
import { signedInHost } from './testing/signed-in-host.ts';
import { prepareHost, startedHost } from './testing/started-host.ts';

const markerPath = (userData: string) => join(userData, 'run-state.json');
/**
 * False while a host runs, and true once the shutdown has passed its `runState` step.
 */
const endedCleanly = (userData: string) => asRecord(readJson(markerPath(userData), null)).clean;

test('a logoff ends the live session without a question, its lease, the power blocker and the gateway', async (t) => {
  const { platform, service, userData, ask, log } = await signedInHost(t);
  const { directGateway } = await ask('getBootstrap');
  const { id } = await ask('startRuntime', { apiSource: 'platform', outputMode: 'original' });
  const blocker = 1;
  assert.equal(platform.power.blocking(blocker), true);
  assert.equal(endedCleanly(userData), false);

  platform.lifecycle.quit();
  await platform.exited;
  assert.deepEqual(platform.dialogs.questions, []);

  // The order counts: `endLiveSession` stops the runtime before it ends the lease.
  assert.partialDeepStrictEqual(log().slice(-3), [
    { type: 'runtime.stopped', sessionId: id, detail: { reason: 'app_quit' } },
    { type: 'membership.translation-ended', detail: { reasonCode: 'app_quit' } },
    { type: 'memory.working_session_cleared' },
  ]);
  assert.match(service.state.requests.at(-1)!, /translation-sessions.*end/);
  assert.partialDeepStrictEqual(service.state.leases, [{ active: false, endReason: 'app_quit' }]);
  assert.deepEqual([platform.power.blocking(blocker), endedCleanly(userData)], [false, true]);
  // `fetch` rejects only if no HTTP answer comes at all, so an error status from a gateway still
  // listening would fail this.
  await assert.rejects(fetch(directGateway.baseUrl));
});

test('a gateway that never closes is asked once and waited for three seconds, however often one quits', async (t) => {
  const { host, platform, clock, userData } = await startedHost(t);
  const gateway = host.services.providerGateway!;
  // The shutdown will call the stub below, so the test itself has to close the real gateway.
  t.after(gateway.close);
  const close = t.mock.fn(() => new Promise<void>(() => {}));
  Object.assign(host.services, { providerGateway: { ...gateway, close } });

  platform.lifecycle.quit();
  platform.lifecycle.quit();
  // The clock may move only once the gateway step has begun, or the time would pass before its
  // limit starts to count.
  await until(() => close.mock.callCount());
  // 2999 + 1 makes the 3000 of `GATEWAY_CLOSE_LIMIT_MS`. One millisecond earlier the marker step,
  // which follows the gateway, must not have run.
  await clock.advance(2999);
  assert.equal(endedCleanly(userData), false);
  await clock.advance(1);
  await platform.exited;
  assert.deepEqual([endedCleanly(userData), close.mock.callCount()], [true, 1]);
});

test('a marker that cannot be written costs neither the quit nor the log', async (t) => {
  const { userData, process, quit, log } = await startedHost(t);
  rmSync(markerPath(userData));
  // A folder in the place of the file makes the write of the marker fail.
  mkdirSync(markerPath(userData));
  await quit();
  assert.equal(process.exitCode, undefined);
  // The logger closes after the `runState` step, so this failure still reaches the log.
  assert.partialDeepStrictEqual(log().at(-1), { type: 'app.shutdown_step_failed', detail: { step: 'runState' } });
});

test('a quit during the start-up does not wait for it, and nothing more is created', async (t) => {
  // This run leaves a stored sign-in behind, so that the next start has something to decrypt and
  // comes through the hook below.
  const { userData, env, quit } = await signedInHost(t);
  await quit();
  const { platform, start } = prepareHost(t, { userData, env });
  const { decrypt } = platform.protectedStrings;
  platform.protectedStrings.decrypt = async (bytes) => {
    platform.lifecycle.quit();
    // Holds the start until the platform has exited. A shutdown that waited for the start would
    // never end here.
    await platform.exited;
    return decrypt(bytes);
  };
  const { services } = await start();
  assert.deepEqual([services.providerGateway, platform.window('main')], [undefined, undefined]);
  assert.equal(endedCleanly(userData), true);
});

async function inPlatformSession(t: TestContext) {
  const run = await signedInHost(t);
  const { host, platform, ask } = run;
  const { membershipClient, platformSessions, directTransport, directGatewayConnection } =
    host.services as HostServices;
  platform.dialogs.answer = () => 1;
  await ask('confirmHostedQuote', { routeId: 'route-qwen-beijing' });
  const grant = await membershipClient.startDirectSession(sessionRequestOf(platformSessions.confirmedHostedQuote()!));
  // A bound grant gives the transport a public view, by which `endLiveSession` chooses to stop the
  // platform session instead of ending a translation.
  directTransport.bind(grant, directGatewayConnection);
  return { ...run, platformSessions, directTransport };
}

test("a quit settles the platform's session with the service", async (t) => {
  const { service, platformSessions, directTransport, quit } = await inPlatformSession(t);
  await quit();
  assert.partialDeepStrictEqual(service.state.platformSessions, [{ reports: [{ final: true }] }]);
  assert.deepEqual([directTransport.publicView(), platformSessions.confirmedHostedQuote()], [null, null]);
});

test('a silent membership service holds up a quit for one time-out, even with a usage report unanswered', async (t) => {
  const { service, platform, clock, userData, directTransport } = await inPlatformSession(t);
  const { next } = service.state;
  const [heartbeat, stop] = ['POST platform-sessions/:id/heartbeat', 'POST platform-sessions/:id/stop'];
  const silence = Promise.withResolvers<void>();
  next[heartbeat] = { until: silence.promise };
  next[stop] = { until: silence.promise };
  try {
    void directTransport.heartbeatNow();
    // The entry disappears once the service has received the request, so the report is under way
    // before the quit.
    await until(() => !next[heartbeat]);
    platform.lifecycle.quit();
    await until(() => !next[stop]);
    // One time-out has to be enough: a second request in sequence would need the clock to move
    // again, and the marker would stay unclean.
    await clock.advance(REQUEST_TIMEOUT_MS);
    await until(() => endedCleanly(userData));
  } finally {
    // Lets the held requests finish, also after a failed check.
    silence.resolve();
  }
});

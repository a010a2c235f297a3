/*
 * Tests the update check from the schedule down to the socket. Most tests build a checker whose
 * real manifest request is led to a local HTTPS server, while a manual clock drives the start
 * delay, the daily interval and the deadline. What the checker stores, logs and publishes is
 * gathered in one `seen` object, which the tests compare with the requests that reached the
 * server. The last tests call the manifest and version rules directly, without a server.
 */
import assert from 'node:assert/strict';
import type { IncomingMessage, ServerResponse } from 'node:http';
import https from 'node:https';
import { test, type TestContext } from 'node:test';
import { createCertificate } from '../../../../stand-ins/certificate.ts';
import { buildConfig } from '../../base/build-config.ts';
import { listenLocally } from '../../base/listen-locally.ts';
import { until } from '../../base/testing/until.ts';
import type { UpdateStatus } from '../../shared/host/updates.ts';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import { createUpdateChecker, type UpdateCheckerOptions } from './update-check.ts';
import { compareVersions, fetchManifest, validateManifest } from './update-manifest.ts';

const HOUR_MS = 3_600_000;
/**
 * Far from zero, because the checker takes a last check at 0 to mean that there was none.
 */
const START = 1000 * HOUR_MS;
const webHost = new URL(buildConfig.webOrigin).hostname;
const { cert, key } = createCertificate([webHost]);
/**
 * Passes every field rule, so a test can spread a single flaw over it. As text, 1.10.0 would sort
 * before 1.9.0; only a comparison by numbers makes it newer. The port 443 is the default of HTTPS,
 * which URL parsing drops from the origin.
 */
const manifest = {
  platform: 'windows',
  version: '1.10.0',
  fileName: '汀帆同传 1.10.0.exe',
  bytes: 1,
  sha256: 'aB'.repeat(32),
  url: `https://${webHost}:443/downloads/setup.exe`,
  releaseNotes: ['字幕更清楚'],
};

type Answer = (response: ServerResponse) => unknown;
const serve =
  (content: unknown): Answer =>
  (response) =>
    response.end(JSON.stringify(content));

/** A checker of version 1.9.0 whose dial of the web host ends at a local HTTPS server. */
async function checkerWithServer(
  t: TestContext,
  answer: Answer,
  options: Partial<UpdateCheckerOptions> = {},
  ca = [cert],
) {
  const clock = new ManualClock(START);
  // `lastCheckedAt` plays the stored setting: the checker reads and writes it, and a test may move
  // it.
  const seen = {
    requests: [] as IncomingMessage[],
    reasons: [] as unknown[],
    published: [] as UpdateStatus[],
    lastCheckedAt: 0,
  };
  const server = https.createServer({ cert, key }, (request, response) => {
    seen.requests.push(request);
    answer(response);
  });
  const port = await listenLocally(server);
  // `close` only stops new connections. Those left open by a stalled answer must be ended too, or
  // they would keep the server alive.
  t.after(() => server.close().closeAllConnections());
  // Spread last into the request options, it changes where the connection goes but not the path.
  // `ca` replaces the usual root certificates.
  const detour = { hostname: '127.0.0.1', port, servername: webHost, ca };
  // The real `fetchManifest` runs here with only its dial and its timers replaced, so its limits
  // and checks apply. `options` comes last and can replace any port.
  const checker = createUpdateChecker({
    currentVersion: '1.9.0',
    getLastCheckedAt: () => seen.lastCheckedAt,
    setLastCheckedAt: (checkedAt) => void (seen.lastCheckedAt = checkedAt),
    onStatus: (status) => void seen.published.push(status),
    log: (_type, detail) => void seen.reasons.push(detail?.reason),
    requestManifest: () =>
      fetchManifest({ get: (address, request) => https.get(address, { ...request, ...detour }), timers: clock }),
    now: clock.now,
    timers: clock,
    ...options,
  });
  return { checker, clock, seen };
}

test('finds a newer version ten seconds after the start, with a request that tells nothing', async (t) => {
  const { checker, clock, seen } = await checkerWithServer(t, serve(manifest));
  checker.scheduleAutomaticCheck();
  // The second call must not set another timer, so one is pending below.
  checker.scheduleAutomaticCheck();
  clock.tick(9999);
  assert.deepEqual([seen.lastCheckedAt, clock.pendingTimers], [0, 1]);
  clock.tick(1);
  const checkedAt = START + 10_000;
  // The time is stored within the tick itself, before the request can reach the server.
  assert.deepEqual([seen.lastCheckedAt, seen.requests.length], [checkedAt, 0]);

  const status = {
    status: 'available',
    currentVersion: '1.9.0',
    latestVersion: '1.10.0',
    checkedAt,
    releaseNotes: ['字幕更清楚'],
  };
  // `getStatus` gives null until a result is published, which is what this waits for.
  assert.deepEqual(await until(checker.getStatus), status);
  assert.deepEqual(seen.published, [status]);
  assert.equal(seen.requests[0]!.url, '/downloads/windows/latest.json');
  // Node adds `connection` and `host` itself. A further header, such as one with the app's
  // version, would fail here.
  assert.deepEqual(Object.keys(seen.requests[0]!.headers).sort(), ['accept', 'connection', 'host']);
});

// `JSON.parse` rejects a leading U+FEFF, so this passes only because decoding removes it.
test('a manifest may begin with a byte order mark', async (t) => {
  const { checker } = await checkerWithServer(t, (response) => response.end(`\ufeff${JSON.stringify(manifest)}`));
  assert.equal((await checker.checkManually()).status, 'available');
});

test('two checks at once share one request; the same version is the latest', async (t) => {
  // Trailing spaces keep the JSON valid and fill it to 65,536 bytes, the largest body accepted.
  // The Chinese texts are replaced because `padEnd` counts characters, while the limit counts
  // bytes.
  const exactlyTheLimit = JSON.stringify({ ...manifest, fileName: 'a', releaseNotes: [], version: '1.9.0' }).padEnd(
    65_536,
  );
  const { checker, seen } = await checkerWithServer(t, (response) => response.end(exactlyTheLimit));
  const results = await Promise.all([checker.checkManually(), checker.checkManually()]);
  assert.deepEqual([...results.map(({ status }) => status), seen.requests.length], ['latest', 'latest', 1]);
});

/**
 * Each row holds a title, an answer and the reason to be logged. The declared excess sends headers
 * only, so its length alone must refuse it; the undeclared one never ends, so reading must stop at
 * the limit.
 */
const badAnswers: [string, Answer, string][] = [
  [
    'a redirect',
    (response) => response.writeHead(302, { location: '/downloads/windows/other.json' }).end(),
    'http_status',
  ],
  [
    'a declared excess',
    (response) => response.writeHead(200, { 'content-length': 65_537 }).flushHeaders(),
    'response_too_large',
  ],
  ['an undeclared excess', (response) => response.write(' '.repeat(65_537)), 'response_too_large'],
  ['a body that breaks off', (response) => response.write('{', () => response.destroy()), 'network'],
  ['a web page', (response) => response.end('<html>'), 'invalid_manifest'],
  ['a version of four parts', serve({ ...manifest, version: '2.0.0.1' }), 'invalid_manifest'],
];
for (const [title, answer, reason] of badAnswers)
  test(`${title} ends as unavailable`, async (t) => {
    const { checker, clock, seen } = await checkerWithServer(t, answer);
    assert.partialDeepStrictEqual(await checker.checkManually(), { status: 'unavailable', latestVersion: null });
    // One logged reason, one request without a retry, one published status, and no deadline timer
    // left behind.
    assert.deepEqual(
      [seen.reasons, seen.requests.length, seen.published.length, clock.pendingTimers],
      [[reason], 1, 1, 0],
    );
  });

test('a server that stalls is hung up on after eight seconds', async (t) => {
  const { checker, clock, seen } = await checkerWithServer(t, (response) => response.write('{'));
  const result = checker.checkManually();
  // The request must have arrived before the clock moves; its socket is kept for the last check.
  const { socket } = await until(() => seen.requests[0]);
  await clock.advance(7999);
  assert.deepEqual(seen.reasons, []);
  clock.tick(1);
  assert.deepEqual([(await result).status, seen.reasons], ['unavailable', ['timeout']]);
  // The result does not wait for the connection to close, so the server may notice the hang-up a
  // little later.
  await until(() => socket.destroyed);
});

test('a server that nobody vouches for is not asked', async (t) => {
  const { checker, seen } = await checkerWithServer(t, serve(manifest), {}, [createCertificate().cert]);
  await checker.checkManually();
  // The handshake fails on the client's side, so the server's request handler never runs.
  assert.deepEqual([seen.reasons, seen.requests.length], [['network'], 0]);
});

test('a checker needs only the version', async (t) => {
  const requestManifest = t.mock.fn(async () => manifest);
  const checker = createUpdateChecker({ currentVersion: '1.9.0', requestManifest });
  assert.equal((await checker.checkAutomatically())?.status, 'available');
  requestManifest.mock.mockImplementation(() => Promise.reject(new Error('no line')));
  assert.equal((await checker.checkManually()).status, 'unavailable');
});

// The time is stored before the request goes out, so a failing store ends the attempt. Its error
// has none of the known codes and is logged as 'unavailable'.
test('no request goes out when the attempt cannot be stored', async (t) => {
  const setLastCheckedAt = () => Promise.reject(new Error('disk full'));
  const { checker, seen } = await checkerWithServer(t, serve(manifest), { setLastCheckedAt });
  await checker.checkManually();
  assert.deepEqual([seen.reasons, seen.requests.length], [['unavailable'], 0]);
});

test('a failed automatic check is silent and waits a day like any other, also on a clock set back', async (t) => {
  const { checker, clock, seen } = await checkerWithServer(t, serve(null));
  await checker.checkAutomatically();
  // Exactly 24 hours still counts as within the interval; the one millisecond added below ends it.
  clock.tick(24 * HOUR_MS);
  assert.equal(await checker.checkAutomatically(), null);
  assert.equal(seen.requests.length, 1);
  clock.tick(1);
  await checker.checkAutomatically();
  assert.equal(seen.requests.length, 2);
  // A stored time 100 hours ahead looks like a clock set back: the difference is negative, so no
  // check is due.
  seen.lastCheckedAt += 100 * HOUR_MS;
  await checker.checkAutomatically();
  assert.deepEqual([seen.requests.length, seen.published], [2, []]);
});

/**
 * Each entry breaks one rule, often by the smallest step: 256 characters in a name, 201 in a note,
 * or 11 notes.
 */
const flaws = [
  { extra: 1 },
  { platform: 'win32' },
  ...['', '..', 'a.', 'a ', 'a/b', 'a\nb', 'a'.repeat(256)].map((fileName) => ({ fileName })),
  ...[0, 1.5, '1'].map((bytes) => ({ bytes })),
  { sha256: 'g'.repeat(64) },
  ...[
    `http://${webHost}/`,
    `https://${webHost}.evil.test/`,
    `https://${webHost}:8443/`,
    `https://me@${webHost}/`,
    `https://${webHost}/#a`,
    `https://${webHost}/a b`,
  ].map((url) => ({ url })),
  ...['note', [1], ['a'.repeat(201)], Array(11).fill('')].map((releaseNotes) => ({ releaseNotes })),
];
test('a manifest is refused for any flaw', () => {
  for (const flaw of flaws)
    assert.throws(() => validateManifest({ ...manifest, ...flaw }), { code: 'invalid_manifest' }, JSON.stringify(flaw));
});

test('versions are three plain numbers, compared as numbers', () => {
  assert.deepEqual(
    ['1.9.9', '1.10.0', '2.0.0'].map((version) => compareVersions(version, '1.10.0')),
    [-1, 0, 1],
  );
  // In turn: a missing part, a leading zero, a suffix, and 2^53, which is one above the largest
  // safe integer.
  for (const version of ['1.0', '1.01.0', '1.0.0-beta', '1.0.9007199254740992'])
    assert.throws(() => compareVersions(version, '1.0.0'), { code: 'invalid_version' });
});

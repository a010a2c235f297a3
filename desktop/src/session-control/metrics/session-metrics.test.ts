/*
 * Drives the collector through the metrics rig and checks which records it takes, how a session
 * ends, and how its checkpoint is written and read back. The first tests run in memory. The later
 * ones pass a path in a temporary folder and combine a clock moved by hand with real file access,
 * so they wait with `until` or `flush` before they read. Stored files have to exist before the rig
 * is built, because the collector loads them while it is created. `failedPhases` collects the
 * failures that it reports.
 */
import assert from 'node:assert/strict';
import fs, { existsSync, mkdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs';
import promises from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { holdFile } from '../../base/testing/held-file.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { until } from '../../base/testing/until.ts';
import { metricsRig } from './testing/metrics-rig.ts';
import { SESSION_ID } from './testing/sample-events.ts';

/**
 * The smallest record that is accepted. Each one raises providerErrorEvents by 1, so the file
 * tests can tell from that figure how many events a checkpoint includes.
 */
const ERROR = { type: 'provider.error', detail: {} };
/**
 * Both counters are listed, so a test also proves that the other one stayed at 0.
 */
const MALFORMED = { malformedEventsIgnored: 1, unsupportedOrUnmatchedEventsIgnored: 0 };
const UNMATCHED = { malformedEventsIgnored: 0, unsupportedOrUnmatchedEventsIgnored: 1 };
/**
 * The run id has to end in f, because a later test replaces that digit to get a tag that differs
 * in one character.
 */
const TAG = {
  runId: 'source-witness-20261220T165800Z-0123456789abcdef',
  runtimeMode: 'electron-development',
  appIsPackaged: false,
};

/**
 * Malformed records have the wrong shape, such as a start without an id. Unmatched ones are well
 * formed but name an unknown type, another session or another tag. `constructor` must not be found
 * as an inherited member, and only one `renderer.` prefix is removed. Capitals beyond the 120th
 * character do not make a type malformed, unlike the one at the front of `Provider.error`.
 */
const ignoredRecords: [record: unknown, counts: object][] = [
  [null, MALFORMED],
  [{ ...ERROR, type: 'Provider.error' }, MALFORMED],
  [{ ...ERROR, detail: [] }, MALFORMED],
  [{ ...ERROR, sessionId: 'no id' }, MALFORMED],
  [{ type: 'runtime.started', detail: {} }, MALFORMED],
  [{ ...ERROR, type: 'constructor' }, UNMATCHED],
  [{ ...ERROR, type: `${'x'.repeat(120)}TOO-LONG` }, UNMATCHED],
  [{ ...ERROR, type: 'renderer.renderer.provider.error' }, UNMATCHED],
  [{ ...ERROR, sessionId: 'another' }, UNMATCHED],
  [{ ...ERROR, detail: { sessionId: '[REDACTED]' } }, UNMATCHED],
  [{ type: 'runtime.stopped', detail: { id: 'another' } }, UNMATCHED],
  [{ type: 'runtime.stopped', detail: { sourceWitness: TAG } }, UNMATCHED],
];
for (const [record, counts] of ignoredRecords)
  test(`only counts ${JSON.stringify(record).slice(0, 80)}`, () => {
    const { metrics, current } = metricsRig();
    assert.equal(metrics.record(record), false);
    assert.partialDeepStrictEqual(current().evidenceBoundary, counts);
  });

test('a record that throws when it is read is counted as malformed', () => {
  const { metrics, current } = metricsRig();
  // Every property read on this proxy throws, so the collector has to catch errors from the first
  // access on.
  assert.equal(metrics.record(new Proxy({}, { get: () => assert.fail() })), false);
  assert.partialDeepStrictEqual(current().evidenceBoundary, MALFORMED);
});

test('a stop makes the session the recent one, which later records leave alone', () => {
  const { metrics, clock, current } = metricsRig();
  metrics.record({ ...ERROR, type: 'renderer.provider.error', sessionId: SESSION_ID });
  // A second start with the id of the running session is accepted but does not begin anew: the
  // error recorded before it is still counted at the end.
  assert.equal(metrics.recordEvent('runtime.started', { id: SESSION_ID }), true);
  assert.partialDeepStrictEqual(current(), { durationMs: null, evidenceBoundary: { collectorState: 'active' } });
  clock.tick(60_000);
  assert.equal(metrics.recordEvent('runtime.stopped'), true);
  const ended = metrics.get('recent');
  assert.partialDeepStrictEqual(ended, {
    durationMs: 60_000,
    audio: { providerErrorEvents: 1 },
    evidenceBoundary: { collectorState: 'completed', lifecycleComplete: true },
  });
  // With no session running, even a valid event and a second stop are refused, and the finished
  // snapshot stays equal to the one taken before.
  for (const record of [ERROR, null, { type: 'runtime.stopped', detail: {} }])
    assert.equal(metrics.record(record), false);
  assert.equal(metrics.get(), null);
  assert.deepEqual(metrics.getRecent(), ended);
});

// Two ways to lose a proper end: a new session takes the place of the running one, or the stop is
// dated before the start. Both events are accepted, yet no end is recorded.
for (const [type, detail] of [
  ['runtime.started', { id: 'next' }],
  ['runtime.stopped', { stoppedAt: '2026-12-01T07:59:59.999Z' }],
] as const)
  test(`${type} with ${JSON.stringify(detail)} leaves the session incomplete`, () => {
    const { metrics } = metricsRig();
    assert.equal(metrics.recordEvent(type, detail), true);
    assert.partialDeepStrictEqual(metrics.getRecent(), {
      sessionId: SESSION_ID,
      endedAt: null,
      evidenceBoundary: { collectorState: 'incomplete', lifecycleComplete: false },
    });
  });

test('a tagged session ends only on a stop with the same tag', () => {
  const { metrics } = metricsRig({ sourceWitness: TAG });
  // The second tag differs from the right one in its last digit only. The two refused stops must
  // leave the session open, or the third could not end it.
  const stops = [{}, { sourceWitness: { ...TAG, runId: TAG.runId.replace(/f$/, '0') } }, { sourceWitness: TAG }];
  assert.deepEqual(
    stops.map((detail) => metrics.recordEvent('runtime.stopped', detail)),
    [false, false, true],
  );
});

const checkpointPath = (t: TestContext) => join(temporaryFolder(t), 'metrics.json');
const savedErrors = (path: string) => JSON.parse(readFileSync(path, 'utf8')).snapshot.audio.providerErrorEvents;

test('a start is written at once, and events once they pause or are flushed', async (t) => {
  const path = checkpointPath(t);
  const { metrics, clock } = metricsRig({}, path);
  // The clock has not moved yet, so this write does not depend on the pause. It is still a real
  // write to disk and has to be waited for.
  await until(() => existsSync(path));
  // Each step ends 1 ms short of the 500 ms pause and the next event starts the wait again. After
  // 50 events the file therefore still shows 0 errors, and one more millisecond brings all 50.
  for (let sent = 0; sent < 50; sent++) {
    metrics.record(ERROR);
    await clock.advance(499);
  }
  assert.equal(savedErrors(path), 0);
  await clock.advance(1);
  await until(() => savedErrors(path) === 50);
  metrics.record(ERROR);
  await metrics.flush();
  assert.equal(savedErrors(path), 51);
  // A write keeps the previous checkpoint as the backup: 51 in the file, 50 beside it.
  assert.equal(savedErrors(`${path}.bak`), 50);
  assert.equal(clock.pendingTimers, 0);
});

test('a busy disk holds up neither the host, whose sound would stop, nor the latest snapshot', async (t) => {
  const path = checkpointPath(t);
  // Restoring the mocks is not enough. The named exports of the built-in modules have to be
  // synchronised again, or later tests would still get the mocks.
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  // Has no replacement, so calls go through and are only counted.
  const blocking = t.mock.method(fs, 'writeFileSync');
  // Taken before the mock is installed; the replacement would otherwise call itself.
  const { writeFile } = promises;
  const disk = Promise.withResolvers<void>();
  const writing = t.mock.method(promises, 'writeFile', async (...file: Parameters<typeof writeFile>) => {
    await disk.promise;
    return writeFile(...file);
  });
  syncBuiltinESMExports();
  const { metrics, clock } = metricsRig({}, path);
  // The disk stays blocked during all 20 pauses, so every one of them asks for a write while the
  // first cannot finish. Awaiting a flush in this loop would hang.
  for (let pause = 0; pause < 20; pause++) {
    metrics.record(ERROR);
    await clock.advance(500);
  }
  disk.resolve();
  await metrics.flush();
  assert.equal(blocking.mock.callCount(), 0);
  assert.equal(savedErrors(path), 20);
  // The limit of 3 shows that waiting snapshots replace each other: 20 pauses do not lead to 20
  // writes, and the file still ends with the latest figure.
  assert.ok(writing.mock.callCount() <= 3, 'snapshots that nobody needs any more were written');
});

test('no older write overwrites the checkpoint of a crash, but a later one does', async (t) => {
  const path = checkpointPath(t);
  const { metrics } = metricsRig({}, path);
  metrics.record(ERROR);
  // The write from the start may still be under way here. If it finished after this synchronous
  // checkpoint, the file would fall back from 1 error to 0.
  assert.equal(metrics.checkpointSync(), true);
  assert.equal(savedErrors(path), 1);
  await metrics.flush();
  assert.equal(savedErrors(path), 1);
  metrics.record(ERROR);
  await metrics.flush();
  assert.equal(savedErrors(path), 2);
});

test('failed writes are reported until one succeeds', async (t) => {
  const path = checkpointPath(t);
  const { metrics, failedPhases } = metricsRig({}, path);
  // A folder in the place of the file makes both kinds of write fail, until it is removed below.
  mkdirSync(path);
  await metrics.flush();
  assert.equal(metrics.checkpointSync(), false);
  assert.deepEqual(failedPhases, ['write', 'crash-checkpoint']);
  assert.equal(metrics.persistenceHealth().ok, false);
  rmdirSync(path);
  metrics.record(ERROR);
  await metrics.flush();
  assert.deepEqual(metrics.persistenceHealth(), { ok: true, lastError: '' });
});

/**
 * The wrapper and the snapshot have separate versions, so a test can make either one too new. A
 * start of 0 is a valid time and must not be taken as missing.
 */
const stored = (sessionId: string, { wrapper = 1, schemaVersion = 9 } = {}) =>
  JSON.stringify({ schemaVersion: wrapper, snapshot: { schemaVersion, sessionId, startedAt: 0 } });

/**
 * A usable backup replaces a bad file without a warning. The warning comes when a file exists but
 * nothing can be restored; a damaged backup alone gives none.
 */
const files: [what: string, primary: string | null, backup: string | null, restored: string | null, warns: boolean][] =
  [
    ['a good file', stored('new'), stored('old'), 'new', false],
    ['a cut-off file with a backup', stored('new').slice(0, 40), stored('old'), 'old', false],
    ['a newer wrapper with a backup', stored('new', { wrapper: 2 }), stored('old'), 'old', false],
    ['a newer snapshot', stored('new', { schemaVersion: 10 }), null, null, true],
    ['two damaged files', '{', '[]', null, true],
    ['only a damaged backup', null, '{', null, false],
  ];
for (const [what, primary, backup, restored, warns] of files)
  test(`from ${what}, a start-up restores ${restored} and ${warns ? 'warns once' : 'does not warn'}`, (t) => {
    const path = checkpointPath(t);
    if (primary) writeFileSync(path, primary);
    if (backup) writeFileSync(`${path}.bak`, backup);
    // Without an id no session starts, so nothing is written between the two start-ups.
    const { metrics, failedPhases } = metricsRig({ id: null }, path);
    assert.equal(metrics.getRecent()?.sessionId ?? null, restored);
    assert.deepEqual(failedPhases, warns ? ['load'] : []);
    assert.deepEqual(metricsRig({ id: null }, path).failedPhases, []);
  });

test('a file that another program holds gives a warning and stays as it is', (t) => {
  const path = checkpointPath(t);
  writeFileSync(path, stored('old'));
  // The file has to be held before the rig is built, as that is when it is read. Unlike a damaged
  // file, it must still have its content after the release.
  const release = holdFile(t, path);
  assert.deepEqual(metricsRig({ id: null }, path).failedPhases, ['load']);
  release();
  assert.equal(readFileSync(path, 'utf8'), stored('old'));
});

// The rig starts a session of its own at once, but while that one runs the restored session
// remains the recent one.
test('the restored session is the recent one until a session of this run has stopped', async (t) => {
  const path = checkpointPath(t);
  writeFileSync(path, stored('old'));
  const { metrics } = metricsRig({}, path);
  assert.equal(metrics.getRecent()?.sessionId, 'old');
  metrics.recordEvent('runtime.stopped');
  assert.equal(metrics.getRecent()?.sessionId, SESSION_ID);
  await metrics.close();
});

/*
 * Drives the report code from raw log lines or in-memory records through to the finished reports.
 * A typical test writes log files to a temporary folder, reads their tail, builds the local report
 * and then derives the cloud report from it, so one assertion can cover reading, selection,
 * redaction and translation of event types. The local report is expected to keep more detail than
 * the cloud one, and several tests compare both for the same input. The two tests on crowding call
 * the selection directly, because it depends only on the types and the order of the records.
 */
import assert from 'node:assert/strict';
import { utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { isAcceptableReport } from '../../../../stand-ins/membership/report-shape.ts';
import { sha256Digest } from '../../base/digest.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { recordOf } from '../../shared/values.ts';
import { buildCloudSupportReport } from './cloud-report.ts';
import { readRecentLogRecords } from './log-tail.ts';
import { newestEvents, publicSupportEvent } from './support-events.ts';
import { buildSupportReport } from './support-report.ts';

/**
 * Records that share this time cannot be put in order by it, so their expected order has to come
 * from their place in the files or in the list.
 */
const at = '2026-01-01T00:00:00.000Z';

// Covers a log that does not exist yet, lines that are no records, and a file too long to be read
// whole.
test('only whole records from the end of the log are read', async (t) => {
  const path = join(temporaryFolder(t), 'log.jsonl');
  // Nothing has been written at this point, so a missing file has to give an empty list instead of
  // an error.
  assert.deepEqual(await readRecentLogRecords(path), []);
  // Each line is a little over 10,000 characters, about 2 MB in all, so the reader has to leave
  // out the older part.
  const long = Array.from({ length: 200 }, (_, index) => JSON.stringify({ index, filler: 'x'.repeat(10_000) }));
  // This type takes the fixed form of `sessionBoundEvent`: the given detail with its title is
  // replaced, and the session id becomes a digest.
  const hung = JSON.stringify({
    at,
    type: 'window.unresponsive',
    sessionId: 'desktop-1-1',
    detail: { title: 'private' },
  });
  // The four lines before the last are valid JSON that is no record, a broken line and an empty
  // one. The last line has no line break after it but is complete, so it still counts.
  writeFileSync(path, [...long, 'null', '[]', '{"cut', '', hung].join('\r\n'));

  const { recentEvents } = buildSupportReport({ recentEvents: await readRecentLogRecords(path) });
  // 44 of the long records and the hung window make 45. That is below the limit of 120 events, so
  // the cut was made while reading and not by the selection.
  assert.equal(recentEvents.length, 45);
  assert.partialDeepStrictEqual(recentEvents.slice(-2), [
    { index: 199 },
    { sessionReference: sha256Digest('desktop-1-1') },
  ]);
  assert.doesNotMatch(JSON.stringify(recentEvents), /desktop-1-1|private/);
  assert.equal((await readRecentLogRecords(path, 1)).length, 1);
});

// Here the problems lie in older files, so the reader has to search beyond the current one and
// still leave out files whose age does not fit.
test('a problem stays in the report after hours of routine records, and after the quiet sales of the next days', async (t) => {
  const folder = temporaryFolder(t);
  // By name, the file of November 2026 would be the newest of all. Its name and its modification
  // time both lie ahead of the others, and its record must not appear.
  const names = ['2025-12-20', '2026-11-01', '2025-12-28', '2026-01-02', '2026-01-02-001'];
  const paths = names.map((name) => join(folder, `desktop-${name}.jsonl`));
  const [longAgo, whileTheClockWasWrong, daysAgo, full, current] = paths;
  // The nested type repeats a reportable name in every routine line. Code that only searched the
  // text for that name would take them all for reportable; the type at the top level decides.
  const line = (type: string, closeCode = 0) =>
    JSON.stringify({ at, type, detail: { type: 'runtime.started', closeCode } });
  const routine = Array.from({ length: 10_000 }, () => line('renderer.provider.caption_presented'));
  // In seconds, 86,400 to a day, because `utimesSync` takes numbers as seconds.
  const days = 24 * 3600;
  // The close code tells the files apart in the result. The two files marked 1 must be left out,
  // the one marked 5 must be found.
  for (const [file, age, closeCode] of [
    [longAgo!, 13 * days, 1],
    [whileTheClockWasWrong!, -300 * days, 1],
    [daysAgo!, 5 * days, 5],
  ] as const) {
    writeFileSync(file, `${line('provider.error', closeCode)}\n`);
    // Has to follow the write, which sets the modification time to now. A negative age gives a
    // time in the future.
    utimesSync(file, Date.now() / 1000 - age, Date.now() / 1000 - age);
  }
  // The error stands before 10,000 routine records, far from the end of its file.
  writeFileSync(full!, [line('renderer.provider.error', 2), ...routine, line('runtime.stopped', 3), ''].join('\n'));
  // The 200 routine records here would fill the 120 places on their own if only the newest
  // counted.
  writeFileSync(current!, [line('runtime.started', 4), ...routine.slice(0, 200), ''].join('\n'));

  let turns = 0;
  // Each callback schedules the next, so `turns` counts how often the event loop gets its turn
  // while the reader is at work. `nextTurn` is replaced each time so that the pending callback can
  // be cancelled; left alone, the chain would keep the process alive.
  let nextTurn = setImmediate(function count() {
    turns++;
    nextTurn = setImmediate(count);
  });
  const local = buildSupportReport({ recentEvents: await readRecentLogRecords(current!) });
  clearImmediate(nextTurn);
  assert.ok(turns > 2, 'the search held up the event loop, which also relays the live sound');
  assert.equal(local.recentEvents.length, 120);
  const { recentEvents } = buildCloudSupportReport(local);
  // The local report holds these four and 116 routine records. Only the four have a type that the
  // service takes, and the `renderer.` prefix of the second is gone.
  assert.deepEqual(
    recentEvents.map(({ type, detail }) => [type, detail.closeCode]),
    [
      ['provider.error', 5],
      ['provider.error', 2],
      ['runtime.stopped', 3],
      ['runtime.started', 4],
    ],
  );
});

// The first file holds minutes 0 and 3, the others minutes 1 and 2. No order of whole files gives
// the right sequence, so the records themselves have to be merged by time.
test('a report after a restart covers all log files of the long evening before it, in order', async (t) => {
  const folder = temporaryFolder(t);
  const line = (minute: number, type: string) => JSON.stringify({ at: `2026-01-01T12:0${minute}:00.000Z`, type });
  const files = {
    '-001': [line(1, 'provider.error')],
    '-002': [line(2, 'runtime.stopped')],
    // The log goes on in the day's first file.
    '': [line(0, 'runtime.started'), line(3, 'app.started')],
  };
  const pathOf = (number: string) => join(folder, `desktop-2026-01-01${number}.jsonl`);
  for (const [number, lines] of Object.entries(files)) writeFileSync(pathOf(number), `${lines.join('\n')}\n`);
  const records = (await readRecentLogRecords(pathOf(''))) as { type: string }[];
  assert.deepEqual(
    records.map(({ type }) => type),
    ['runtime.started', 'provider.error', 'runtime.stopped', 'app.started'],
  );
});

// The routing record has no type for the service, yet it is the only one of its type. It therefore
// holds its place in the local report and is absent from the cloud report.
test('the only trace of a problem outlasts the records of the sentences after it', async (t) => {
  const path = join(temporaryFolder(t), 'log.jsonl');
  const line = (type: string, detail: object) => JSON.stringify({ at, type: `renderer.${type}`, detail });
  const rejected = { providerErrorCategory: 'auth', providerErrorCode: 'InvalidApiKey' };
  const problems = [
    line('provider.translation_session_rejected', rejected),
    line('audio.routing_prepared', { translatedVolume: 0 }),
    line('provider.upstream_stalled', { timeoutMs: 12_000 }),
  ];
  const sentences = Array.from({ length: 8000 }, (_, index) => line('provider.integrated_audio_scheduled', { index }));
  writeFileSync(path, [...problems, ...sentences, ''].join('\n'));
  const local = buildSupportReport({ recentEvents: await readRecentLogRecords(path) });
  assert.equal(local.recentEvents.length, 120);
  // The three problems lead because the selection keeps the order of the log; 117 sentences fill
  // the rest of the 120 places.
  assert.partialDeepStrictEqual(local.recentEvents.slice(0, 3), [
    { detail: rejected },
    { detail: { translatedVolume: 0 } },
    { detail: { timeoutMs: 12_000 } },
  ]);
  // Both types are translated to `provider.error`. The stalled provider gave no code, so its type
  // supplies `ETIMEDOUT`, and `timeoutMs` is dropped.
  assert.deepEqual(buildCloudSupportReport(local).recentEvents, [
    { at, type: 'provider.error', detail: { providerErrorCategory: 'authentication' } },
    { at, type: 'provider.error', detail: { code: 'ETIMEDOUT' } },
  ]);
});

test('the service learns why a separate voice failed, for the sale itself looks like a dead microphone', () => {
  // `messageLength` passes the local filter, which refuses only keys that end in a forbidden word.
  // The cloud report drops it.
  const detail = { provider: 'volcengine', messageLength: 38, providerErrorCategory: 'quota' };
  const local = buildSupportReport({
    recentEvents: [{ at, type: 'renderer.volcengine.tts.observable_error', detail }],
  });
  assert.deepEqual(buildCloudSupportReport(local).recentEvents, [
    { at, type: 'provider.error', detail: { provider: 'volcengine', providerErrorCategory: 'quota' } },
  ]);
});

const notice = '麦克风没有反应。';
// Each row gives the test's name, the type and detail as logged, and then the type and detail
// expected in the cloud report. The crash gets `UNKNOWN` from its type, whereas the membership's
// own reason code takes precedence over that fallback.
for (const [trouble, ownType, given, type, detail] of [
  ['a microphone that does not open', 'renderer.microphone.open_failed', { notice }, 'audio.input_recovery_failed', {}],
  ['an unplugged microphone', 'renderer.microphone.track_ended', {}, 'audio.input_recovery_failed', {}],
  ['a crashed page', 'renderer.process_gone', { exitCode: 5 }, 'session.renderer_stopped', { code: 'UNKNOWN' }],
  [
    'a session that ends because the member signed in elsewhere',
    'membership.finish-current-sentence-and-stop',
    { reasonCode: 'SESSION_REPLACED' },
    'runtime.stopped',
    { code: 'SESSION_REPLACED' },
  ],
] as const)
  test(`the service learns of ${trouble}, for nothing else in the report tells`, () => {
    const local = buildSupportReport({ recentEvents: [{ at, type: ownType, detail: given }] });
    // The notice and the exit code stay in the local report, though the cloud report leaves them
    // out.
    assert.partialDeepStrictEqual(local.recentEvents, [{ detail: given }]);
    assert.deepEqual(buildCloudSupportReport(local).recentEvents, [{ at, type, detail }]);
  });

// `track_muted` matches no pattern among the nearest types and is not a cloud type itself, so it
// stays on this computer.
test("the seller's own mute key is no failed microphone, for it opens again at once", () => {
  const types = ['renderer.microphone.track_muted', 'renderer.microphone.started'];
  const local = buildSupportReport({ recentEvents: types.map((type) => ({ at, type, detail: {} })) });
  assert.deepEqual(buildCloudSupportReport(local).recentEvents, [{ at, type: 'microphone.started', detail: {} }]);
});

test('a report from the middle of a platform sale names its provider, and no figure that is counted only at the end', () => {
  // The zero is the case in question; the 2 shows that a count above zero is reported even without
  // a diagnosis.
  const counts = { capturedProviderPcmChunks: 0, providerErrorEvents: 2 };
  const local = buildSupportReport({
    settings: { apiSource: 'platform', provider: 'volcengine' },
    sessionMetrics: {
      current: { audio: { ...counts, dataPathDiagnosis: null } },
      recent: { audio: { ...counts, dataPathDiagnosis: 'no-audio-captured' } },
    },
  });
  const { configuration, sessionDiagnostics } = buildCloudSupportReport(local);
  // The settings name the other provider, but the platform route overrides that choice.
  assert.equal(configuration.provider, 'qwen');
  assert.partialDeepStrictEqual(sessionDiagnostics, {
    current: { dataPath: { capturedProviderPcmChunks: null, providerErrorEvents: 2 } },
    recent: { dataPath: { capturedProviderPcmChunks: 0, providerErrorEvents: 2 } },
  });
});

test("a report names the provider of the seller's own keys", () => {
  for (const provider of ['qwen', 'volcengine']) {
    const local = buildSupportReport({ settings: { apiSource: 'byok', provider } });
    const { configuration } = buildCloudSupportReport(local);
    assert.equal(configuration.provider, provider);
  }
});

// The selection first takes 60 breaks, half of the room, then the subtitles as the newest of their
// type, and then 59 more breaks: 119 and 1 make 120.
test('a line that breaks all evening does not push out the only trace of another problem', () => {
  const breaks = Array.from({ length: 200 }, () => ({ type: 'renderer.provider.translation_socket_closed' }));
  const closedSubtitles = { type: 'overlay.visibility' };
  assert.deepEqual(newestEvents([closedSubtitles, ...breaks]), [closedSubtitles, ...breaks.slice(-119)]);
});

// The first pass takes the newest renewal and the error, the second fills up to 60 with renewals,
// and the third gives the last 60 places to the other types. Without the first pass the error,
// being the oldest, would find no room.
test('the renewed connections of a long evening do not push out an error at its beginning', () => {
  const error = { type: 'renderer.provider.error' };
  const others = Array.from({ length: 90 }, (_, index) => ({ type: `other.${index}` }));
  const renewals = Array.from({ length: 90 }, () => ({ type: 'renderer.provider.translation_socket_close_requested' }));
  // `includes` compares by identity, which works because the selection returns the given objects
  // and no copies.
  assert.ok(newestEvents<object>([error, ...others, ...renewals]).includes(error));
});

test('an ordinary record loses its texts, and the rest is cut short', () => {
  // One key for each of several forbidden endings, with capitals and an underscore among them.
  const dropped = { sourceText: 'a', filePath: 'b', reason: 'c', api_key: 'd' };
  const detail = { ...dropped, providerErrorCode: 'x'.repeat(300), list: Array.from({ length: 50 }, () => dropped) };
  // `providerErrorCode` ends in none of the forbidden words, so it stays and is cut from 300 to
  // 240 characters. The list shrinks from 50 to 40 items, each emptied of its keys.
  assert.deepEqual(publicSupportEvent({ sessionId: 'desktop-1-1', detail }), {
    sessionId: '[REDACTED]',
    detail: { providerErrorCode: 'x'.repeat(240), list: Array.from({ length: 40 }, () => ({})) },
  });
});

test('any input gives a report that the service accepts, but never the local one', () => {
  const names = [
    'version',
    'platform',
    'settings',
    'credentialStatuses',
    'sessionMetrics',
    'recentEvents',
    'generatedAt',
  ];
  // An unknown provider, a negative count and an unknown diagnosis, inside an otherwise
  // well-formed session.
  const session = { provider: 'other', audio: { sentProviderPcmBytes: -1, dataPathDiagnosis: 'private' } };
  // The same value goes into all seven inputs. The last one has a matching field for several of
  // them, so the checks below the top level are reached too.
  for (const junk of [undefined, null, '1.0.0-a b', [null, 7], { targetLanguage: '私密', current: session, qwen: 1 }]) {
    const report = buildSupportReport(recordOf(names, () => junk));
    assert.equal(isAcceptableReport(buildCloudSupportReport(report)), true, JSON.stringify(junk));
    // Refusing the local form ensures that it cannot be sent in place of the cloud report
    // unnoticed.
    assert.equal(isAcceptableReport(report), false);
  }
});

test('the cloud report keeps known events with known words, and the figures of a session', () => {
  const type = 'renderer.provider.error';
  const recent = { provider: 'qwen', audio: { sentProviderPcmChunks: 7, inputQualityClippingChunks: 2 } };
  // The last two events must vanish, one for its malformed time and one for a type that the
  // service does not take.
  const local = buildSupportReport({
    version: '0.8.33',
    sessionMetrics: { recent },
    recentEvents: [
      { at, type, detail: { code: 'DIRECT_NOT_ENABLED', providerErrorCategory: 'auth', closeCode: 0, note: 'x' } },
      { at, type, detail: { code: 'EACCES', statusCode: 600, actualProviderCall: false } },
      { at, type, detail: { providerErrorCategory: 'provider-internal' } },
      { at: 'never', type },
      { at, type: 'app.ready' },
    ],
  });
  const cloud = buildCloudSupportReport(local);
  assert.equal(cloud.app.version, '0.8.33');
  assert.deepEqual(cloud.sessionDiagnostics, local.sessionDiagnostics);
  assert.equal(cloud.sessionDiagnostics.recent?.inputQuality.clippingChunks, 2);
  // Known codes and categories are translated, unknown ones such as `EACCES` are dropped, and so
  // is the status 600. `closeCode: 0` and `actualProviderCall: false` have to survive although
  // they are falsy.
  assert.deepEqual(cloud.recentEvents, [
    {
      at,
      type: 'provider.error',
      detail: { code: 'HOSTED_UNAVAILABLE', providerErrorCategory: 'authentication', closeCode: 0 },
    },
    { at, type: 'provider.error', detail: { actualProviderCall: false } },
    { at, type: 'provider.error', detail: { providerErrorCategory: 'server' } },
  ]);
});

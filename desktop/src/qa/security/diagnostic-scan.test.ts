/*
 * Writes small reports, logs and process states, and checks what the scan and the launcher's
 * helpers say of them. The report tests go through `errorsOf`, which adds a complete privacy
 * block, or through `errorsOfText`, which takes raw text. Both overwrite one shared report.json
 * and scan it at once. Most expected lists are exact, so an additional complaint fails a test as
 * surely as a missing one.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { CANARY_RECORD, canaryDetail } from './canaries.ts';
import { securityArtifactSnapshotsEqual, settleCandidateProcessEvidence } from './candidate-process.ts';
import { scanDiagnosticArtifact, scanLogs } from './diagnostic-scan.ts';

const folder = temporaryFolder({ after });
const privacy = {
  credentialsIncluded: false,
  rawMemoryEntriesIncluded: false,
  rawAudioIncluded: false,
  fullTranscriptIncluded: false,
  chatMessagesIncluded: false,
  chatTranslationsIncluded: false,
  manualReplyPreviewsIncluded: false,
  publicChatAnswersIncluded: false,
};

function errorsOfText(text: string): string[] {
  writeFileSync(join(folder, 'report.json'), text);
  return scanDiagnosticArtifact(join(folder, 'report.json')).errors;
}
/**
 * The members come after the privacy block, so a test can replace `privacy` itself; otherwise the
 * flags add no errors.
 */
const errorsOf = (members: object) => errorsOfText(JSON.stringify({ privacy, ...members }));

test('a log may hold what was said, but no key, cookie or private path, and must hold the record of them', (t) => {
  const logs = temporaryFolder(t);
  const errorsOfLog = (detail: object, type = CANARY_RECORD) => {
    writeFileSync(join(logs, 'desktop.jsonl'), JSON.stringify({ type, detail }));
    return scanLogs(logs).length;
  };
  const { transcript, ...others } = canaryDetail();
  assert.equal(errorsOfLog({ transcript }), 0);
  // Three stems match: key, cookie and private folder. The audio, translation and provider error
  // markers are in this record too, but `secretStems` leaves them out.
  assert.equal(errorsOfLog(others), 3);
  assert.equal(errorsOfLog({ transcript }, 'app.ready'), 1);
});

test('objects to every canary, also in another letter case, and to the other forbidden texts', () => {
  const canaries = Object.values(canaryDetail());
  assert.deepEqual(
    canaries.slice(1).map(({ length }) => length),
    [29, 32, 33, 34, 37, 39],
  );
  // Two sit exactly on the edge of their pattern: eight characters after `bearer`, and a run of 4
  // × 128 = 512, whose leading dot is outside the run and so lets the match begin.
  const others = [
    'bearer abcd1234',
    'api-key = x',
    'Cookie:a',
    'd:\\x',
    '\\\\server\\share',
    `.${'Ab+/'.repeat(128)}=`,
  ];
  for (const text of [...canaries, ...canaries.map((canary) => canary.toLowerCase()), 'TingfanPrivateUser', ...others])
    assert.deepEqual(errorsOf({ notes: [0, { a: text }] }), ['$.notes[1].a: 禁止正文或绝对路径'], text);
});

test('objects to a canary that is the name of a member', () => {
  const canary = canaryDetail().transcript!;
  assert.deepEqual(errorsOf({ counts: { [canary]: 1 } }), [`$.counts.${canary}: 禁止正文或绝对路径`]);
});

test('lets harmless keys, values and texts pass', () => {
  // Near misses: `short` has five characters where eight are needed, `password` lacks a `=` or
  // `:`, the address has no backslash after its colon, and 511 is one short of a run.
  const notes = ['Bearer short', 'password', 'https://a.example/b', 'A'.repeat(511)];
  // Forbidden names pass with a number, null or a boolean as their value, and two underscores are
  // more than the one character that a blank stands for.
  assert.deepEqual(errorsOf({ message: 3, error: null, token: false, errorCode: 'X', source__text: 'a', notes }), []);
});

test('names forbidden keys in the order found, and looks below them', () => {
  assert.deepEqual(errorsOf({ 'API-Key': '', data: [{ providerRawError: {} }], reason: 'C:\\a' }), [
    '$.API-Key: 禁止字段',
    '$.data: 禁止字段',
    '$.data[0].providerRawError: 禁止字段',
    '$.reason: 禁止字段',
    '$.reason: 禁止正文或绝对路径',
  ]);
});

// Stringifying drops an undefined member, so the flag is absent here, and absent is not false.
test('demands each privacy flag', () =>
  assert.deepEqual(errorsOf({ privacy: { ...privacy, rawAudioIncluded: undefined } }), [
    '$.privacy.rawAudioIncluded: 必须明确为 false',
  ]));

test('reports a bad file, survives a deep one, and throws for a missing one', () => {
  for (const text of ['', ' '.repeat(2_097_153)])
    assert.deepEqual(errorsOfText(text), ['诊断导出必须是小于 2MB 的非空普通文件']);
  assert.equal(scanDiagnosticArtifact(folder).passed, false);
  assert.deepEqual(errorsOfText('{"cut'), ['诊断导出不是合法 JSON']);
  // The eight errors are the eight privacy flags, which a bare list cannot declare; the nesting
  // itself adds none.
  assert.equal(errorsOfText('['.repeat(100_000) + ']'.repeat(100_000)).length, 8);
  assert.throws(() => scanDiagnosticArtifact(join(folder, 'missing.json')), { code: 'ENOENT' });
});

test('keeps the folder only of a process that may still run', () => {
  const cleanupAllowed = (launched: boolean, processExitConfirmed: boolean) =>
    settleCandidateProcessEvidence({ launched, processExitConfirmed }).cleanupAllowed;
  assert.equal(cleanupAllowed(true, false), false);
  assert.equal(cleanupAllowed(true, true), true);
  assert.equal(cleanupAllowed(false, false), true);
});

test('snapshots are equal only with the same files and digests, and never when empty', () => {
  const program = { path: '/a', sha256: '1' };
  assert.ok(securityArtifactSnapshotsEqual({ program }, { program: { ...program } }));
  for (const later of [null, { other: program }, { program, other: program }, { program: { ...program, sha256: '2' } }])
    assert.equal(securityArtifactSnapshotsEqual({ program }, later), false, JSON.stringify(later));
  assert.equal(securityArtifactSnapshotsEqual({}, {}), false);
});

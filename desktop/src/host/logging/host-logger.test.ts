/*
 * Runs the real logger and the real operational warnings against a temporary folder, with
 * in-memory arrays in place of the metrics and the window. Records go in through the write
 * methods, and the tests then compare what reached the metrics with the lines read back from disk.
 * Writing is queued, so a test must flush or close the logger before it reads a file. Two groups
 * need no files: the table for localAnalysisDetail and the tests of the warning list.
 */
import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import type { OperationalLogRecord, OperationalWarning } from '../../shared/host/operations.ts';
import { asRecord } from '../../shared/values.ts';
import { createLogger } from './host-logger.ts';
import { localAnalysisDetail } from './local-analysis-record.ts';
import { createOperationalWarnings } from './operational-warnings.ts';

const at = '2026-03-20T12:00:00.000Z';
/**
 * The clock stands still, so all records carry the same time, fall into the same minute of the
 * frequency limit and belong to the day in the file name that linesOf expects.
 */
const now = () => Date.parse(at);

function hostLogger(t: TestContext, packaged = false) {
  const userData = temporaryFolder(t);
  const session = { id: null as string | null };
  const measured: OperationalLogRecord[] = [];
  const pushed: OperationalWarning[] = [];
  const withdrawn: string[] = [];
  const warnings = createOperationalWarnings({
    push: (warning) => void pushed.push(warning),
    pushWithdrawn: ({ code }) => void withdrawn.push(code),
    now,
  });
  const logger = createLogger({
    userData,
    packaged,
    now,
    // Read again for each record, so a test starts or ends a session by assigning session.id.
    liveSessionId: () => session.id,
    stampDetail: (type, detail) => (type === 'app.ready' ? { ...asRecord(detail), sourceWitness: 'tag' } : detail),
    // push returns the new length, which is above zero, so each record is kept and the answer
    // depends on the type alone: true for renderer records, false for others.
    recordMetrics: (record) => measured.push(record) > 0 && record.type.startsWith('renderer.'),
    onWarning: warnings.publishOperationalWarning,
    onRecovered() {},
  });
  const linesOf = (folder: string) =>
    readFileSync(join(userData, folder, 'desktop-2026-03-20.jsonl'), 'utf8')
      .trimEnd()
      .split('\n');
  return { userData, logger, session, measured, pushed, withdrawn, warnings, linesOf };
}

test('the log and the metrics get the same redacted records, named after their session', async (t) => {
  const { logger, session, measured, linesOf } = hostLogger(t);
  // The strict comparison demands the very object that the metrics received, not an equal copy.
  // The id in this detail must not become a sessionId, because app.ready neither starts nor stops
  // a session.
  assert.equal(logger.write('app.ready', { id: 'no session', provider: { apiKey: 'sk-1' } }), measured[0]);
  session.id = 'desktop-1';
  assert.equal(logger.writeWithMetricsAcceptance('renderer.cue'), true);
  // An empty type is recorded as 'event'. The false is the answer of recordMetrics; the record
  // itself still reaches both the metrics and the log.
  assert.equal(logger.writeWithMetricsAcceptance(''), false);
  // The session is over before its stop record is written, so the sessionId expected there can
  // come only from the id in the detail.
  session.id = null;
  logger.write('runtime.stopped', { id: 'desktop-1' });
  await logger.close();

  const records = [
    { at, type: 'app.ready', detail: { id: 'no session', provider: { apiKey: '[REDACTED]' }, sourceWitness: 'tag' } },
    { at, type: 'renderer.cue', sessionId: 'desktop-1', detail: {} },
    { at, type: 'event', sessionId: 'desktop-1', detail: {} },
    { at, type: 'runtime.stopped', sessionId: 'desktop-1', detail: { id: 'desktop-1' } },
  ];
  // The strict comparison also tells a missing sessionId from an undefined one, so the first
  // record must not have the key at all.
  assert.deepEqual(measured, records);
  assert.deepEqual(
    linesOf('logs'),
    records.map((record) => JSON.stringify(record)),
  );
});

test('a lively chat and hours of speech leave room in the log, and the metrics get all of them', async (t) => {
  const { logger, measured, linesOf } = hostLogger(t);
  const voicePieces = ['received', 'scheduled', 'node_ended'].map(
    (step) => `renderer.provider.integrated_audio_${step}`,
  );
  // These five types count separately, each with its own 30 records a minute.
  const crowds = ['public_chat.comment_received', 'business_assistant.comment_rejected', ...voicePieces];
  for (let record = 0; record < 500; record++) for (const type of crowds) logger.write(type);
  logger.write('public_chat.reply_failed');
  logger.write('provider.error');
  await logger.close();
  // 500 rounds of 5 types and the 2 single records make 2502; the limit applies to the log, not to
  // the metrics.
  assert.equal(measured.length, 2502);
  // The log admits 30 records of each of the 5 types, 150 lines in all. Index 149 is therefore the
  // last admitted voice piece, and the two single records must follow it directly.
  // public_chat.reply_failed is a frequent type too, but has a count of its own.
  assert.deepEqual(
    linesOf('logs')
      .slice(149)
      .map((line) => (JSON.parse(line) as OperationalLogRecord).type),
    [crowds.at(-1), 'public_chat.reply_failed', 'provider.error'],
  );
});

test('a packaged build writes no spoken text', async (t) => {
  const { userData, logger } = hostLogger(t, true);
  assert.equal(logger.writeLocalAnalysisTranscript({ sourceText: '你好' }), false);
  await logger.close();
  assert.equal(existsSync(join(userData, 'local-analysis')), false);
});

test('a development build keeps transcripts apart from the log and the metrics', async (t) => {
  const { logger, session, measured, linesOf } = hostLogger(t);
  session.id = 'desktop-1';
  // The text looks like a credential on purpose: it must come back trimmed but not redacted,
  // unlike the details in the operations log.
  assert.equal(logger.writeLocalAnalysisTranscript({ sourceText: ' password: 你好 ' }), true);
  assert.equal(logger.writeLocalAnalysisTranscript(null), false);
  await logger.flush();
  // The retention check comes first because createLogger queues it before anyone can write a
  // transcript.
  assert.partialDeepStrictEqual(
    linesOf('local-analysis').map((line) => JSON.parse(line)),
    [
      { type: 'local_analysis.retention_check' },
      {
        type: 'local_analysis.transcript',
        sessionId: 'desktop-1',
        detail: { sourceText: 'password: 你好', rawTextPersisted: true },
      },
    ],
  );
  assert.deepEqual([measured, existsSync(logger.file)], [[], false]);
});

const textTrace = { provider: 'qwen', stage: 'provider-text', providerEventType: 'response.text.done' };
const link = {
  provider: 'qwen',
  stage: 'provider-link',
  providerEventType: 'conversation.item.created',
  sourceProviderUnitId: ' a ',
};
/**
 * Each entry holds a title, the event and the part of the detail that must match; null means that
 * the event leaves no record. In the first, the digest is of the trimmed 'Hi' while the length 4
 * counts the spaces, and the invalid -1 becomes 0. The overlong id has no digest, so the link no
 * longer joins two units.
 */
const transcriptEvents = [
  [
    'a text trace',
    { ...textTrace, parsedText: ' Hi ', providerTextField: 'other', provisionalLength: -1, connectionGeneration: 0 },
    {
      stage: 'provider-text',
      parsedTextSha256: hash('sha256', 'Hi'),
      parsedTextLength: 4,
      providerTextField: null,
      provisionalLength: 0,
      connectionGeneration: 0,
      rawTextPersisted: false,
    },
  ],
  [
    'a link',
    { ...link, translationProviderUnitId: 'b' },
    { sourceUnitSha256: hash('sha256', 'a'), localUnitSha256: null },
  ],
  ['a link with an overlong id', { ...link, translationProviderUnitId: 'b'.repeat(513) }, null],
  ["another provider's trace", { ...textTrace, provider: 'volcengine' }, null],
  [
    'the same with a text',
    { ...textTrace, provider: 'volcengine', translationText: 'Hi' },
    { stage: 'output', provider: 'volcengine' },
  ],
] as const;
for (const [title, event, detail] of transcriptEvents)
  test(`local analysis of ${title}`, () => assert.partialDeepStrictEqual(localAnalysisDetail(event), detail));

test('every warning is pushed, and the last ten are kept', (t) => {
  const { warnings, pushed } = hostLogger(t, true);
  // Eleven warnings, numbered 0 to 10, are one more than the list keeps, so number 0 is pushed but
  // no longer listed.
  for (let droppedRecords = 0; droppedRecords <= 10; droppedRecords++)
    warnings.publishOperationalWarning({ droppedRecords });
  assert.deepEqual(pushed[0], {
    code: 'operations-warning',
    message: '本机运行记录暂时无法写入',
    droppedRecords: 0,
    at,
  });
  assert.deepEqual([warnings.list(), pushed.length], [pushed.slice(1), 11]);
});

test('the window hears once that a cause has gone, also of a warning that a full disk has pushed out', (t) => {
  const { warnings, withdrawn } = hostLogger(t, true);
  // Ten low-disk warnings fill the list and drop the sign-in warning, whose withdrawal must still
  // reach the window.
  for (const code of ['sign-in-unreadable', ...Array<string>(10).fill('low-disk')])
    warnings.publishOperationalWarning({ code });
  // clock-wrong was never published and the second low-disk is already withdrawn, so neither is
  // announced. One withdrawal removes all ten low-disk entries.
  for (const code of ['clock-wrong', 'sign-in-unreadable', 'low-disk', 'low-disk']) warnings.withdraw(code);
  assert.deepEqual([withdrawn, warnings.list()], [['sign-in-unreadable', 'low-disk'], []]);
});

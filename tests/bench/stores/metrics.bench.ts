// What the session metrics cost the thread that relays the sound: for each event, and for each checkpoint.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { temporaryFolder } from '../../../desktop/src/base/testing/temporary-folder.ts';
import { createLogger, type LoggerOptions } from '../../../desktop/src/host/logging/host-logger.ts';
import { createSessionMetricsCollector } from '../../../desktop/src/session-control/metrics/session-metrics.ts';
import { progressPoint, SESSION_ID } from '../../../desktop/src/session-control/metrics/testing/sample-events.ts';
import { MAX_HISTORY } from '../../../desktop/src/session-control/metrics/translation-progress.ts';
import { QWEN, SessionRig, VOLCENGINE } from '../../../desktop/ui/session/testing/session-rig.ts';
import { median, report } from '../figures.ts';
import { longestStallMs } from '../stalls.ts';

const ROUNDS = 5;
const EVENTS_A_ROUND = 12_000;
const CHECKPOINTS = 40;

/**
 * The helper expects a test's context. This script has none, so the object hands over only
 * `after`, and the clean-up runs when the process exits.
 */
const folder = temporaryFolder({ after: (cleanUp) => process.once('exit', cleanUp) });
const metrics = createSessionMetricsCollector({
  filePath: join(folder, 'metrics.json'),
  onPersistenceError: ({ message }) => assert.fail(message),
});
// Opened before any event is relayed, under the same id that each logger gives as the live
// session.
metrics.recordEvent('runtime.started', { id: SESSION_ID, provider: 'volcengine', outputMode: 'voice' });

/** What the page's real session reports of twenty sentences with each voice. */
const events: SessionRig['events'] = [];
for (const road of [QWEN, VOLCENGINE]) {
  const rig = await new SessionRig(road).start();
  await rig.say(20);
  await rig.stop();
  events.push(...rig.events);
}

/** Counts only this thread's own processor time, so the figure holds on a loaded machine. */
async function recordsASecond(recordMetrics: LoggerOptions['recordMetrics']): Promise<number> {
  const logger = createLogger({
    userData: folder,
    packaged: true,
    liveSessionId: () => SESSION_ID,
    stampDetail: (_type, detail) => detail,
    recordMetrics,
    onWarning: ({ message }) => assert.fail(message),
    onRecovered: () => {},
  });
  const start = process.threadCpuUsage();
  for (let written = 1; written <= EVENTS_A_ROUND; written++) {
    // Cycles through the recorded events. The count starts at 1, so the first event of the list is
    // written only when the count reaches the list's length.
    const { type, detail } = events[written % events.length]!;
    logger.write(`renderer.${type}`, detail);
    // Twelve flushes fall in each round, after events 1000, 2000 and so on to 12,000, and their
    // processor time counts too.
    if (written % 1000 === 0) await logger.flush();
  }
  // Closing is inside the measured span, so work left over from the last writes is counted as
  // well.
  await logger.close();
  const { user, system } = process.threadCpuUsage(start);
  // The usage comes in microseconds. A round that took 300,000 of them is 0.3 s, which gives
  // 12,000 / 0.3 = 40,000 events a second.
  return EVENTS_A_ROUND / ((user + system) / 1e6);
}

const alone: number[] = [];
const collected: number[] = [];
// The two variants take turns, so a drift in the machine's speed reaches both. They grow together,
// so checking one length is enough.
while (alone.length < ROUNDS) {
  alone.push(await recordsASecond(() => false));
  collected.push(await recordsASecond(metrics.record));
}
report("a session's records through the logger alone", median(alone), 'a second');
report('the same through logger and collector', median(collected), 'a second');
report("share of the logger's speed (aim: at least 50)", (100 * median(collected)) / median(alone), '%');

metrics.recordEvent('runtime.started', { id: 'long-session', outputMode: 'voice' });
let points = 0;
const addPoint = () => assert.ok(metrics.recordEvent('translation.progress_snapshot', progressPoint(++points * 5000)));
// Fills the history to its limit before any timing, so even the first checkpoint has a full one.
while (points < MAX_HISTORY) addPoint();
const stalls: number[] = [];
while (stalls.length < CHECKPOINTS) {
  // Each checkpoint follows a new point, so there is a change to save.
  addPoint();
  stalls.push((await longestStallMs(metrics.flush)).own);
}
// By now 40 points more than the limit were accepted. The history must still hold exactly the
// limit, or the stalls were measured on another size.
assert.equal(metrics.getCurrent()?.translationProgress?.history.length, MAX_HISTORY);
report('stall of a checkpoint with 120 progress points (median)', median(stalls), 'ms');
report(`the longest of ${CHECKPOINTS} (aim: under 15)`, Math.max(...stalls), 'ms');

// The operations log under a storm of events: how long it holds up the event loop, and how many events it can take.
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { memoryInUse } from '../../../desktop/src/base/testing/memory-in-use.ts';
import { createLogger, type Logger } from '../../../desktop/src/host/logging/host-logger.ts';
import { report } from '../figures.ts';
import { longestStallMs } from '../stalls.ts';

const EVENTS = 100_000;
const STORM_MS = 10_000;
const STALL_LIMIT_MS = 5;

/** Fails unless all events reached the disk. */
async function withLogger<Result>(run: (logger: Logger) => Promise<Result>): Promise<Result> {
  const userData = mkdtempSync(join(tmpdir(), 'tingfan-bench-'));
  const logger = createLogger({
    userData,
    packaged: true,
    liveSessionId: () => 'desktop-1790000000000-1',
    stampDetail: (_type, detail) => detail,
    recordMetrics: () => true,
    onWarning: ({ message }) => console.error(message),
    onRecovered: () => {},
  });
  try {
    const result = await run(logger);
    await logger.close();
    const folder = dirname(logger.file);
    const text = readdirSync(folder)
      .map((name) => readFileSync(join(folder, name), 'utf8'))
      .join('');
    assert.equal(text.split('\n').length - 1, EVENTS);
    return result;
  } finally {
    rmSync(userData, { recursive: true });
  }
}

const writeEvent = (logger: Logger, sequence: number) =>
  logger.write('renderer.audio.chunk_sent', { sequence, provider: 'qwen', queue: { state: 'playing', depthMs: 240 } });

/** Spreads the events evenly over the storm. */
function largestStallsMs(logger: Logger) {
  // Measuring the memory collects the garbage of the round before, which is no stall of this one.
  memoryInUse();
  return longestStallMs(async () => {
    const start = performance.now();
    for (let written = 0; written < EVENTS;) {
      const due = Math.min(EVENTS, ((performance.now() - start) / STORM_MS) * EVENTS);
      while (written < due) writeEvent(logger, written++);
      await sleep(1);
    }
  });
}

async function eventsASecond(logger: Logger): Promise<number> {
  const start = performance.now();
  for (let sequence = 1; sequence <= EVENTS; sequence++) {
    writeEvent(logger, sequence);
    if (sequence % 2500 === 0) await logger.flush();
  }
  return EVENTS / ((performance.now() - start) / 1000);
}

const stalls = await withLogger(largestStallsMs);
report(`largest stall, 100,000 events in 10 s (must stay under ${STALL_LIMIT_MS} ms)`, stalls.own, 'ms');
report('the same, with the time that other programs took the processor', stalls.withOthers, 'ms');
report('log events, redacted and on disk', await withLogger(eventsASecond), 'a second');

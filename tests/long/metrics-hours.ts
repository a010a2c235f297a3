// `npm run long -- metrics-hours [HOURS]`: a session's events at high speed. Memory and checkpoint must stay flat.
import assert from 'node:assert/strict';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { memoryInUse } from '../../desktop/src/base/testing/memory-in-use.ts';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { metricsRig } from '../../desktop/src/session-control/metrics/testing/metrics-rig.ts';
import { METRIC_TYPES, SAMPLE_EVENTS } from '../../desktop/src/session-control/metrics/testing/sample-events.ts';

const [hours = 10] = process.argv.slice(2).map(Number);
const ROUND_MS = 5000;
const MAX_GROWTH_BYTES = { memory: 1e6, file: 2000 };

const filePath = join(temporaryFolder({ after: (cleanUp) => process.once('exit', cleanUp) }), 'metrics.json');
const { metrics, clock, send, current, failedPhases } = metricsRig({}, filePath);

/** Every type once: a progress point, a sentence, and a new connection with its whole witness chain. */
async function sendRound(round: number): Promise<void> {
  const elapsedMs = round * ROUND_MS;
  const moved = Object.entries({ connectionGeneration: round, elapsedMs, observedAtMonotonicMs: elapsedMs });
  for (const type of METRIC_TYPES) {
    send(type, Object.fromEntries(moved.filter(([key]) => key in SAMPLE_EVENTS[type])));
    clock.tick(70);
  }
  // Once a minute the events pause long enough for a checkpoint.
  if (elapsedMs % 60_000 === 0) await clock.advance(1000);
}

const sizes: (typeof MAX_GROWTH_BYTES)[] = [];
let rounds = 0;
for (let hour = 1; hour <= hours; hour++) {
  while (rounds * ROUND_MS < hour * 3_600_000) await sendRound(++rounds);
  await metrics.flush();
  const size = { memory: memoryInUse(), file: statSync(filePath).size };
  sizes.push(size);
  console.log(
    `hour ${hour}: ${(size.memory / 1e6).toFixed(2)} MB in memory, ${(size.file / 1e3).toFixed(1)} kB on disk`,
  );
}

console.log(`${rounds * METRIC_TYPES.length} events through ${rounds} connections.`);
assert.deepEqual(failedPhases, []);
assert.equal(current().audio.lastTranslationSocketClosedGeneration, rounds);
assert.equal(current().translationProgress?.history.at(-1)?.elapsedMs, rounds * ROUND_MS);
for (const what of ['memory', 'file'] as const)
  assert.ok(
    Math.max(...sizes.map((size) => size[what])) - sizes[0]![what] < MAX_GROWTH_BYTES[what],
    `the ${what} grew`,
  );

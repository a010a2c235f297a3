// How fast settings are saved, and how long one save blocks the host's thread.
import { mkdtempDisposableSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openStoredSettings } from '../../../desktop/src/host/testing/stored-settings.ts';
import { median, percentile, report } from '../figures.ts';

const ROUNDS = 1000;

/**
 * Only for synchronous work: the clock stops as soon as `run` returns, so a promise would not be
 * waited for.
 */
function timesOf(run: (round: number) => void): number[] {
  return Array.from({ length: ROUNDS }, (_, round) => {
    const start = performance.now();
    run(round);
    return performance.now() - start;
  });
}

using folder = mkdtempDisposableSync(join(tmpdir(), 'tingfan-bench-'));
const { settings, change } = openStoredSettings(folder.path);
/**
 * A new id in each round makes every save a real change.
 */
const saves = timesOf((round) => change({ microphoneId: String(round) }));
const text = JSON.stringify(settings.current(), null, 2);
/**
 * `flush` makes the write wait for the disk, so the comparison includes that cost once.
 */
const bareWrites = timesOf(() => writeFileSync(join(folder.path, 'bare.json'), text, { flush: true }));

report(
  'saves, each with its backup and three flushes',
  (1000 * ROUNDS) / saves.reduce((sum, ms) => sum + ms),
  'a second',
);
report('one save, median', median(saves), 'ms');
report('one save, 99th percentile', percentile(saves, 0.99), 'ms');
report('for comparison: one flushed write of the same text, median', median(bareWrites), 'ms');

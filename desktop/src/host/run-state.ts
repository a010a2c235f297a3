// The marker file that tells a start whether the previous run shut down cleanly.
import { join } from 'node:path';
import { readJson, writeJsonAtomic } from '../base/durable-json.ts';
import { asRecord } from '../shared/values.ts';

const markerIn = (folder: string) => join(folder, 'run-state.json');

export function markRunStarted(folder: string, version: string): { previousRunUnclean: boolean } {
  const previousRunUnclean = asRecord(readJson(markerIn(folder), null)).clean === false;
  writeJsonAtomic(markerIn(folder), { clean: false, pid: process.pid, startedAt: new Date().toISOString(), version });
  return { previousRunUnclean };
}

export function markRunEnded(folder: string, version: string): void {
  writeJsonAtomic(markerIn(folder), { clean: true, pid: process.pid, endedAt: new Date().toISOString(), version });
}

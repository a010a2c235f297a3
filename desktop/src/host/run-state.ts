// The marker file that tells a start whether the previous run shut down cleanly.
import { join } from 'node:path';
import { readJson, writeJsonAtomic } from '../base/durable-json.ts';
import { asRecord, textOf, type PlainRecord } from '../shared/values.ts';

const markerIn = (folder: string) => join(folder, 'run-state.json');
const readMarker = (folder: string) => asRecord(readJson(markerIn(folder), null));

export function markRunStarted(folder: string, version: string): { previousRunUnclean: boolean } {
  const previousRunUnclean = readMarker(folder).clean === false;
  try {
    writeJsonAtomic(markerIn(folder), { clean: false, pid: process.pid, startedAt: new Date().toISOString(), version });
  } catch {
    // The next start then takes this run for a clean one, even if it is killed. That is no reason to stop a sale.
  }
  return { previousRunUnclean };
}

/** The seller's files that the last run left behind; unknown after a crash. */
export function filesOfLastRun(folder: string): string[] {
  const { files } = readMarker(folder);
  return Array.isArray(files) ? files.map(textOf) : [];
}

/** Empty when the marker cannot be read. */
export const runStartedAt = (folder: string) => textOf(readMarker(folder).startedAt);

export function addToRunState(folder: string, fields: PlainRecord): void {
  writeJsonAtomic(markerIn(folder), { ...readMarker(folder), ...fields });
}

/** Of what was added to the start marker, only `carried` stays. */
export function markRunEnded(folder: string, version: string, carried?: PlainRecord): void {
  writeJsonAtomic(markerIn(folder), {
    clean: true,
    pid: process.pid,
    endedAt: new Date().toISOString(),
    version,
    ...carried,
  });
}

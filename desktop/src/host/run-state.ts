// The marker file that tells a start whether the previous run shut down cleanly.
import { join } from 'node:path';
import { readJson, writeJsonAtomic } from '../base/durable-json.ts';
import { asRecord, textOf, type PlainRecord } from '../shared/values.ts';

const markerIn = (folder: string) => join(folder, 'run-state.json');
const readMarker = (folder: string) => asRecord(readJson(markerIn(folder), null));

export function markRunStarted(folder: string, version: string): { previousRunUnclean: boolean } {
  const { clean, files } = readMarker(folder);
  const previousRunUnclean = clean === false;
  const startedAt = new Date().toISOString();
  try {
    writeJsonAtomic(markerIn(folder), { clean: false, pid: process.pid, startedAt, version, files });
  } catch {
    // The next start then takes this run for a clean one, even if it is killed. That is no reason to stop a sale.
  }
  return { previousRunUnclean };
}

/** The seller's files that the last run is known to have left behind. */
export function filesOfLastRun(folder: string): string[] {
  const { files } = readMarker(folder);
  return Array.isArray(files) ? files.map(textOf) : [];
}

/** Empty when the marker cannot be read. */
export const runStartedAt = (folder: string) => textOf(readMarker(folder).startedAt);

export function addToRunState(folder: string, fields: PlainRecord): void {
  writeJsonAtomic(markerIn(folder), { ...readMarker(folder), ...fields });
}

/** For the start after a run that is killed. */
export function noteFilesOfRun(folder: string, files: readonly string[]): void {
  try {
    addToRunState(folder, { files });
  } catch {
    // That start then looks for the files of an earlier run.
  }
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

// The marker file that tells a start whether the previous run shut down cleanly.
import { join } from 'node:path';
import { readJson, writeJsonAtomic } from '../base/durable-json.ts';
import { asRecord, textOf, type PlainRecord } from '../shared/values.ts';

const markerIn = (folder: string) => join(folder, 'run-state.json');
const readMarker = (folder: string) => asRecord(readJson(markerIn(folder), null));

export function markRunStarted(folder: string, version: string): { previousRunUnclean: boolean } {
  const { clean, files, told } = readMarker(folder);
  const previousRunUnclean = clean === false;
  const startedAt = new Date().toISOString();
  try {
    writeJsonAtomic(markerIn(folder), { clean: false, pid: process.pid, startedAt, version, files, told });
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

function isAlive(pid: unknown): boolean {
  try {
    return process.kill(Number(pid), 0);
  } catch {
    return false;
  }
}

/** For a second launch: the version that runs. Empty when it has yet to say so; the marker may be that of a killed run. */
export function runningVersion(folder: string): string {
  const { clean, pid, version } = readMarker(folder);
  return clean === false && isAlive(pid) ? textOf(version) : '';
}

/** Empty when the marker cannot be read. */
export const runStartedAt = (folder: string) => textOf(readMarker(folder).startedAt);

export function addToRunState(folder: string, fields: PlainRecord): void {
  writeJsonAtomic(markerIn(folder), { ...readMarker(folder), ...fields });
}

function tryToAdd(folder: string, fields: PlainRecord): void {
  try {
    addToRunState(folder, fields);
  } catch {
    // The next start then knows no more than an earlier run has noted.
  }
}

/** For the start after a run that is killed. */
export const noteFilesOfRun = (folder: string, files: readonly string[]) => tryToAdd(folder, { files });

/** What the seller has been told of, in this run or an earlier one. */
export function toldOf(folder: string): string[] {
  const { told } = readMarker(folder);
  return Array.isArray(told) ? told.map(textOf) : [];
}

export const noteTold = (folder: string, news: readonly string[]) =>
  tryToAdd(folder, { told: [...toldOf(folder), ...news] });

/** Replaces the start marker. Of what was added to that, only `carried` and what the seller has been told stay. */
export function markRunEnded(folder: string, version: string, carried?: PlainRecord): void {
  writeJsonAtomic(markerIn(folder), {
    clean: true,
    pid: process.pid,
    endedAt: new Date().toISOString(),
    version,
    told: readMarker(folder).told,
    ...carried,
  });
}

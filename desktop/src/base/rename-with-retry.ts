// Renaming on Windows, where a virus scanner or the search indexer locks a new file for a moment.
import { rename } from 'node:fs/promises';
import { errorCode } from '../shared/errors.ts';
import { sleep } from '../shared/timers.ts';

export function isFileHeld(error: unknown): boolean {
  return ['EACCES', 'EBUSY', 'EPERM'].includes(errorCode(error));
}

export interface RenameOptions {
  /**
   * One delay for each retry, so the four default delays allow five attempts within 800 ms of
   * waiting. An empty list means a single attempt.
   */
  readonly delays?: readonly number[];
  readonly wait?: (delayMs: number) => Promise<void>;
  readonly renameFile?: (source: string, destination: string) => Promise<void>;
}

export async function renameWithTransientRetry(
  source: string,
  destination: string,
  { delays = [25, 75, 200, 500], wait = sleep, renameFile = rename }: RenameOptions = {},
): Promise<void> {
  for (const delayMs of delays) {
    try {
      // Without await, a rejection would leave the function before the catch could see it.
      return await renameFile(source, destination);
    } catch (error) {
      if (!isFileHeld(error)) throw error;
      await wait(delayMs);
    }
  }
  // The attempt after the last delay stands outside the loop, so its error reaches the caller
  // whatever its code.
  return renameFile(source, destination);
}

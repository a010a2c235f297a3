// One process a user-data folder: a lock that falls with its process however that ends, and a doorbell for the next.
import { once } from 'node:events';
import { chmodSync, mkdirSync, realpathSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { sha256Hex } from '../../shared/sha256.ts';
import { sleep } from '../../shared/timers.ts';
import { asRecord } from '../../shared/values.ts';
import { socketFolder } from './socket-folder.ts';

const SQLITE_BUSY = 5;
/** The first process may have its lock and not yet its doorbell. */
const RINGING = { attempts: 20, pauseMs: 50 };

export interface InstanceLock {
  /** Whoever holds the lock keeps this: collected as garbage, the database would let the next process in. */
  release(): void;
}

/** Not in the user-data folder itself: the path of a socket ends at 107 bytes. */
function doorbellOf(userData: string): string {
  const name = `tingfan-${sha256Hex(realpathSync(userData)).slice(0, 32)}`;
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(socketFolder(tmpdir()), `${name}.sock`);
}

function listenAt(doorbell: string, onRing: () => void) {
  const isFile = process.platform !== 'win32';
  // What a killed process left behind.
  if (isFile) rmSync(doorbell, { force: true });
  const server = createServer((visitor) => {
    visitor.destroy();
    onRing();
  });
  // Without a doorbell a second launch still quits; only the first one's window stays where it is.
  server.on('error', () => {});
  return server.listen(doorbell, () => isFile && chmodSync(doorbell, 0o600)).unref();
}

/** Null when another process holds the folder. SQLite is here for its file locks, which Node has none of. */
export function takeInstanceLock(userData: string, onSecondLaunch: () => void): InstanceLock | null {
  mkdirSync(userData, { recursive: true });
  const database = new DatabaseSync(join(userData, 'instance.lock'), { timeout: 0 });
  try {
    database.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
  } catch (error) {
    database.close();
    if (asRecord(error).errcode === SQLITE_BUSY) return null;
    throw error;
  }
  const doorbell = listenAt(doorbellOf(userData), onSecondLaunch);
  return {
    release() {
      doorbell.close();
      database.close();
    },
  };
}

/** Tells the process that holds the folder of this launch. Gives up quietly: that one may just be quitting. */
export async function ringDoorbell(userData: string): Promise<void> {
  for (let attempt = 0; attempt < RINGING.attempts; attempt++) {
    const visitor = connect(doorbellOf(userData));
    try {
      await once(visitor, 'connect');
      return void visitor.destroy();
    } catch {
      await sleep(RINGING.pauseMs);
    }
  }
}

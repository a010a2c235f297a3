// One process per user-data folder: a lock that ends with its process, and a socket where a second launch reports.
import { once } from 'node:events';
import { chmodSync, mkdirSync, realpathSync, rmSync, truncateSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { isDatabaseDamaged, isDatabaseLocked } from '../../base/sqlite.ts';
import { sha256Hex } from '../../shared/sha256.ts';
import { sleep } from '../../shared/timers.ts';
import { socketFolder } from './socket-folder.ts';

/** The first process may already hold the lock but not listen yet. */
const CONNECT_RETRIES = { attempts: 20, pauseMs: 50 };

export interface InstanceLock {
  /** Keep a reference to the lock: if its database is garbage-collected, the lock is released. */
  release(): void;
}

/** Not in the user-data folder itself: the path of a socket ends at 107 bytes. */
function socketPathOf(userData: string): string {
  const name = `tingfan-${sha256Hex(realpathSync(userData)).slice(0, 32)}`;
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(socketFolder(tmpdir()), `${name}.sock`);
}

function listenAt(socketPath: string, onConnection: () => void) {
  const isFile = process.platform !== 'win32';
  // A killed process leaves its socket file behind.
  if (isFile) rmSync(socketPath, { force: true });
  const server = createServer((client) => {
    client.destroy();
    onConnection();
  });
  // Without the socket a second launch still quits; the first one's window is just not brought to the front.
  server.on('error', () => {});
  return server.listen(socketPath, () => isFile && chmodSync(socketPath, 0o600)).unref();
}

/** Null when another process holds the folder. SQLite is here for its file locks, which Node has none of. */
export function takeInstanceLock(userData: string, onSecondLaunch: () => void): InstanceLock | null {
  mkdirSync(userData, { recursive: true });
  const file = join(userData, 'instance.lock');
  const database = new DatabaseSync(file, { timeout: 0 });
  try {
    database.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
  } catch (error) {
    database.close();
    if (isDatabaseLocked(error)) return null;
    if (!isDatabaseDamaged(error)) throw error;
    // Nothing is stored in it, and nobody holds a lock on a file that cannot be opened.
    truncateSync(file);
    return takeInstanceLock(userData, onSecondLaunch);
  }
  const server = listenAt(socketPathOf(userData), onSecondLaunch);
  return {
    release() {
      server.close();
      database.close();
    },
  };
}

/** Reports this launch to the process that holds the folder. Gives up silently, because it may be quitting. */
export async function notifyFirstInstance(userData: string): Promise<void> {
  for (let attempt = 0; attempt < CONNECT_RETRIES.attempts; attempt++) {
    const client = connect(socketPathOf(userData));
    try {
      await once(client, 'connect');
      return void client.destroy();
    } catch {
      await sleep(CONNECT_RETRIES.pauseMs);
    }
  }
}

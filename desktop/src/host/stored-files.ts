// What a start finds wrong with the files in the user's folder, and what the seller is told of it.
import { chmodSync, existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { fileState, type ContentState } from '../base/durable-json.ts';
import { whileHeld } from '../base/held-files.ts';
import { setAside } from '../base/set-aside.ts';
import { vaultFileState } from '../providers/access/vault-file.ts';
import { DAMAGE_MESSAGES, type DamageCode } from '../shared/host/storage-messages.ts';
import type { HostState } from './host-state.ts';
import { noteTold, toldOf } from './run-state.ts';
import { profileFileState } from './settings/presenter-profile-store.ts';

export const VAULT_FILE = 'credentials.vault.json';
export const PROFILES_FILE = 'presenter-profiles-v1.json';
export const MEMORY_FILE = 'memory-v1.sqlite';
export const PRODUCTS_FILE = 'product-knowledge-v1.sqlite';
export const HISTORY_FOLDER = 'translation-history';

/** What the seller would miss. The other files only hold what the host can write anew. */
const SELLERS_FILES = [
  'startup-privacy-consent.json',
  'settings.json',
  'membership-install.json',
  'membership-session.vault.json',
  'protected-strings.key',
  'api-connections.json',
  'provider-endpoint-consents.json',
  'market-compliance-rules-v1.json',
  VAULT_FILE,
  PROFILES_FILE,
  MEMORY_FILE,
  PRODUCTS_FILE,
];
const OTHER_FILES = [
  'settings.json.bak',
  'api-connections.json.bak',
  'provider-endpoint-consents.json.bak',
  'run-state.json',
  'qwen38-model-migration.json',
  'live-acceptance-v1.json',
  'membership-topup-intents.vault.json',
  'session-metrics-latest.json',
  'session-metrics-latest.json.bak',
];

/** On Windows, the attribute "read-only" takes it away. */
const OWNER_MAY_WRITE = 0o200;

/** These have no backup, and their stores refuse a damaged one. Left in place, it would be refused for good. */
const JUDGED: readonly [name: string, judge: (content: unknown) => ContentState, damage: DamageCode][] = [
  [VAULT_FILE, vaultFileState, 'keys-unreadable'],
  [PROFILES_FILE, profileFileState, 'profiles-damaged'],
];

/** Tells the main window, unless that has been done: a key that cannot be read is met at every look at it. */
export function reportDamage({ services, log }: HostState, code: DamageCode): void {
  const warnings = services.operationalWarnings;
  if (warnings?.list().some((warning) => warning.code === code)) return;
  log('storage.damage_found', { code });
  warnings?.publishOperationalWarning({ code, message: DAMAGE_MESSAGES[code] });
}

const DATABASES = [MEMORY_FILE, PRODUCTS_FILE];

/** SQLite takes an emptied database for a new one. */
function isThere(folder: string, name: string): boolean {
  const path = join(folder, name);
  return existsSync(path) && !(DATABASES.includes(name) && statSync(path).size === 0);
}

/** The history has a folder for each account. Once its records are deleted, any cleaning program may remove it. */
function historyFolders(folder: string): string[] {
  try {
    const entries = readdirSync(join(folder, HISTORY_FOLDER), { withFileTypes: true });
    const accounts = entries.filter((entry) => entry.isDirectory()).map(({ name }) => `${HISTORY_FOLDER}/${name}`);
    return accounts.filter((account) => readdirSync(join(folder, account)).length > 0);
  } catch {
    // There is none yet, or Windows does not let it be read. A sale needs no history.
    return [];
  }
}

/** For damage that stays: of each subject the seller is told in one run only. */
export function reportLastingDamage(host: HostState, code: DamageCode, subjects: readonly string[]): void {
  const folder = host.appDataPath();
  const told = toldOf(folder);
  const news = subjects.map((subject) => `${code}: ${subject}`).filter((one) => !told.includes(one));
  if (news.length === 0) return;
  reportDamage(host, code);
  noteTold(folder, news);
}

/** Noted at the end of a run, for `prepareFiles` at the next start. */
export const presentFiles = (folder: string) => [
  ...SELLERS_FILES.filter((name) => isThere(folder, name)),
  ...historyFolders(folder),
];

/** Noted during a run, which may be killed: nothing that the host itself removes, as it does with the sign-in. */
export const lastingFiles = (folder: string) => [
  ...DATABASES.filter((name) => isThere(folder, name)),
  ...historyFolders(folder),
];

/** SQLite deletes the journals of an emptied database, which may hold its last changes. */
function keepJournals(path: string): void {
  try {
    setAside(path);
  } catch {
    // The database itself is lost either way, and the seller is told.
  }
}

/** A folder in the place of a file would fail every read, and a write-protected file every save. */
function makeUsable(path: string): 'usable' | 'lost' {
  try {
    const stats = statSync(path, { throwIfNoEntry: false });
    if (stats?.isDirectory()) {
      setAside(path);
      return 'lost';
    }
    if (stats && !(stats.mode & OWNER_MAY_WRITE)) chmodSync(path, stats.mode | OWNER_MAY_WRITE);
  } catch {
    // Whoever reads or writes the file meets the same failure, and tells of it.
  }
  return 'usable';
}

/**
 * To be called before anything is read. Returns whether some of the seller's data is gone. A virus scanner or a backup may
 * take a file away for a moment: whoever read it then would start without the data, and write over the returning file.
 */
export function prepareFiles(folder: string, filesOfLastRun: readonly string[]): boolean {
  const lost = [...SELLERS_FILES, ...OTHER_FILES].filter((name) => makeUsable(join(folder, name)) === 'lost');
  const expected = filesOfLastRun.filter((name) => !lost.includes(name));
  function requireAll(): void {
    if (!expected.every((name) => isThere(folder, name))) throw new Error('A file of the last run is missing');
  }
  try {
    whileHeld(folder, requireAll, () => true);
    return lost.some((name) => SELLERS_FILES.includes(name));
  } catch {
    for (const name of DATABASES)
      if (expected.includes(name) && !isThere(folder, name)) keepJournals(join(folder, name));
    return true;
  }
}

export function setDamagedFilesAside(host: HostState): void {
  for (const [name, judge, damage] of JUDGED) {
    const path = host.appDataPath(name);
    const state = fileState(path, judge);
    if (state === 'damaged') {
      setAside(path);
      reportDamage(host, damage);
    }
    if (state === 'newer') reportDamage(host, 'files-newer');
    if (state === 'held') reportDamage(host, 'files-locked');
  }
}

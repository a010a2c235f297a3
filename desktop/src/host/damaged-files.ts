// The files that have no backup and whose stores refuse a damaged one. Left in place, it would fail every start.
import { isJsonDamaged } from '../base/durable-json.ts';
import { setAside } from '../base/set-aside.ts';
import { envelopeOf } from '../providers/access/vault-file.ts';
import { DAMAGE_MESSAGES, type DamageCode } from '../shared/host/storage-messages.ts';
import type { HostState } from './host-state.ts';
import { profileFileOf } from './settings/presenter-profile-store.ts';

export const VAULT_FILE = 'credentials.vault.json';
export const PROFILES_FILE = 'presenter-profiles-v1.json';

const FILES = [
  [VAULT_FILE, envelopeOf, 'keys-unreadable'],
  [PROFILES_FILE, profileFileOf, 'profiles-damaged'],
] as const;

/** Tells the main window, unless that has been done: a key that cannot be read is met at every look at it. */
export function reportDamage({ services, log }: HostState, code: DamageCode): void {
  const warnings = services.operationalWarnings;
  if (warnings?.list().some((warning) => warning.code === code)) return;
  log('storage.damage_found', { code });
  warnings?.publishOperationalWarning({ code, message: DAMAGE_MESSAGES[code] });
}

export function setDamagedFilesAside(host: HostState): void {
  for (const [name, read, code] of FILES) {
    const path = host.appDataPath(name);
    if (!isJsonDamaged(path, (content) => Boolean(read(content)))) continue;
    setAside(path);
    reportDamage(host, code);
  }
}

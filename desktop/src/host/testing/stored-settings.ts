// The settings and their endpoint consents on a real folder, wired as in the host, with a member that the test
// controls.
import { join } from 'node:path';
import { createMemoryDialogs } from '../../platform/testing/memory-platform.ts';
import type { Settings } from '../../shared/host/settings.ts';
import type { PlainRecord } from '../../shared/values.ts';
import { createEndpointConsents } from '../endpoint-consent/endpoint-consent-wiring.ts';
import { createSettingsService } from '../settings/settings-service.ts';

/** Like a start of the host: the files are read before "anna" signs in. She confirms every question. */
export function openStoredSettings(folder: string, defaultProxyUrl?: string) {
  const member = { account: '' };
  const getScope = () => member.account;
  const dialogs = Object.assign(createMemoryDialogs(), { answer: (): number => 1 });
  const seen = {
    logged: new Map<string, PlainRecord | undefined>(),
    changes: [] as Settings[],
    cancelledPreflights: 0,
  };
  const log = (type: string, detail?: PlainRecord) => void seen.logged.set(type, detail);
  const consents = createEndpointConsents({
    filePath: join(folder, 'provider-endpoint-consents.json'),
    getScope,
    ask: dialogs.ask,
    log,
  });
  const settings = createSettingsService({
    folder,
    consents,
    defaultProxyUrl,
    log,
    cancelPreflight: () => seen.cancelledPreflights++,
    onChanged: (record) => seen.changes.push(record),
  });
  member.account = 'anna';
  /** Saves the current record with some changes, as a page does. */
  const change = (changes: PlainRecord) => settings.saveSettings({ ...settings.current(), ...changes });
  return { member, getScope, dialogs, seen, log, consents, settings, change };
}

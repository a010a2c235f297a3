// Owns the current settings record: loads it at the start, and replaces it only after its file has been written.
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import {
  readJson,
  readJsonWithBackup,
  repairPending,
  requireRepaired,
  writeJsonAtomic,
} from '../../base/durable-json.ts';
import type { Log } from '../../base/log.ts';
import { containsForbiddenSecretFields, isSecretFreeRecord } from '../../base/secret-fields.ts';
import { migrateQwen38Configs } from '../../providers/qwen/qwen38-migration.ts';
import { validatePublicChatConfiguration } from '../../public-chat/public-chat-settings.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { ProxyKind, Settings } from '../../shared/host/settings.ts';
import { SETTINGS_RELOADED_MESSAGE } from '../../shared/host/storage-messages.ts';
import { asRecord } from '../../shared/values.ts';
import type { EndpointConsents } from '../endpoint-consent/endpoint-consent-wiring.ts';
import { validateProxyBaseUrl } from './proxy-address.ts';
import { DEFAULT_SETTINGS, sanitizeSettings } from './settings-record.ts';
import { applyPresenterStyleSettings } from './style-policy.ts';

export interface SettingsServiceOptions {
  /** The user-data folder. */
  readonly folder: string;
  readonly consents: Pick<EndpointConsents, 'applyTrustedProviderEndpointConsents'>;
  /** The proxy that the environment names, for a record that has none. */
  readonly defaultProxyUrl?: string;
  readonly log: Log;
  /** The Qwen configurations keep an older model. */
  readonly onUpgradeFailed?: (reason: string) => void;
  /** Ends the public chat's check before a broadcast, when a change has made its result stale. */
  readonly cancelPreflight: () => void;
  /**
   * Called after the new record has become current. If it throws, the save fails although the record is already stored.
   */
  readonly onChanged: (settings: Settings) => void;
}

export type SettingsService = ReturnType<typeof createSettingsService>;

/** After a fault of the disk the file may hold another record, and every setting would silently take its default. */
const isSettingsRecord = (value: unknown) =>
  isSecretFreeRecord(value) && Object.keys(DEFAULT_SETTINGS).some((key) => Object.hasOwn(value, key));

const settle = (value: unknown) => applyPresenterStyleSettings(sanitizeSettings(value));

const preflightInputs = ({ targetLanguage, publicChat, providerConfigs }: Settings) => [
  targetLanguage,
  publicChat,
  providerConfigs.qwen,
];

function savedDetail(settings: Settings, proxyKind: ProxyKind) {
  const chat = validatePublicChatConfiguration(settings.publicChat, { configured: true }, { configured: true });
  return {
    provider: settings.provider,
    targetLanguage: settings.targetLanguage,
    outputMode: settings.outputMode,
    proxyKind,
    hasMicrophone: settings.microphoneId !== '',
    hasOutputDevice: settings.outputDeviceId !== '',
    latencyStrategyProfile: settings.latencyStrategyProfile,
    presenterStyle: settings.presenterStyle,
    publicChatEnabled: chat.enabled,
    publicChatChannelConfigured: chat.channelConfigured,
    publicChatAnswerCount: chat.answerCount,
    publicChatConfigurationErrorCount: chat.errors.length,
    publicChatAutoReplyEnabled: chat.autoReplyEnabled,
    businessMarket: settings.businessMarket,
  };
}

/** Migrates the folder and loads the record at once. */
export function createSettingsService({
  folder,
  consents,
  defaultProxyUrl,
  log,
  onUpgradeFailed,
  cancelPreflight,
  onChanged,
}: SettingsServiceOptions) {
  const filePath = join(folder, 'settings.json');

  function read() {
    const reading = readJsonWithBackup<unknown>(filePath, DEFAULT_SETTINGS, { validate: isSettingsRecord });
    if (reading.recovery.performed) log('settings.recovered', { ...reading.recovery });
    return reading;
  }

  function fromStored(value: unknown): Settings {
    const loaded = settle(consents.applyTrustedProviderEndpointConsents(value));
    const proxy = validateProxyBaseUrl(loaded.proxyBaseUrl || defaultProxyUrl);
    return { ...loaded, proxyBaseUrl: proxy.ok ? proxy.value : '' };
  }

  try {
    const migration = migrateQwen38Configs(folder);
    if (!migration.alreadyApplied) log('qwen.model-upgraded', migration);
  } catch (error) {
    // The next start tries again. Until then the older model stays in use.
    log('qwen.model-upgrade-failed', { message: errorMessage(error) });
    onUpgradeFailed?.(errorMessage(error));
  }
  let stored = read();
  let settings = fromStored(stored.value);

  function write(record: Settings): void {
    // Repairs a file that another program has damaged since the start. It would refuse every save, and so every sale.
    const { value, recovery } = read();
    try {
      writeJsonAtomic(filePath, record, {
        backup: true,
        validatePrevious: isSecretFreeRecord,
        requireValidPrevious: true,
      });
    } catch (error) {
      // Each sale begins with a save. A full disk or a backup program must not prevent it when the file holds all already.
      if (recovery.kind !== 'none' || !isDeepStrictEqual(settle(value), record)) throw error;
    }
  }

  function adopt(record: Settings): void {
    if (!isDeepStrictEqual(preflightInputs(record), preflightInputs(settings))) cancelPreflight();
    settings = record;
  }

  /**
   * When another program locked the file at the start, the record came from the backup or the defaults, and writing it
   * would replace the seller's real settings. So the file is read again first. Returns whether its content was
   * different.
   */
  function reloadIfWasLocked(): boolean {
    if (!repairPending(stored.recovery)) return false;
    const again = read();
    requireRepaired(again.recovery);
    const differs = !isDeepStrictEqual(again.value, stored.value);
    stored = again;
    if (differs) {
      adopt(fromStored(again.value));
      onChanged(settings);
    }
    return differs;
  }

  /** Replaces the whole record: what the request lacks is not taken from the current one. */
  function saveSettings(request: unknown, allowContextMemoryChange = false): Settings {
    if (containsForbiddenSecretFields(request)) throw new Error('设置中不能保存 API Key、Token、密码或其他长期密钥');
    const given = asRecord(request);
    const proxy = validateProxyBaseUrl(given.proxyBaseUrl);
    if (!proxy.ok) throw new Error(proxy.error);
    if (reloadIfWasLocked()) throw new Error(SETTINGS_RELOADED_MESSAGE);

    // A stale page or a presenter profile must not change the context memory's consent or the time of the update check.
    const { contextMemoryEnabled, contextMemoryOwnerHash } = allowContextMemoryChange ? given : settings;
    const wanted = {
      ...given,
      contextMemoryEnabled,
      contextMemoryOwnerHash,
      updateLastCheckedAt: settings.updateLastCheckedAt,
    };
    const candidate = settle(consents.applyTrustedProviderEndpointConsents(wanted, { strict: true }));
    // Revoke before writing: even if the write fails, an endpoint that the seller removed must not stay trusted.
    consents.applyTrustedProviderEndpointConsents(candidate, { strict: true, revokeUnused: true });
    write(candidate);
    adopt(candidate);
    log('settings.saved', savedDetail(candidate, proxy.kind));
    onChanged(candidate);
    return candidate;
  }

  /** Only for the update checker. Does not call `onChanged`. */
  function setLastCheckedAt(updateLastCheckedAt: number): void {
    reloadIfWasLocked();
    const record = { ...settings, updateLastCheckedAt };
    write(record);
    settings = record;
  }

  return Object.freeze({
    current: () => settings,
    /** The recovery status of the last read of the file. */
    recovery: () => stored.recovery,
    /** What the file holds now, in the form of a settings record; no consent is applied to it. */
    readBack: () => settle(readJson(filePath, {})),
    saveSettings,
    setLastCheckedAt,
    /** For a file that was locked at the start. Returns whether its own content is in force now. */
    catchUp(): boolean {
      try {
        reloadIfWasLocked();
        return true;
      } catch {
        return false;
      }
    },
  });
}

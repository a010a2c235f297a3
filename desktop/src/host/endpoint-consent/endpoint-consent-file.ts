// The consent store on its file.
import { readJsonWithBackup, repairPending, requireRepaired, writeJsonAtomic } from '../../base/durable-json.ts';
import type { Log } from '../../base/log.ts';
import {
  createProviderEndpointConsentStore,
  isNewerConsentSnapshot,
  isValidProviderEndpointConsentSnapshot as isValid,
  NO_CONSENTS,
} from '../../providers/access/provider-endpoint-consent.ts';

export function initializeProviderEndpointConsentStore(filePath: string, log: Log) {
  function load() {
    const { value, recovery } = readJsonWithBackup(filePath, NO_CONSENTS, {
      validate: isValid,
      isNewer: isNewerConsentSnapshot,
    });
    // `failClosed` records whether the recovery left no consent at all.
    if (recovery.performed)
      log('security.provider_endpoint_consent_recovered', {
        recoveryKind: recovery.kind,
        failClosed: value.consents.length === 0,
        rawEndpointPersisted: false,
      });
    const store = createProviderEndpointConsentStore({
      initial: value,
      persist: (next) =>
        writeJsonAtomic(filePath, next, { backup: true, validatePrevious: isValid, requireValidPrevious: true }),
    });
    return { store, recovery };
  }

  // Store and recovery are kept as a pair, so a store is not judged by the outcome of another
  // read.
  let loaded = load();

  function current() {
    // While a repair is pending, each use reads the file again, so a file that was held at the
    // start is picked up without a restart.
    if (repairPending(loaded.recovery)) loaded = load();
    return loaded;
  }

  return Object.freeze({
    // A reload replaces the store, so fetch it for each use: one that was kept would go on
    // answering from the earlier snapshot.
    forReading: () => current().store,
    /**
     * Throws while the file is unreadable: a grant would overwrite the stored consents, and a revocation would miss
     * them.
     */
    forChange() {
      const { store, recovery } = current();
      requireRepaired(recovery);
      return store;
    },
  });
}

// What a page can do with the presenter profiles, once the bridge has let its request through.
import type { Log } from '../../base/log.ts';
import type { RequestOf } from '../../shared/bridge/bridge-sides.ts';
import type {
  PresenterProfileApplied,
  PresenterProfileRemoved,
  PresenterProfileSaved,
  Settings,
} from '../../shared/host/settings.ts';
import { fieldsOf } from '../../shared/unchecked.ts';
import type { PresenterProfileStore } from './presenter-profile-store.ts';

/**
 * The function saveSettings returns the settings as they stand after the saving, which need not
 * equal those passed in.
 */
export interface PresenterProfileRequestOptions {
  readonly store: PresenterProfileStore;
  readonly saveSettings: (settings: Settings) => Settings;
  readonly log: Log;
}

export function createPresenterProfileRequests({ store, saveSettings, log }: PresenterProfileRequestOptions) {
  // The store's methods are closures that do not use "this", so its snapshot can be handed on
  // unbound.
  return Object.freeze({
    getPresenterProfiles: store.snapshot,

    savePresenterProfile(request: RequestOf<'savePresenterProfile'>): PresenterProfileSaved {
      const { id, name, settings } = fieldsOf(request);
      // Just these three fields travel on. The store searches them for credentials, the settings
      // to any depth.
      const saved = store.save({ id, name, settings });
      log('presenter_profile.saved', {
        profileId: saved.profile.id,
        profileName: saved.profile.name,
        credentialsIncluded: false,
        cloudSyncEnabled: false,
      });
      return saved;
    },

    applyPresenterProfile(request: RequestOf<'applyPresenterProfile'>): PresenterProfileApplied {
      const { id, confirmed } = fieldsOf(request);
      // A strict comparison, so 1 or "true" does not confirm. It comes before the lookup: an
      // unconfirmed request fails with this message even when its id is unknown.
      if (confirmed !== true) throw new Error('必须明确确认后才能切换主播方案');
      const profile = store.get(id);
      // The log entry and the answer below take their values from this result and not from the
      // profile, so they report what was really saved.
      const settings = saveSettings(profile.settings);
      log('presenter_profile.applied', {
        profileId: profile.id,
        profileName: profile.name,
        provider: settings.provider,
        targetLanguage: settings.targetLanguage,
        presenterStyle: settings.presenterStyle,
        credentialsIncluded: false,
      });
      // Applying does not write the profile file, so the snapshot still has the revision it had
      // before.
      return { profile, settings, snapshot: store.snapshot() };
    },

    removePresenterProfile(request: RequestOf<'removePresenterProfile'>): PresenterProfileRemoved {
      const { id, confirmed } = fieldsOf(request);
      if (confirmed !== true) throw new Error('必须明确确认后才能删除主播方案');
      const result = store.remove(id);
      log('presenter_profile.removed', { profileId: result.removed.id, profileName: result.removed.name });
      return result;
    },
  });
}

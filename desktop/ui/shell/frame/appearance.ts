// The light or dark look: the seller's choice, kept in local storage and applied to the whole window.
import { readLocalText, writeLocalText } from '../../dom/local-storage.ts';
import { setAttributes } from '../../dom/update.ts';

export const APPEARANCE_STORAGE_KEY = 'inkriver-light.appearance.v1';

export interface AppearanceState {
  readonly preference: 'system' | 'light' | 'dark';
  readonly resolved: 'light' | 'dark';
  readonly storageStatus: 'ready' | 'saved' | 'failed';
  readonly storageError: 'read' | 'save' | null;
}

export interface AppearanceStore {
  getState(): AppearanceState;
  /** The look changes even when the choice cannot be saved. */
  setPreference(value: unknown): void;
  /** Returns the function that removes the listener. */
  subscribe(listener: (state: AppearanceState) => void): () => void;
  dispose(): void;
}

/**
 * Status and error are chosen as a pair, so an error comes only with `failed`, and `failed` always
 * says which operation it was.
 */
const STORAGE = {
  ready: { storageStatus: 'ready', storageError: null },
  saved: { storageStatus: 'saved', storageError: null },
  unreadable: { storageStatus: 'failed', storageError: 'read' },
  unsaved: { storageStatus: 'failed', storageError: 'save' },
} as const;

/**
 * Anything but the two fixed looks becomes `system`, also a missing or unknown stored value.
 */
export function normalizeAppearancePreference(value: unknown): AppearanceState['preference'] {
  return value === 'light' || value === 'dark' ? value : 'system';
}

/**
 * The errors are told apart first, since both share the status `failed`.
 */
export function appearanceStatusText({ storageStatus, storageError }: AppearanceState): string {
  if (storageError === 'read') return '无法读取外观设置，暂时跟随系统。';
  if (storageError === 'save') return '已在当前窗口应用，但无法保存；重启后可能恢复原设置。';
  return storageStatus === 'saved' ? '已保存到这台电脑。' : '';
}

export function createAppearanceStore(): AppearanceStore {
  // Its signal removes the listener on the media query and also marks the store as disposed.
  const lifetime = new AbortController();
  const listeners = new Set<(state: AppearanceState) => void>();
  const darkScheme = queryDarkScheme();
  const stored = readLocalText(APPEARANCE_STORAGE_KEY);
  let preference = normalizeAppearancePreference(stored.text);
  let storage: keyof typeof STORAGE = stored.readable ? 'ready' : 'unreadable';

  function getState(): AppearanceState {
    // With `system`, a dark match resolves to dark; a missing query resolves to light. A fixed
    // preference ignores both.
    const system = darkScheme?.matches ? 'dark' : 'light';
    return { preference, resolved: preference === 'system' ? system : preference, ...STORAGE[storage] };
  }

  function apply(): void {
    // One state serves the document and every listener, and the document has the new look before
    // the first listener runs.
    const state = getState();
    setAttributes(document.documentElement, { 'data-tf-theme': state.resolved });
    for (const listener of listeners) listener(state);
  }

  function followSystem(): void {
    // A fixed look does not depend on the system, so its change would only wake the listeners for
    // nothing.
    if (preference === 'system') apply();
  }

  darkScheme?.addEventListener('change', followSystem, { signal: lifetime.signal });
  apply();
  return {
    getState,
    setPreference(value) {
      // After `dispose` a late choice is neither stored nor applied.
      if (lifetime.signal.aborted) return;
      preference = normalizeAppearancePreference(value);
      // Set before `apply`, so that the listeners already learn whether the choice was saved. This
      // also replaces an earlier read error.
      storage = writeLocalText(APPEARANCE_STORAGE_KEY, preference) ? 'saved' : 'unsaved';
      apply();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    dispose() {
      lifetime.abort();
      listeners.clear();
    },
  };
}

function queryDarkScheme(): MediaQueryList | null {
  try {
    return matchMedia('(prefers-color-scheme: dark)');
  } catch {
    // Without the query, "system" means light.
    return null;
  }
}

// The saved settings, as the host last gave them.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { readLocalText, writeLocalText } from '../../dom/local-storage.ts';

const MISSING_MICROPHONE_KEY = 'tingfan.missing-microphone.v1';

/** The keys that the window changes in memory, without a save. */
type UnsavedKey =
  | 'microphoneId'
  | 'outputDeviceId'
  | 'overlayClickThrough'
  | 'contextMemoryEnabled'
  | 'contextMemoryOwnerHash';

export class SettingsRecord {
  currentSettings: Settings | null = null;
  /**
   * The microphone whose place another has taken, until the seller chooses one. The other one is saved in the settings, so
   * this outlives the program, too: it may be plugged in only on the next day.
   */
  missingMicrophoneId = readLocalText(MISSING_MICROPHONE_KEY).text || null;

  /** For code that runs only after the start-up has applied the settings. */
  get loaded(): Settings {
    if (!this.currentSettings) throw new Error('The settings are not known yet');
    return this.currentSettings;
  }

  /** Only for `applySettings`, which also fills the form. */
  replace(settings: Settings): void {
    this.currentSettings = settings;
  }

  noteMissingMicrophone(id: string | null): void {
    this.missingMicrophoneId = id;
    writeLocalText(MISSING_MICROPHONE_KEY, id ?? '');
  }

  /** Makes a new record. Does nothing before the settings are known. */
  patch(changes: Partial<Pick<Settings, UnsavedKey>>): void {
    if (this.currentSettings) this.currentSettings = { ...this.currentSettings, ...changes };
  }
}

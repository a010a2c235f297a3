// The settings form: filled from the saved record, and read back over it. It is real state, also while hidden.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { setValue } from '../../dom/update.ts';
import type { ConnectionEditor } from '../service/connection-editor.ts';
import type { ChosenService } from '../service/service-readers.ts';
import type { SettingsPanelPorts } from '../settings-panel-types.ts';
import { createFormFields } from './form-fields.ts';
import type { LanguagePanel } from './language-panel.ts';
import { withEdits } from './unsaved-edits.ts';
import type { VoicePanel } from './voice-panel.ts';

export type SettingsForm = ReturnType<typeof createSettingsForm>;

interface Neighbours {
  readonly readers: Pick<ChosenService, 'ownKeyProvider'>;
  readonly editor: Pick<ConnectionEditor, 'followSettings' | 'collectProviderConfigs'>;
  readonly languages: Pick<LanguagePanel, 'fillLanguageSelect'>;
  readonly voices: Pick<VoicePanel, 'forgetChoice' | 'withChosenVoice'>;
  /** Draws everything that depends on the form. */
  redraw(): void;
}

export function createSettingsForm(
  { elements, state, panels }: Pick<SettingsPanelPorts, 'elements' | 'state' | 'panels'>,
  { readers, editor, languages, voices, redraw }: Neighbours,
) {
  const fields = createFormFields(elements);
  /** The form as it was last filled. What differs from it now is an edit that is not saved yet. */
  let filled: Settings | null = null;

  function readForm(): Settings {
    const common = fields.common.read(state.settings.loaded);
    if (common.apiSource === 'platform') return common;
    return {
      ...fields.ownKeys.read(common),
      provider: readers.ownKeyProvider(),
      providerConfigs: editor.collectProviderConfigs(common.providerConfigs),
    };
  }

  function fill(settings: Settings): void {
    fields.common.write(settings);
    fields.ownKeys.write(settings);
    setValue(elements.provider, readers.ownKeyProvider());
    // After the source and the provider, which decide what is offered.
    languages.fillLanguageSelect(settings.targetLanguage);
    editor.followSettings(settings.providerConfigs);
    redraw();
    panels.renderReplyComposer();
    panels.refreshMaterials();
  }

  function applySettings(settings: Settings): void {
    state.settings.replace(settings);
    voices.forgetChoice();
    fill(settings);
    filled = readForm();
  }

  /** Keeps in the form what differs from `unedited`. */
  function applyAroundEdits(settings: Settings, unedited: Settings): void {
    const { microphoneId, outputDeviceId } = state.settings.loaded;
    const shown = withEdits(settings, unedited, readForm());
    state.settings.replace(settings);
    // The lists and the level meter follow a device as soon as it is chosen.
    if (shown.microphoneId === microphoneId) state.settings.patch({ microphoneId });
    if (shown.outputDeviceId === outputDeviceId) state.settings.patch({ outputDeviceId });
    fill(shown);
    filled = withEdits(readForm(), shown, settings);
  }

  return {
    /** Drops every edit. */
    applySettings,
    /** For a record that changed elsewhere. */
    followSettings: (settings: Settings) => (filled ? applyAroundEdits(settings, filled) : applySettings(settings)),
    /** Call it before the request. What it returns takes the stored record, and keeps what was edited meanwhile. */
    beginSave(patch?: Partial<Settings>): (stored: Settings) => void {
      const sent = readForm();
      const covered = Object.entries(sent).filter(([key]) => !patch || key in patch);
      return (stored) => applyAroundEdits(stored, { ...(filled ?? sent), ...Object.fromEntries(covered) });
    },
    /** Returns what brings the form, but not another source, back to how it is now. */
    keepForm(): () => void {
      const kept = { ...readForm(), apiSource: state.settings.loaded.apiSource };
      return () => fill(kept);
    },
    collectSettings(): Settings {
      const settings = readForm();
      return settings.apiSource === 'platform' ? settings : voices.withChosenVoice(settings);
    },
  };
}

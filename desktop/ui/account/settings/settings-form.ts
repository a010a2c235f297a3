// The settings form: filled from the saved record, and read back over it. It is real state, also while hidden.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { setValue } from '../../dom/update.ts';
import type { ConnectionEditor } from '../service/connection-editor.ts';
import type { ChosenService } from '../service/service-readers.ts';
import type { SettingsPanelPorts } from '../settings-panel-types.ts';
import { createFormFields } from './form-fields.ts';
import type { LanguagePanel } from './language-panel.ts';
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

  return {
    applySettings(settings: Settings): void {
      state.settings.replace(settings);
      fields.common.write(settings);
      fields.ownKeys.write(settings);
      setValue(elements.provider, readers.ownKeyProvider());
      // After the source and the provider, which decide what is offered.
      languages.fillLanguageSelect(settings.targetLanguage);
      editor.followSettings();
      voices.forgetChoice();
      redraw();
      panels.renderQuickReplies();
      panels.refreshMaterials();
    },

    collectSettings(): Settings {
      const common = fields.common.read(state.settings.loaded);
      if (common.apiSource === 'platform') return common;
      return voices.withChosenVoice({
        ...fields.ownKeys.read(common),
        provider: readers.ownKeyProvider(),
        providerConfigs: editor.collectProviderConfigs(common.providerConfigs),
      });
    },
  };
}

// The settings form: filled from the saved record, and read back over it. It is real state, also while hidden.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { setValue } from '../../dom/update.ts';
import { serviceChange } from '../../messages/service-change.ts';
import { selectedOutputMode } from '../../state/form-readers.ts';
import type { ConnectionEditor } from '../service/connection-editor.ts';
import type { ChosenService } from '../service/service-readers.ts';
import type { SettingsPanelPorts } from '../settings-panel-types.ts';
import { chooseOutputMode, createFormFields } from './form-fields.ts';
import type { AudienceChoice, LanguagePanel } from './language-panel.ts';
import { withEdits } from './unsaved-edits.ts';
import type { VoicePanel } from './voice-panel.ts';

export type SettingsForm = ReturnType<typeof createSettingsForm>;

interface Neighbours {
  readonly readers: Pick<ChosenService, 'ownKeyProvider' | 'resolvedApiConnections'>;
  readonly editor: Pick<ConnectionEditor, 'followSettings' | 'collectProviderConfigs'>;
  readonly languages: Pick<LanguagePanel, 'fillLanguageSelect' | 'fitToService'>;
  readonly voices: Pick<VoicePanel, 'forgetChoice' | 'withChosenVoice'>;
  /** Draws everything that depends on the form. */
  redraw(): void;
}

const choiceOf = ({ targetLanguage, outputMode }: AudienceChoice): AudienceChoice => ({ targetLanguage, outputMode });
const isSameChoice = (one: AudienceChoice, other: AudienceChoice) =>
  one.targetLanguage === other.targetLanguage && one.outputMode === other.outputMode;

export function createSettingsForm(
  { elements, state, messages, panels }: Pick<SettingsPanelPorts, 'elements' | 'state' | 'messages' | 'panels'>,
  { readers, editor, languages, voices, redraw }: Neighbours,
) {
  const fields = createFormFields(elements);
  /** The form as it was last filled. What differs from it now is an edit that is not saved yet. */
  let filled: Settings | null = null;
  /**
   * What the seller last chose. The record and the form hold what the service at hand can do of it, and the next service
   * that can do more gives it back. It is kept only while the window is open.
   */
  let wanted: AudienceChoice = { targetLanguage: 'en', outputMode: 'voice' };

  function readForm(): Settings {
    const common = fields.common.read(state.settings.loaded);
    if (common.apiSource === 'platform') return common;
    return {
      ...fields.ownKeys.read(common),
      provider: readers.ownKeyProvider(),
      providerConfigs: editor.collectProviderConfigs(common.providerConfigs),
    };
  }

  const shownChoice = () => ({ targetLanguage: elements.language.value, outputMode: selectedOutputMode(elements) });

  /** The host also repeats what it was sent. Only a record with another choice in it replaces what the seller wanted. */
  function keepRecord(settings: Settings): void {
    const former = state.settings.currentSettings;
    const known = former ? [former, languages.fitToService(wanted)] : [];
    if (!known.some((choice) => isSameChoice(settings, choice))) wanted = choiceOf(settings);
    state.settings.replace(settings);
  }

  /** For another service: shows what it makes of the seller's choice, and tells what that changes. */
  function followService(): void {
    if (!filled || state.live.locked) return;
    const before = choiceOf(filled);
    const shown = shownChoice();
    const fitted = languages.fitToService(withEdits(wanted, before, shown));
    chooseOutputMode(elements, fitted.outputMode);
    languages.fillLanguageSelect(fitted.targetLanguage);
    filled = { ...filled, ...withEdits(fitted, shown, before) };
    const change = isSameChoice(shown, before) ? serviceChange(before, fitted, wanted) : null;
    if (change) messages.showWorkbenchMessage(change, 'warning');
  }

  /** For the moment when the seller has chosen something else, or the other service was not saved. */
  const withdrawServiceChange = () => messages.withdrawNotice('service');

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
    keepRecord(settings);
    voices.forgetChoice();
    fill(settings);
    filled = readForm();
  }

  /** Keeps in the form what differs from `unedited`. */
  function applyAroundEdits(settings: Settings, unedited: Settings): void {
    const { microphoneId, outputDeviceId } = state.settings.loaded;
    const shown = withEdits(settings, unedited, readForm());
    const provider = elements.provider.value;
    keepRecord(settings);
    // The lists and the level meter follow a device as soon as it is chosen.
    if (shown.microphoneId === microphoneId) state.settings.patch({ microphoneId });
    if (shown.outputDeviceId === outputDeviceId) state.settings.patch({ outputDeviceId });
    fill(shown);
    // With connections, the record follows the one in use, and another provider stays a choice until the button saves it.
    if (readers.resolvedApiConnections().translation) setValue(elements.provider, provider);
    filled = withEdits(readForm(), shown, settings);
  }

  return {
    /** Drops every edit. */
    applySettings,
    /** For settings that the seller has chosen as a whole. */
    chooseSettings(settings: Settings): void {
      applySettings(settings);
      wanted = choiceOf(settings);
    },
    /** For a record that changed elsewhere. */
    followSettings: (settings: Settings) => (filled ? applyAroundEdits(settings, filled) : applySettings(settings)),
    followService,
    /** What the next session would use. */
    choiceForService: () => languages.fitToService(wanted),
    /** Call it before the request, and add `choice` to that. `apply` keeps what was edited meanwhile. */
    beginSave(patch?: Partial<Settings>): { choice(): AudienceChoice; apply(stored: Settings): void } {
      const sent = readForm();
      const covered = Object.entries(sent).filter(([key]) => !patch || key in patch);
      const chosen = patch
        ? choiceOf({ ...wanted, ...patch })
        : withEdits(wanted, choiceOf(filled ?? sent), shownChoice());
      // Asked before the request: the host sends the new record ahead of its reply, and `wanted` follows that.
      const isNewChoice = !isSameChoice(chosen, wanted);
      return {
        choice: () => languages.fitToService(chosen),
        apply(stored) {
          if (isNewChoice) withdrawServiceChange();
          wanted = chosen;
          applyAroundEdits(stored, { ...(filled ?? sent), ...Object.fromEntries(covered) });
        },
      };
    },
    /** Returns what brings the form, but not another source, back to how it is now. */
    keepForm(): () => void {
      const kept = { ...readForm(), apiSource: state.settings.loaded.apiSource };
      const before = filled;
      return () => {
        fill(kept);
        filled = before;
        withdrawServiceChange();
      };
    },
    collectSettings(): Settings {
      const settings = readForm();
      return settings.apiSource === 'platform' ? settings : voices.withChosenVoice(settings);
    },
  };
}

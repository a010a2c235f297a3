// The voice and the presenter style. `voice-preset-select` is what the seller sees; `voice-select` is what is saved.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { DEFAULT_PROVIDER_CONFIGS } from '../../../src/shared/providers/provider-configs.ts';
import type { ProviderId } from '../../../src/shared/providers/provider-types.ts';
import { setDisabled } from '../../dom/busy.ts';
import { setHidden, setOptions, setText, setValue } from '../../dom/update.ts';
import { providerDisplayName } from '../../messages/provider-name.ts';
import { connectionVoiceId, ttsLanguageName } from '../../session/routes/voice-choice.ts';
import type { ChosenService } from '../service/service-readers.ts';
import type { SettingsPanelPorts } from '../settings-panel-types.ts';

/**
 * Derived from the factory's return value, so a method added there becomes part of the type
 * without a second declaration.
 */
export type VoicePanel = ReturnType<typeof createVoicePanel>;

/**
 * The two providers keep their voice under different keys, `voice` and `ttsVoice`, so the option
 * list reads the default from here by provider.
 */
const DEFAULT_VOICES: Readonly<Record<ProviderId, string>> = {
  qwen: DEFAULT_PROVIDER_CONFIGS.qwen.voice,
  volcengine: DEFAULT_PROVIDER_CONFIGS.volcengine.ttsVoice,
};

/**
 * The unsaved choice lives in the selects themselves; `offeredFor` is the one piece of state kept
 * here, and it decides whether that choice survives a redraw. Saving reads the choice through
 * `changedVoice`.
 */
export function createVoicePanel(
  { elements, state }: Pick<SettingsPanelPorts, 'elements' | 'state'>,
  readers: ChosenService,
) {
  /** The saved voice for which the selects were filled. A choice lasts until that changes. */
  let offeredFor: string | null = null;

  /** Null when no separate voice speaks. */
  function savedVoice(): string | null {
    const settings = state.settings.currentSettings;
    const provider = readers.separateVoiceProvider();
    // The provider is replaced by the one that speaks, because translation and voice can run on
    // different providers and the lookup has to follow the voice.
    return settings && provider && connectionVoiceId({ ...settings, provider }, readers.resolvedApiConnections().voice);
  }

  function renderOwnVoice(): void {
    const id = state.settings.currentSettings?.nativeVoice;
    const voice = state.startup.bootstrapReply?.nativeVoices.find((known) => known.id === id);
    const label = voice ? `${voice.id} · ${voice.label}` : '同传原声';
    // A single option with an empty id leaves nothing to choose. `savedVoice` is null in this
    // state, so `changedVoice` reports no change either.
    for (const select of [elements.voice, elements.voicePreset]) setOptions(select, [{ id: '', label }]);
    setText(elements.voicePresetDetail, '译音由千问同传直接发声，不受语速和声音风格影响。');
    setText(elements.voiceConnectionHint, '千问同传自带声音，不需要单独的发声连接。');
  }

  function renderSeparateVoices(provider: ProviderId, saved: string): void {
    // A redraw must keep a choice that is not saved yet. With "a" saved and "b" chosen,
    // `offeredFor` is still "a" and "b" stays; once the record says "c", the two differ and "c" is
    // taken.
    const chosen = saved === offeredFor ? elements.voice.value : saved;
    // The set merges equal ids: a seller who saved the default voice gets one option, any other
    // saved voice gives two, the saved one first.
    const options = Array.from(new Set([saved, DEFAULT_VOICES[provider]]), (id) => ({
      id,
      label: id === DEFAULT_VOICES[provider] ? `${providerDisplayName(provider)}默认声音` : `自选声音 · ${id}`,
    }));
    for (const select of [elements.voice, elements.voicePreset]) setOptions(select, options, chosen);
    const styled = provider === 'qwen' ? '' : '，不受声音风格影响';
    setText(elements.voicePresetDetail, `译文由${providerDisplayName(provider)}的语音合成朗读${styled}。`);
    setText(elements.voiceConnectionHint, '所选声音保存在当前发声连接里。');
  }

  function renderPreviewButton(): void {
    const provider = readers.separateVoiceProvider();
    const possible = provider ? ttsLanguageName(provider, elements.language.value) : readers.usesProviderNativeVoice();
    // Not `live.locked`: a stop draws for the last time while it still holds that lock.
    setDisabled(elements.voicePreview, !possible || state.live.runningOrStarting || state.service.busy);
  }

  function renderVoicePresetSelect(): void {
    const provider = readers.separateVoiceProvider();
    const saved = savedVoice();
    if (provider && saved) renderSeparateVoices(provider, saved);
    else renderOwnVoice();
    // Has to follow the drawing, which compares the new saved voice with the one from the previous
    // draw. Set earlier, the two would match each time and an outdated choice would stay selected.
    offeredFor = saved;
    renderPreviewButton();
  }

  /** The chosen separate voice, or null when it is the saved one. */
  function changedVoice(): string | null {
    const saved = savedVoice();
    return saved && elements.voice.value && elements.voice.value !== saved ? elements.voice.value : null;
  }

  return {
    renderVoicePresetSelect,
    renderPreviewButton,
    changedVoice,
    forgetChoice(): void {
      // Null equals no saved voice, so the next draw selects the saved one and drops what was
      // chosen.
      offeredFor = null;
    },
    applyVoicePreset(): void {
      // `changedVoice` reads the select that is saved, so a choice in the visible one counts only
      // after this copy.
      setValue(elements.voice, elements.voicePreset.value);
    },
    /** Without a voice connection, the chosen voice is kept in the settings. */
    withChosenVoice(settings: Settings): Settings {
      const voice = changedVoice();
      if (!voice) return settings;
      if (readers.separateVoiceProvider() === 'qwen') return { ...settings, voice };
      // With a voice connection the save writes the voice into that connection instead, so the
      // settings go back untouched.
      if (readers.resolvedApiConnections().voice) return settings;
      const { providerConfigs: configs } = settings;
      return { ...settings, providerConfigs: { ...configs, volcengine: { ...configs.volcengine, ttsVoice: voice } } };
    },
    renderPresenterStyle(): void {
      const id = elements.presenterStyle.value;
      const style = state.startup.bootstrapReply?.styleCatalog.presenterStyles.find((known) => known.id === id);
      const applies = readers.translationProvider() === 'qwen';
      setText(elements.presenterStyleDetail, applies ? (style?.description ?? '') : '声音风格只对千问生效。');
      // The field follows the chosen style alone, so it stays open for "custom" even when the
      // translation provider ignores styles.
      setHidden(elements.customStyleField, id !== 'custom');
    },
  };
}

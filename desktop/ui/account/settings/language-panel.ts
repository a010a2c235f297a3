// The target language, and whether the present voice can speak it.
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { ProviderId, ProviderLanguage } from '../../../src/shared/providers/provider-types.ts';
import { setOptions, setText } from '../../dom/update.ts';
import { ttsLanguageName } from '../../session/routes/voice-choice.ts';
import type { ChosenService } from '../service/service-readers.ts';
import type { SettingsPanelPorts } from '../settings-panel-types.ts';
import { allLanguageOptions, languageOption, offeredLanguage } from './language-rules.ts';

export type LanguagePanel = ReturnType<typeof createLanguagePanel>;

/** What decides whether the audience understands the seller. A service may be able to do only a part of it. */
export type AudienceChoice = Pick<Settings, 'targetLanguage' | 'outputMode'>;

export function createLanguagePanel(
  { elements, state, panels }: Pick<SettingsPanelPorts, 'elements' | 'state' | 'panels'>,
  readers: Pick<ChosenService, 'isPlatformSource' | 'translationProvider' | 'separateVoiceProvider'>,
) {
  const catalog = () => state.startup.bootstrapReply?.providerCatalog;
  /** The language for which the term memory's select was filled. Another choice in it lasts until this changes. */
  let offeredForTerms = '';
  const languagesOf = (provider: ProviderId) => catalog()?.[provider].languages ?? [];

  function isSpoken({ code, audioOutput }: ProviderLanguage): boolean {
    const voiceProvider = readers.separateVoiceProvider();
    const platform = readers.isPlatformSource() ? state.service.hostedCatalog?.capabilities.qwen : undefined;
    if (!audioOutput) return false;
    if (voiceProvider) return ttsLanguageName(voiceProvider, code) !== '';
    return (
      !platform || [...platform.translation.audio_target_languages, ...platform.tts.target_languages].includes(code)
    );
  }

  function isChosenLanguageSpoken(): boolean {
    const chosen = languagesOf(readers.translationProvider()).find(({ code }) => code === elements.language.value);
    return !chosen || isSpoken(chosen);
  }

  function renderLanguageBoundary(): void {
    setText(elements.languageBoundary, isChosenLanguageSpoken() ? '' : '这种语言目前没有译音，只显示字幕。');
  }

  function fillMemoryLanguageSelect(code: string): void {
    const options = allLanguageOptions(catalog());
    setOptions(elements.memoryLanguage, options, offeredLanguage(options, code));
    offeredForTerms = code;
  }

  return {
    spokenLanguages: () => languagesOf(readers.translationProvider()).filter(isSpoken),
    /** English for a language that the service lacks, and subtitles for one that it cannot speak. */
    fitToService({ targetLanguage, outputMode }: AudienceChoice): AudienceChoice {
      const languages = languagesOf(readers.translationProvider());
      const offered =
        languages.find(({ code }) => code === targetLanguage) ?? languages.find(({ code }) => code === 'en');
      if (!offered) return { targetLanguage, outputMode };
      const silent = outputMode === 'voice' && !isSpoken(offered);
      return { targetLanguage: offered.code, outputMode: silent ? 'subtitles' : outputMode };
    },
    /** Offers the languages of the provider that would translate. */
    fillLanguageSelect(language: string): void {
      const options = languagesOf(readers.translationProvider()).map((one) => languageOption(one, isSpoken(one)));
      setOptions(elements.language, options, offeredLanguage(options, language));
      renderLanguageBoundary();
      // A new term is meant for the next session.
      const { value } = elements.language;
      if (value !== offeredForTerms && !panels.isEditingMemoryEntry()) fillMemoryLanguageSelect(value);
    },
    fillMemoryLanguageSelect,
    languageLabelWithCode: (code: string) =>
      allLanguageOptions(catalog()).find(({ id }) => id === code)?.label ?? code.toUpperCase(),
  };
}

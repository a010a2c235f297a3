// Which voice a separate voice service speaks with, in which language and in which manner.
import type { Settings, StyleCatalog } from '../../../src/shared/host/settings.ts';
import { QWEN_TTS_LANGUAGE_TYPES, VOLCENGINE_LANGUAGES } from '../../../src/shared/providers/provider-languages.ts';
import type { ApiConnection } from '../../../src/shared/providers/provider-types.ts';

/** Returns the empty text when the provider cannot speak the language. */
export function ttsLanguageName(provider: string, languageCode: string): string {
  const name = QWEN_TTS_LANGUAGE_TYPES.get(languageCode) ?? '';
  if (provider === 'qwen') return name;
  const spoken = VOLCENGINE_LANGUAGES.some(({ code, audioOutput }) => code === languageCode && audioOutput);
  if (provider !== 'volcengine' || !spoken) return '';
  return languageCode === 'id' ? 'Indonesian' : name;
}

export function connectionVoiceId(
  settings: Pick<Settings, 'provider' | 'voice' | 'providerConfigs'>,
  connection: Pick<ApiConnection, 'provider' | 'config'> | null,
): string {
  const own: { readonly voice?: string; readonly ttsVoice?: string } = connection?.config ?? {};
  return (connection?.provider ?? settings.provider) === 'qwen'
    ? own.voice || settings.voice
    : own.ttsVoice || settings.providerConfigs.volcengine.ttsVoice;
}

/** Only Qwen's voices follow instructions, and the natural style needs none. */
export function presenterInstructions(
  voiceProvider: string,
  { presenterStyle, customStyle }: Pick<Settings, 'presenterStyle' | 'customStyle'>,
  { presenterStyles }: StyleCatalog,
): string | undefined {
  if (voiceProvider !== 'qwen' || presenterStyle === 'natural') return undefined;
  const instruction = presenterStyles.find(({ id }) => id === presenterStyle)?.instruction;
  const qualities = presenterStyle === 'custom' && customStyle && `Requested delivery qualities: ${customStyle}`;
  return [instruction, qualities].filter(Boolean).join(' ');
}

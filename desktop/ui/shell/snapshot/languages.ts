// The directions of translation. The shell offers only those that can be spoken.
import { languageName } from '../../../src/shared/memory/history-languages.ts';
import type { ProviderLanguage } from '../../../src/shared/providers/provider-types.ts';
import type { SelectOption } from '../../dom/update.ts';

export const directionLabel = (code: string, label = languageName(code)) =>
  code === 'zh' ? '英语 → 中文' : `中文 → ${label}`;

export function shellLanguageChoices(spoken: readonly Pick<ProviderLanguage, 'code' | 'label'>[]): SelectOption[] {
  return spoken.map(({ code, label }) => ({ id: code, label: directionLabel(code, label) }));
}

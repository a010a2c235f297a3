// The directions of translation that the shell offers: only those that can be spoken.
import type { ProviderLanguage } from '../../../src/shared/providers/provider-types.ts';
import type { SelectOption } from '../../dom/update.ts';

export function shellLanguageChoices(spoken: readonly Pick<ProviderLanguage, 'code' | 'label'>[]): SelectOption[] {
  return spoken.map(({ code, label }) => ({ id: code, label: code === 'zh' ? '英语 → 中文' : `中文 → ${label}` }));
}

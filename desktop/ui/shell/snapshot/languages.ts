// The directions of translation that the shell offers: only those that can be spoken.
import type { SelectOption } from '../../dom/update.ts';

export function shellLanguageChoices(options: readonly SelectOption[]): SelectOption[] {
  return options
    .filter(({ label }) => !label.includes('仅字幕'))
    .map((option) => ({
      ...option,
      label: option.id === 'zh' ? '英语 → 中文' : `中文 → ${option.label.split('（')[0]}`,
    }));
}

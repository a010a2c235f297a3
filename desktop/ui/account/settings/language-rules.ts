// The texts of the language selects.
import type { ProviderLanguage, PublicProviderCatalog } from '../../../src/shared/providers/provider-types.ts';
import type { SelectOption } from '../../dom/update.ts';

export function languageOption({ code, label }: ProviderLanguage, spoken = true): SelectOption {
  return { id: code, label: `${label}（${code.toUpperCase()}${spoken ? '' : ' · 仅字幕'}）` };
}

/** Each code once, with the first label that a provider gives it. */
export function allLanguageOptions(catalog: PublicProviderCatalog | undefined): SelectOption[] {
  const languages = Object.values(catalog ?? {}).flatMap((provider) => provider.languages);
  return Array.from(Map.groupBy(languages, ({ code }) => code).values(), ([first]) => languageOption(first!));
}

/** The wanted language when it is offered, else English. */
export function offeredLanguage(options: readonly SelectOption[], wanted: string): string {
  return options.some(({ id }) => id === wanted) ? wanted : 'en';
}

// The pages are Chinese. A translation in one of these scripts needs its own `lang`, for its glyphs, breaks or line height.

const SCRIPTS = {
  ja: /[\p{Script=Hiragana}\p{Script=Katakana}]/u,
  ko: /\p{Script=Hangul}/u,
  th: /\p{Script=Thai}/u,
};

/** Returns null for a text that needs none. */
export function scriptLanguage(text: string): string | null {
  return Object.entries(SCRIPTS).find(([, letters]) => letters.test(text))?.[0] ?? null;
}

// The pages are Chinese and read from the left. A text from outside can be in any script, and needs attributes of its own.
import { setAttributes, setText } from './update.ts';

/** For the glyphs, the breaks or the line height. */
const LANGUAGES = {
  ja: /[\p{Script=Hiragana}\p{Script=Katakana}]/u,
  ko: /\p{Script=Hangul}/u,
  th: /\p{Script=Thai}/u,
  vi: /[Ạ-ỹ]/u,
};

const FROM_THE_RIGHT = /[\p{scx=Arabic}\p{scx=Hebrew}]/gu;

/** Brands keep their letters in every language, so a word with a capital does not count. */
function readsFromTheRight(text: string): boolean {
  const words = text.match(/[\p{L}\p{M}]+/gu)?.filter((word) => !/\p{Lu}/u.test(word)) ?? [];
  const letters = words.join('');
  return (letters.match(FROM_THE_RIGHT)?.length ?? 0) * 2 > letters.length;
}

export function scriptAttributes(text: string) {
  return {
    lang: Object.entries(LANGUAGES).find(([, letters]) => letters.test(text))?.[0] ?? null,
    dir: readsFromTheRight(text) ? 'rtl' : 'ltr',
  };
}

export function setForeignText<Kind extends Element>(element: Kind, text: string): Kind {
  setText(element, text);
  return setAttributes(element, scriptAttributes(text));
}

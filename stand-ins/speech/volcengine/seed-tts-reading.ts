// Which texts Seed TTS reads. It takes a text for Chinese and English unless its session names another language.
import { asRecord, isOneOf, parseJson, type PlainRecord } from '../../../desktop/src/shared/values.ts';

const LANGUAGES = ['zh-cn', 'en', 'ja', 'es-mx', 'id', 'pt-br', 'crosslingual'];
const JAPANESE = /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Latin}]/u;
const CHINESE_AND_ENGLISH = /[\p{scx=Han}\p{scx=Latin}]/u;
const MOST_UNSUPPORTED = 0.3;

export interface Reading {
  readonly letters: RegExp;
  /** What stands in brackets is left out, if it is no longer than this. */
  readonly longestAside: number;
}

export function readingOf({ additions = '{}' }: PlainRecord): Reading {
  const wishes = typeof additions === 'string' ? parseJson(additions) : undefined;
  if (wishes === undefined) throw new Error('Invalid parameter: additions is no string of JSON.');
  const { explicit_language: language = 'zh-cn', max_length_to_filter_parenthesis: longest = 100 } = asRecord(wishes);
  if (!isOneOf(language, LANGUAGES)) throw new Error('Invalid parameter: explicit_language.');
  const isJapanese = language === 'ja' || language === 'crosslingual';
  return { letters: isJapanese ? JAPANESE : CHINESE_AND_ENGLISH, longestAside: Number(longest) };
}

/** Returns what is read aloud, or why nothing is. */
export function readAloud(
  text: string,
  { letters, longestAside }: Reading,
): string | { status_code: number; message: string } {
  const spoken = text.replace(/[(（][^)）]*[)）]/g, (aside) => (aside.length - 2 <= longestAside ? '' : aside));
  const written = spoken.match(/[\p{L}\p{N}]/gu) ?? [];
  if (written.length === 0) return { status_code: 45_002_001, message: 'no readable text' };
  const unsupported = written.filter((sign) => /\p{L}/u.test(sign) && !letters.test(sign));
  if (unsupported.length > MOST_UNSUPPORTED * written.length)
    return { status_code: 45_000_000, message: 'too many unsupported characters' };
  return spoken;
}

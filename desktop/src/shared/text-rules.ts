// Required and optional text fields, refused in words that name the field. Each store makes its own rules once:
// they look alike, but differ on purpose in what they tidy and what they refuse.
import { foldText } from './text.ts';

export interface TextRuleOptions {
  /** `trim` keeps the inside of a text; `fold` also applies NFKC and makes each run of white space one space. */
  readonly normalize: 'trim' | 'fold';
  /**
   * What an optional field takes as empty, besides undefined, null and "":
   * - `blank`: white space; a value that is no text "必须是文本".
   * - `blank-or-non-text`: both.
   * - `nothing-else`: neither; both "不能为空".
   */
  readonly countsAsEmpty: 'blank' | 'blank-or-non-text' | 'nothing-else';
  /** A last check of the normalised text; `ending` follows the label in the message. */
  readonly forbidden?: { readonly test: (text: string) => boolean; readonly ending: string };
}

/** Returns the normalised text. `maximum` counts its UTF-16 code units. */
export type TextRule = (value: unknown, label: string, maximum: number) => string;

export interface TextRules {
  readonly requiredText: TextRule;
  readonly optionalText: TextRule;
}

export function createTextRules({ normalize, countsAsEmpty, forbidden }: TextRuleOptions): TextRules {
  function normalized(value: unknown): string {
    if (typeof value !== 'string') return '';
    return normalize === 'fold' ? foldText(value) : value.trim();
  }

  const requiredText: TextRule = (value, label, maximum) => {
    const text = normalized(value);
    if (!text) throw new Error(`${label}不能为空`);
    if (text.length > maximum) throw new Error(`${label}不能超过 ${maximum} 个字符`);
    if (forbidden?.test(text)) throw new Error(`${label}${forbidden.ending}`);
    return text;
  };

  const optionalText: TextRule = (value, label, maximum) => {
    if (value === undefined || value === null || value === '') return '';
    if (countsAsEmpty === 'blank' && typeof value !== 'string') throw new Error(`${label}必须是文本`);
    if (countsAsEmpty !== 'nothing-else' && !normalized(value)) return '';
    return requiredText(value, label, maximum);
  };

  return { requiredText, optionalText };
}

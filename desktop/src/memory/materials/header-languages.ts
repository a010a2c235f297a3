// Which language a column heading or a field label names: "英文", "English name", "商品名称（英语）".
import { termPhraseKey } from '../../shared/memory/term-phrases.ts';
import { QWEN_LANGUAGES } from '../../shared/providers/provider-languages.ts';
import { visibleText } from '../../shared/text.ts';

/** What sellers call the languages of their markets for short, before "语" or "文". */
const SHORT_NAMES = { 印尼: 'id', 西: 'es', 葡: 'pt', 阿: 'ar' };
/** And as the languages call themselves, where that is not their name here. */
const OWN_NAMES = { 'bahasa melayu': 'ms', ภาษาไทย: 'th', tagalog: 'fil' };
const CHINESE_ALIASES = ['中文', '汉语', '简体中文', '简体', 'zh-cn', 'zh-hans', 'chinese'];
/** Sellers write "中文名", "中文品名", "商品中文名称" and "产品（中文）" as often as "中文名称". */
const WORD = '(?:[商产]品|(?:[商产]?品)?名称?|原文|译[文名法]|术语|词[条汇]|翻译|translation|name|term)';
const ONLY_WORD = new RegExp(`^${WORD}$`);
const NAME_BEFORE_WORD = new RegExp(`^(?:[商产]品)?(.+?)${WORD}$`);
/**
 * A heading often stands in two languages, as in "中文名称 / Chinese name". A template marks it, as in "*中文名称", and an AI
 * chat puts a flag or another emoji beside it.
 */
const BETWEEN_PARTS = /[()*:/\p{So}\ufe0f]+|(?<=\p{Script=Han})\s+/u;
/** As in "葡萄牙语（巴西）" and "美式英语". */
const COUNTRY = /^(?:巴西|墨西哥|拉美|[美英][国式])/;
/** Wide as the words below, as in "中 文". */
const SPACED = /^\S(?: \S)+$/;

function buildAliases(): ReadonlyMap<string, string> {
  const englishNames = new Intl.DisplayNames(['en'], { type: 'language' });
  const namesOfLanguages = QWEN_LANGUAGES.flatMap(({ code, label }) => {
    // "Indonesia" alone names the country, whose prices stand below it.
    const ownName = code === 'id' ? 'Bahasa Indonesia' : new Intl.DisplayNames([code], { type: 'language' }).of(code);
    return [ownName, code, label, label.replace(/语$/, '文'), englishNames.of(code)].map(
      (name) => [termPhraseKey(name), code] as const,
    );
  });
  return new Map([
    ...namesOfLanguages,
    ...Object.entries(SHORT_NAMES).flatMap(([name, code]) => [
      [`${name}语`, code] as const,
      [`${name}文`, code] as const,
    ]),
    ...Object.entries(OWN_NAMES),
    ...CHINESE_ALIASES.map((name) => [name, 'zh'] as const),
  ]);
}

/** Built at the first use: loading the language names would delay every start. */
let aliases: ReadonlyMap<string, string> | undefined;

/** The language of "英文", "英文名称" or "Bahasa Indonesia 译名"; undefined for any other text. */
function languageOf(part: string): string | undefined {
  const known = (aliases ??= buildAliases());
  return known.get(part) ?? known.get(NAME_BEFORE_WORD.exec(part)?.[1]?.trim() ?? '');
}

/** Returns undefined for a heading that names no language, or two. */
export function headerLanguage(header: string): string | undefined {
  const spaced = termPhraseKey(visibleText(header));
  const key = SPACED.test(spaced) ? spaced.replaceAll(' ', '') : spaced;
  const parts = key
    .split(BETWEEN_PARTS)
    .map((part) => part.trim())
    // "Bahasa Indonesia" is one name.
    .flatMap((part) => (languageOf(part) ? part : part.split(' ')))
    .map((part) => part.replace(COUNTRY, ''))
    .filter((part) => part && !ONLY_WORD.test(part));
  const languages = new Set(parts.map(languageOf));
  return languageOf(key) ?? (languages.size === 1 ? [...languages][0] : undefined);
}

export function isForeignLanguage(code: unknown): code is string {
  return code !== 'zh' && QWEN_LANGUAGES.some((language) => language.code === code);
}

export function checkedTargetLanguage(value: unknown): string {
  const code = typeof value === 'string' ? value.trim().toLowerCase() : '';
  if (!isForeignLanguage(code)) throw new Error('请选择有效的外文目标语言');
  return code;
}

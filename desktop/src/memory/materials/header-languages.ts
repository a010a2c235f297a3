// Which language a column heading or a field label names: "英文", "English name", "商品名称（英语）".
import { termPhraseKey } from '../../shared/memory/term-phrases.ts';
import { QWEN_LANGUAGES } from '../../shared/providers/provider-languages.ts';

/** What sellers call the languages of their markets for short. */
const SHORT_NAMES = { 印尼语: 'id', 印尼文: 'id', 西语: 'es', 葡语: 'pt', 阿语: 'ar' };
const CHINESE_ALIASES = ['中文', '汉语', '简体中文', 'zh-cn', 'zh-hans', 'chinese'];
/** Sellers write "中文名", "中文品名", "商品中文名称" and "品名（中文）" as often as "中文名称". */
const WORD = '(?:(?:[商产]?品)?名称?|译名|术语|词条|翻译|name|term)';
const NAME_BEFORE_WORD = new RegExp(`^(?:[商产]品)?(.+?)\\s*${WORD}$`);
const NAME_IN_PARENTHESES = new RegExp(`^${WORD}\\s*\\((.+)\\)$`);

function buildAliases(): ReadonlyMap<string, string> {
  const englishNames = new Intl.DisplayNames(['en'], { type: 'language' });
  const namesOfLanguages = QWEN_LANGUAGES.flatMap(({ code, label }) =>
    [code, label, label.replace(/语$/, '文'), englishNames.of(code)].map(
      (name) => [termPhraseKey(name), code] as const,
    ),
  );
  return new Map([
    ...namesOfLanguages,
    ...Object.entries(SHORT_NAMES),
    ...CHINESE_ALIASES.map((name) => [name, 'zh'] as const),
  ]);
}

/** Built at the first use: loading the language names would delay every start. */
let aliases: ReadonlyMap<string, string> | undefined;

/** Returns undefined for a heading that names no language. */
export function headerLanguage(header: unknown): string | undefined {
  aliases ??= buildAliases();
  const key = termPhraseKey(header);
  const name = NAME_BEFORE_WORD.exec(key)?.[1] ?? NAME_IN_PARENTHESES.exec(key)?.[1] ?? '';
  return aliases.get(key) ?? aliases.get(name.trim());
}

export function isForeignLanguage(code: unknown): code is string {
  return code !== 'zh' && QWEN_LANGUAGES.some((language) => language.code === code);
}

export function checkedTargetLanguage(value: unknown): string {
  const code = typeof value === 'string' ? value.trim().toLowerCase() : '';
  if (!isForeignLanguage(code)) throw new Error('请选择有效的外文目标语言');
  return code;
}

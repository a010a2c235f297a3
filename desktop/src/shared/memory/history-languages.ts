// How a stored transcript names its languages, on the screen and in its export.
import { QWEN_LANGUAGES } from '../providers/provider-languages.ts';

const LANGUAGE_NAMES = new Map(
  Object.entries({
    zh: '中文',
    en: '英语',
    ja: '日语',
    ko: '韩语',
    es: '西班牙语',
    fr: '法语',
    de: '德语',
    ru: '俄语',
    pt: '葡萄牙语',
    ar: '阿拉伯语',
    it: '意大利语',
    id: '印尼语',
    th: '泰语',
    vi: '越南语',
  }),
);

export function languageName(code: string): string {
  return LANGUAGE_NAMES.get(code) ?? QWEN_LANGUAGES.find((language) => language.code === code)?.label ?? code;
}

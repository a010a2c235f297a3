// The directions of translation. The shell offers only those that can be spoken.
import { languageName } from '../../../src/shared/memory/history-languages.ts';
import type { ProviderLanguage } from '../../../src/shared/providers/provider-types.ts';
import type { SelectOption } from '../../dom/update.ts';

export const directionLabel = (code: string, label = languageName(code)) =>
  code === 'zh' ? '英语 → 中文' : `中文 → ${label}`;

/** Sellers think of their market, and some languages have shorter names. */
const OTHER_NAMES: Readonly<Record<string, string>> = {
  zh: '中国 汉语 普通话 国语',
  en: '美国 英国 加拿大 澳大利亚 澳洲 新加坡',
  ar: '沙特阿拉伯 阿联酋 迪拜 埃及 中东',
  de: '德国 奥地利',
  fr: '法国',
  es: '西语 西文 墨西哥 哥伦比亚 阿根廷 智利 秘鲁 拉美 南美',
  pt: '巴西 拉美 南美',
  id: '印尼 东南亚',
  ko: '韩国',
  ru: '俄罗斯 俄国',
  th: '泰国 东南亚',
  vi: '东南亚',
  ja: '日本',
  hi: '印度 南亚',
  ms: '马来西亚 大马 东南亚',
  ur: '巴基斯坦 南亚',
  he: '以色列',
  fil: '东南亚',
  fa: '伊朗',
};

export function shellLanguageChoices(spoken: readonly Pick<ProviderLanguage, 'code' | 'label'>[]): SelectOption[] {
  return spoken.map(({ code, label }) => ({
    id: code,
    label: directionLabel(code, label),
    otherNames: OTHER_NAMES[code],
  }));
}

// The languages in which the public chat reads and answers.
import { plainLine } from '../../shared/text.ts';

export interface PublicChatLanguage {
  readonly code: string;
  readonly label: string;
  /** As the translation model names it. */
  readonly qwenName: string;
}

export const PUBLIC_CHAT_LANGUAGES: readonly PublicChatLanguage[] = [
  { code: 'zh', label: '中文', qwenName: 'Chinese' },
  { code: 'en', label: '英语', qwenName: 'English' },
  { code: 'th', label: '泰语', qwenName: 'Thai' },
  { code: 'vi', label: '越南语', qwenName: 'Vietnamese' },
  { code: 'id', label: '印度尼西亚语', qwenName: 'Indonesian' },
  { code: 'ms', label: '马来语', qwenName: 'Malay' },
  { code: 'tl', label: '菲律宾语（他加禄语）', qwenName: 'Tagalog' },
  { code: 'my', label: '缅甸语', qwenName: 'Burmese' },
  { code: 'km', label: '高棉语', qwenName: 'Khmer' },
  { code: 'lo', label: '老挝语', qwenName: 'Lao' },
  { code: 'ja', label: '日语', qwenName: 'Japanese' },
  { code: 'ko', label: '韩语', qwenName: 'Korean' },
  { code: 'es', label: '西班牙语', qwenName: 'Spanish' },
  { code: 'pt', label: '葡萄牙语', qwenName: 'Portuguese' },
  { code: 'fr', label: '法语', qwenName: 'French' },
  { code: 'de', label: '德语', qwenName: 'German' },
  { code: 'ar', label: '阿拉伯语', qwenName: 'Arabic' },
  { code: 'hi', label: '印地语', qwenName: 'Hindi' },
  { code: 'ru', label: '俄语', qwenName: 'Russian' },
];

const LANGUAGE_BY_CODE = new Map(PUBLIC_CHAT_LANGUAGES.map((language) => [language.code, language]));
const AUTOMATIC: PublicChatLanguage = { code: 'auto', label: '自动识别', qwenName: 'auto' };

/** Only a source may be "auto". */
export function resolveLanguage(given: unknown, allowAuto = false): PublicChatLanguage {
  const code = plainLine(given, 20).toLowerCase();
  const language = allowAuto && code === AUTOMATIC.code ? AUTOMATIC : LANGUAGE_BY_CODE.get(code);
  if (!language) throw new Error('请选择软件支持的回复语言');
  return language;
}

/** The chat's own code for the language of a sale; undefined for one that the chat lacks. */
export const chatLanguageOf = (saleLanguage: string) =>
  LANGUAGE_BY_CODE.get(saleLanguage === 'fil' ? 'tl' : saleLanguage)?.code;

/** A reply goes out in its viewer's language. Before there is a viewer, the sale's stands for it where the chat has it. */
export function expectedReplyLanguage(saleLanguage: string): string {
  const code = chatLanguageOf(saleLanguage) ?? 'en';
  return code === 'zh' ? 'en' : code;
}

export const publicChatLanguageCatalog = () => PUBLIC_CHAT_LANGUAGES.map(({ code, label }) => ({ code, label }));

// The target languages of each provider, in the order in which the main window offers them, and their separate voices.
import type { ProviderLanguage } from './provider-types.ts';

const QWEN_AUDIO_LANGUAGES = {
  zh: '中文',
  en: '英语',
  ar: '阿拉伯语',
  de: '德语',
  fr: '法语',
  es: '西班牙语',
  pt: '葡萄牙语',
  id: '印度尼西亚语',
  it: '意大利语',
  ko: '韩语',
  ru: '俄语',
  th: '泰语',
  vi: '越南语',
  ja: '日语',
  tr: '土耳其语',
  hi: '印地语',
  ms: '马来语',
  nl: '荷兰语',
  ur: '乌尔都语',
  nb: '挪威语',
  sv: '瑞典语',
  da: '丹麦语',
  he: '希伯来语',
  fi: '芬兰语',
  pl: '波兰语',
  is: '冰岛语',
  cs: '捷克语',
  fil: '菲律宾语',
  fa: '波斯语',
};

const QWEN_TEXT_ONLY_LANGUAGES = {
  yue: '粤语',
  el: '希腊语',
  af: '南非荷兰语',
  ast: '阿斯图里亚斯语',
  be: '白俄罗斯语',
  bg: '保加利亚语',
  bn: '孟加拉语',
  bs: '波斯尼亚语',
  ca: '加泰罗尼亚语',
  ceb: '宿务语',
  et: '爱沙尼亚语',
  gl: '加利西亚语',
  gu: '古吉拉特语',
  hr: '克罗地亚语',
  hu: '匈牙利语',
  jv: '爪哇语',
  kk: '哈萨克语',
  kn: '卡纳达语',
  ky: '柯尔克孜语',
  lv: '拉脱维亚语',
  mk: '马其顿语',
  ml: '马拉雅拉姆语',
  mr: '马拉地语',
  pa: '旁遮普语',
  ro: '罗马尼亚语',
  sk: '斯洛伐克语',
  sl: '斯洛文尼亚语',
  sw: '斯瓦希里语',
  tg: '塔吉克语',
  az: '阿塞拜疆语',
  uk: '乌克兰语',
};

const LABELS = { ...QWEN_AUDIO_LANGUAGES, ...QWEN_TEXT_ONLY_LANGUAGES };

export const QWEN_LANGUAGES: readonly ProviderLanguage[] = Object.entries(LABELS).map(([code, label]) => ({
  code,
  label,
  audioOutput: code in QWEN_AUDIO_LANGUAGES,
}));

const VOLCENGINE_AUDIO_CODES = ['en', 'pt', 'es', 'ja', 'id', 'de', 'fr'] as const;
const VOLCENGINE_TEXT_ONLY_CODES = ['ru', 'it', 'ko', 'ar', 'tr', 'ms', 'vi', 'th', 'nl', 'ro', 'pl', 'cs'] as const;

export const VOLCENGINE_LANGUAGES: readonly ProviderLanguage[] = [
  ...VOLCENGINE_AUDIO_CODES.map((code) => ({ code, label: LABELS[code], audioOutput: true })),
  ...VOLCENGINE_TEXT_ONLY_CODES.map((code) => ({ code, label: LABELS[code], audioOutput: false })),
];

/** The `language_type` by which the separate Qwen TTS knows the targets it speaks. */
export const QWEN_TTS_LANGUAGE_TYPES: ReadonlyMap<string, string> = new Map([
  ['zh', 'Chinese'],
  ['en', 'English'],
  ['de', 'German'],
  ['it', 'Italian'],
  ['pt', 'Portuguese'],
  ['es', 'Spanish'],
  ['ja', 'Japanese'],
  ['ko', 'Korean'],
  ['fr', 'French'],
  ['ru', 'Russian'],
]);

/** The Seed TTS 2.0 speakers. English has no row: the connection's own `ttsVoice` speaks it. */
export const VOLCENGINE_TTS_VOICES: ReadonlyMap<string, string> = new Map([
  ['pt', 'pt_female_bv173_uranus_bigtts'],
  ['es', 'zh_female_vv_uranus_bigtts'],
  ['ja', 'zh_female_vv_uranus_bigtts'],
  ['id', 'zh_female_vv_uranus_bigtts'],
  ['de', 'de_female_bv081_uranus_bigtts'],
  ['fr', 'fr_female_fr_bv078_uranus_bigtts'],
]);

/**
 * The `explicit_language` for the targets that Seed TTS reads only when it is told: without it, it takes every text for
 * Chinese and English. `crosslingual` would read all three, and the English names between their words.
 */
export const VOLCENGINE_TTS_EXPLICIT_LANGUAGES: ReadonlyMap<string, string> = new Map([
  ['es', 'es-mx'],
  ['ja', 'ja'],
  ['id', 'id'],
]);

// The shell speaks of one "translation service". This rewrites the workbench's technical words and providers' names.

/** In order: the longer phrases come before the words that they contain. */
const REPLACEMENTS: readonly (readonly [RegExp, string])[] = [
  [/API\s*Key|Key|密钥/gi, '接入信息'],
  [/API|provider|endpoint|鉴权/gi, '接入配置'],
  [/模型余额/g, '同传余额'],
  [/模型调用费|模型费/g, '同传用量费'],
  [/模型服务/g, '翻译服务'],
  [/模型/g, '翻译服务'],
  [/千问|豆包|火山|Qwen|Doubao/gi, '翻译服务'],
  [/业务空间|线路编号/g, '服务设置'],
];

export function neutralizeVendorTerms(text: string): string {
  return REPLACEMENTS.reduce((result, [words, neutral]) => result.replace(words, neutral), text);
}

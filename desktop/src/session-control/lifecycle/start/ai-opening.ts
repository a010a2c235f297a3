// The sentence with which a separate voice tells the audience that it hears an AI.

export const AI_OPENINGS: Readonly<Record<string, string>> = Object.freeze({
  en: 'The following is AI simultaneous interpretation.',
  es: 'Lo siguiente es una interpretación simultánea con IA.',
  pt: 'A seguir, interpretação simultânea por IA.',
  fr: 'Ce qui suit est une interprétation simultanée par IA.',
  de: 'Es folgt eine KI-Simultanübersetzung.',
  ja: '以下はAIによる同時通訳です。',
  ko: '다음은 AI 동시통역입니다.',
  id: 'Berikut adalah terjemahan simultan oleh AI.',
  vi: 'Sau đây là phiên dịch đồng thời bằng AI.',
  th: 'ต่อไปนี้เป็นการแปลพร้อมกันโดย AI',
  ru: 'Далее — синхронный перевод с помощью ИИ.',
  ar: 'ما يلي ترجمة فورية بالذكاء الاصطناعي.',
});

export interface AiOpeningRequest {
  readonly language: string;
  readonly voiceOutput: boolean;
  readonly disabledByConsent: boolean;
  readonly splitTtsAvailable: boolean;
}

/** Null when no opening is needed. Throws when one is needed and cannot be spoken. */
export function aiOpeningForSession(request: AiOpeningRequest): string | null {
  if (!request.voiceOutput || request.disabledByConsent) return null;
  if (!request.splitTtsAvailable) throw new Error('当前线路的开场语音提示尚未开放，请选择已支持的线路。');
  const [code = ''] = request.language.toLowerCase().split('-');
  const sentence = Object.hasOwn(AI_OPENINGS, code) && AI_OPENINGS[code];
  if (!sentence) throw new Error('当前语言的开场语音提示尚未开放，请选择已支持的语言。');
  return sentence;
}

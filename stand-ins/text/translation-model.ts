// Plays Qwen's text translation from a small phrase book. Any other text comes back marked with the target language.
import { PUBLIC_CHAT_LANGUAGES } from '../../desktop/src/public-chat/translation/languages.ts';
import { asRecord, textOf } from '../../desktop/src/shared/values.ts';
import { SALE_COMMENTS } from '../chat-relay/sale-comments.ts';
import type { TextModel } from './model.ts';

export const TRANSLATION_MODEL = 'qwen-mt-flash';

const LANGUAGE_NAMES = PUBLIC_CHAT_LANGUAGES.map(({ qwenName }) => qwenName);

/** By target language. */
const PHRASE_BOOK: Record<string, Map<string, string>> = {
  Chinese: new Map([...SALE_COMMENTS, ['Hello, welcome.', '你好，欢迎。']]),
  English: new Map([
    ['你好，欢迎。', 'Hello, welcome.'],
    ['请以直播间页面和主播说明为准', 'Please refer to the live page and what the host says'],
    ['有黑色和白色', 'It comes in black and white'],
    ['纯棉', 'Pure cotton'],
  ]),
  Vietnamese: new Map([
    ['你好，欢迎。', 'Xin chào, chào mừng bạn.'],
    ['请以直播间页面和主播说明为准', 'Vui lòng xem trang phát trực tiếp và lời giải thích của người bán'],
  ]),
  Thai: new Map([['请以直播间页面和主播说明为准', 'โปรดยึดตามหน้าไลฟ์และคำอธิบายของผู้ขาย']]),
};

/**
 * The text to translate must be the only message, without a system prompt before it. The languages
 * travel beside it in `translation_options`.
 */
export const answerWithTranslation: TextModel = ({ messages: [message, ...more], body }) => {
  if (message?.role !== 'user' || more.length > 0) throw new Error('Exactly one message of the user is expected.');
  const options = asRecord(body.translation_options);
  const [source, target] = [textOf(options.source_lang), textOf(options.target_lang)];
  // "auto" is added to the accepted names for the source only. The source is checked here but has
  // no influence on the translation.
  if (!LANGUAGE_NAMES.includes(target) || ![...LANGUAGE_NAMES, 'auto'].includes(source))
    throw new Error('The languages must be given by their English names.');
  // The whole message must match an entry exactly. "纯棉" into English gives "Pure cotton", but into
  // Thai, whose book lacks it, "[Thai] 纯棉". A language without a book is answered in the same
  // marked way.
  return PHRASE_BOOK[target]?.get(message.content) ?? `[${target}] ${message.content}`;
};

// The one lookup between a failure and the seller. No raw code, path, key name or long number passes it.
import { LEGACY_MESSAGE_CODES } from '../../src/shared/membership/membership-errors.ts';
import { PDF_PAGE_REFUSAL } from '../../src/shared/product-knowledge/document-refusals.ts';
import { messageOfCode } from './code-messages.ts';
import { GENERIC_FAILURE_MESSAGE, KNOWN_USER_MESSAGES, SUPPORT_HINTED_MESSAGES } from './known-messages.ts';
import { MESSAGE_PATTERN_RULES } from './message-patterns.ts';
import { always, state, type Notice } from './notice.ts';
import { PASS_THROUGH_MESSAGES } from './pass-through.ts';
import { CHAT_VERDICT, TAKEN_TERMS } from './workbench-refusals.ts';

const CODE_TOKEN = /[A-Z][A-Z0-9]*(?:_[A-Z0-9]+)+/g;
const TICKET_IMAGE_PREFIX = /^(?:工单已提交；)?已上传 [0-3]\/[1-3] 张图片，其余图片失败：(?=.)/;
const CONNECTION_CODE = /^(?:PROTOCOL|METER|QWEN|GATEWAY)_[A-Z_]{1,56}$/;
const CONNECTION_MESSAGE = '翻译连接暂时中断，请检查网络后重试；仍失败时请联系客服。';

const MAX_PLAIN_LENGTH = 180;
/** The few Latin words that a refused file needs. */
const FILE_WORDS = /\b(?:CSV|JSON|PDF|SKU|[KM]B)\b/g;
const HAN = /\p{Script=Han}/u;
const PLAIN_CHINESE = /^[\p{Script=Han}\p{N}\s，。；、？！：（）()·“”‘’…～—−¥￥%.,!?;+-]+$/u;
const TECHNICAL = /模型|业务空间|密钥|鉴权|异常|堆栈|内部|编号|服务器路径|\d{7}|[\u0000-\u001f]/;

/** Turns any error or text into a short Chinese sentence. The result is never empty, and the call never throws. */
export function userMessage(error: unknown, fallback?: string): string {
  const code = readStringField(error, 'code');
  const text = messageText(error);
  return (
    messageOfCode(code) ??
    messageOfCode(firstKnownCode(text)) ??
    (isWrittenForUsers(text) ? text : undefined) ??
    ticketImageMessage(text) ??
    messageOfCode(LEGACY_MESSAGE_CODES.find(([hostText]) => text.includes(hostText))?.[1] ?? '') ??
    MESSAGE_PATTERN_RULES.find(([pattern]) => pattern.test(text))?.[1] ??
    (CONNECTION_CODE.test(code) ? CONNECTION_MESSAGE : undefined) ??
    // A refusal names what is wrong, where most fallbacks only say "try again".
    (isRefusal(text) ? text : undefined) ??
    safeFallbackMessage(fallback)
  );
}

/** The account panels' name for the lookup. */
export function errorText(error: unknown, fallback?: string): string {
  return userMessage(error, fallback);
}

export function userMessageOrEmpty(value: unknown): string {
  return value ? userMessage(value) : '';
}

/** For a text that was not written for the seller, such as an error's. */
export function failureNotice(text: string): Notice {
  return state(always(userMessage(text)));
}

/** Short Chinese, without a path, a key, a long number or technical words. */
function isPlainSentence(text: string): boolean {
  return PLAIN_CHINESE.test(text) && text.length <= MAX_PLAIN_LENGTH && !TECHNICAL.test(text);
}

/** A bare number is an error's code, which tells the seller nothing. */
function isRefusal(text: string): boolean {
  return text !== GENERIC_FAILURE_MESSAGE && HAN.test(text) && isPlainSentence(text.replace(FILE_WORDS, ''));
}

export function safeFallbackMessage(text = ''): string {
  return isPlainSentence(text) ? text : GENERIC_FAILURE_MESSAGE;
}

export function isMembershipUnreachable(error: unknown): boolean {
  const text = messageText(error);
  const code = readStringField(error, 'code') || firstKnownCode(text);
  return code ? code === 'MEMBERSHIP_UNREACHABLE' : text.includes('暂时无法连接会员服务');
}

/** The property if it is a text; otherwise the empty text. */
export function readStringField(value: unknown, property: string): string {
  if (typeof value !== 'object' || value === null) return '';
  try {
    const field: unknown = Reflect.get(value, property);
    return typeof field === 'string' ? field : '';
  } catch {
    // A getter that throws counts as absent: showing a failure must not fail itself.
    return '';
  }
}

function messageText(error: unknown): string {
  return typeof error === 'string' ? error : readStringField(error, 'message');
}

function firstKnownCode(text: string): string {
  return text.match(CODE_TOKEN)?.find((token) => messageOfCode(token)) ?? '';
}

function isWrittenForUsers(text: string): boolean {
  const lists = [KNOWN_USER_MESSAGES, PASS_THROUGH_MESSAGES, SUPPORT_HINTED_MESSAGES];
  const patterns = [PDF_PAGE_REFUSAL, CHAT_VERDICT, TAKEN_TERMS];
  return lists.some((list) => list.has(text)) || patterns.some((pattern) => pattern.test(text));
}

function ticketImageMessage(text: string): string | undefined {
  const prefix = TICKET_IMAGE_PREFIX.exec(text)?.[0];
  return prefix && prefix + userMessage(text.slice(prefix.length));
}

// Translates one comment or reply with Qwen's text model. It keeps no state, never retries and never logs a text.
import type { Log } from '../../base/log.ts';
import { codedError } from '../../shared/errors.ts';
import { accountRefusalIn } from '../../shared/providers/account-refusal.ts';
import { CHAT_UNPAID } from '../../shared/public-chat/public-chat-status.ts';
import { plainLine } from '../../shared/text.ts';
import { asRecord } from '../../shared/values.ts';
import {
  exchangeError,
  exchangeJson,
  PUBLIC_CHAT_STOPPED,
  requestTimeoutMs,
  type ExchangeFailure,
  type JsonExchange,
  type JsonRequest,
} from '../json-exchange.ts';
import { resolveLanguage, type PublicChatLanguage } from './languages.ts';
import { assessPublicChatTranslationOutput } from './output-assessment.ts';
import { accessOf, type PublicChatTranslationConnection, type ResolverOptions } from './translation-connection.ts';

/**
 * Goes out with the request and is repeated in the result, also in one that needed no call.
 */
export const QWEN_PUBLIC_CHAT_TRANSLATION_MODEL = 'qwen-mt-flash';

/**
 * A missing `sourceLanguage` counts as `auto`. `signal` stops the work both while the key is read
 * and during the exchange.
 */
export interface PublicChatTranslationRequest {
  readonly text: string;
  readonly sourceLanguage?: string;
  readonly targetLanguage: string;
  readonly signal?: AbortSignal;
  readonly timeoutMs?: number;
}

/**
 * When `providerCall` is false, the text came back without a request, `latencyMs` is 0 and
 * `requestId` is empty.
 */
export interface PublicChatTranslation {
  readonly text: string;
  readonly sourceLanguage: string;
  readonly targetLanguage: string;
  readonly providerCall: boolean;
  readonly model: string;
  readonly latencyMs: number;
  readonly requestId: string;
}

export interface PublicChatTranslator {
  translate(request: PublicChatTranslationRequest): Promise<PublicChatTranslation>;
}

/**
 * The connection comes either from one call or from separate readers of the key and the config.
 * The presence of `getTranslationConnection` decides, so leave the property out to use the other
 * two.
 */
export type TranslatorOptions = Pick<JsonRequest, 'fetch' | 'timers'> & {
  readonly logger?: Log;
  readonly now?: () => number;
} & (
    | { readonly getTranslationConnection: () => Promise<PublicChatTranslationConnection> }
    | Pick<ResolverOptions, 'getCredentials' | 'getConfig'>
  );

/**
 * `status` enters the text of `other-status` alone, so null will do where another text is wanted.
 */
const failureTexts = (status: number | null): Record<ExchangeFailure, string> => ({
  cancelled: '公屏会话已停止，本次翻译已取消',
  'timed-out': '公屏翻译超时，请稍后重试',
  unreachable: '公屏翻译网络失败，请检查网络后重试',
  unauthorized: '公屏翻译鉴权失败，请重新保存千问 API Key',
  'too-many': '公屏翻译请求过多，请稍后再试',
  'other-status': `公屏翻译接口返回 HTTP ${status}`,
  'not-json': '公屏翻译接口没有返回有效结果',
});

/**
 * Carries the stop code, by which a caller can tell a stopped chat from a fault.
 */
const cancellation = () => codedError(PUBLIC_CHAT_STOPPED, failureTexts(null).cancelled);

/** Counts as a refused key, so the seller is told for as long as it lasts. */
const unpaid = () => exchangeError('unauthorized', CHAT_UNPAID);

/** A wrong workspace id has neither of the two statuses of a refused key. */
const wrongWorkspace = () => exchangeError('unauthorized', '公屏翻译鉴权失败，请核对千问 API Key 和业务空间 ID');

/** With a status of 429, any other quota is back in a minute. */
const UNPAID_BILL = /overdue|commodity|free allocated quota/i;

/**
 * The order of the checks matters. A 429 without one of the words of `UNPAID_BILL` stays
 * `too-many`, even if its refusal speaks of a quota; a 429 that says "free allocated quota" may
 * count as unpaid. A refused key under an unusual status then points to the workspace id, and what
 * is left gets the plain text of its failure.
 */
function failureOf(reply: Exclude<JsonExchange, { failure: null }>): Error {
  const { refusal = '' } = reply;
  const isLimit = reply.failure === 'too-many' && !UNPAID_BILL.test(refusal);
  const reason = accountRefusalIn(refusal);
  if (!isLimit && reason === 'quota') return unpaid();
  if (reply.failure === 'other-status' && reason === 'authentication') return wrongWorkspace();
  return exchangeError(reply.failure, failureTexts(reply.status)[reply.failure]);
}

/** Only a reply is written in Chinese: a Chinese comment needs no translation. */
const tooLong = ({ code }: PublicChatLanguage) =>
  new Error(code === 'zh' ? '回复翻译后太长，请缩短中文回复后重试' : '弹幕翻译后太长，请查看原文');

/**
 * Builds a frozen translator. Its requests share these options and nothing else, so they may
 * overlap.
 */
export function createQwenPublicChatTranslator(options: TranslatorOptions): PublicChatTranslator {
  const { fetch, timers, logger, now = Date.now } = options;
  const model = QWEN_PUBLIC_CHAT_TRANSLATION_MODEL;

  // Reads the key anew for each request that needs a call, so a changed account or key counts from
  // the next one. Errors from here are thrown without a log entry, because `fail` is not yet in
  // reach.
  async function readAccess(signal?: AbortSignal) {
    if (signal?.aborted) throw cancellation();
    const connection =
      'getTranslationConnection' in options
        ? await options.getTranslationConnection()
        : { credentials: await options.getCredentials(), config: options.getConfig() };
    // The signal may have fired while the key was being read; without this second check the text
    // would still go out.
    if (signal?.aborted) throw cancellation();
    return accessOf(connection);
  }

  // Cleans the text, settles both languages, reads the key, asks the model once and assesses the
  // answer. A fault rejects the promise, so a caller never gets a half-checked text.
  async function translate(request: PublicChatTranslationRequest): Promise<PublicChatTranslation> {
    const text = plainLine(request.text, 500);
    if (!text) throw new Error('需要翻译的内容为空');
    const source = resolveLanguage(request.sourceLanguage ?? 'auto', true);
    const target = resolveLanguage(request.targetLanguage);
    const languages = { sourceLanguage: source.code, targetLanguage: target.code };
    // Compares objects, not codes, so it relies on `resolveLanguage` returning the same object for
    // the same language. It stands before the key is read, so such a text passes without a saved
    // key.
    if (source === target) return { text, ...languages, providerCall: false, model, latencyMs: 0, requestId: '' };

    const { endpoint, apiKey } = await readAccess(request.signal);
    // Taken after the key was read, so the latency covers the exchange and the checks of the
    // answer.
    const startedAt = now();
    const reply = await exchangeJson(endpoint, {
      fetch,
      timers,
      signal: request.signal,
      timeoutMs: requestTimeoutMs(request.timeoutMs),
      headers: { Authorization: `Bearer ${apiKey}` },
      json: {
        model,
        messages: [{ role: 'user', content: text }],
        translation_options: { source_lang: source.qwenName, target_lang: target.qwenName },
        max_tokens: 256,
        temperature: 0,
      },
    });

    // Holds the length of the text and not the text, since it goes into the log.
    const about = { ...languages, inputLength: text.length };
    // A function declaration with the written return type `never` lets the compiler narrow `reply`
    // after a call. An arrow function without a type annotation on its constant would lose that.
    function fail(error: Error, reason = error.message): never {
      logger?.('public_chat.translation_failed', { ...about, reason, automaticRetry: false });
      throw error;
    }
    if (reply.failure === 'cancelled') fail(cancellation());
    // From here on, `reply.json` is known to exist.
    if (reply.failure !== null) fail(failureOf(reply));
    const { choices } = reply.json;
    // An answer without choices leaves `message` undefined; the assessment below then refuses it
    // as `empty-output`.
    const { finish_reason, message } = asRecord(Array.isArray(choices) ? choices[0] : undefined);
    // It was cut off, and must not go out as if it were whole.
    if (finish_reason === 'length') fail(tooLong(source));
    const output = assessPublicChatTranslationOutput(asRecord(message).content);
    // The seller sees one text for every refusal, while the log gets the exact code as its reason.
    if (!output.ok)
      fail(codedError(output.code, '公屏翻译接口返回了疑似控制指令或包装内容，已拒绝进入回复链'), output.code);

    // The clock may be set back during the request, and a negative latency would make no sense.
    const latencyMs = Math.max(0, now() - startedAt);
    logger?.('public_chat.translation_completed', { ...about, outputLength: output.text.length, latencyMs, model });
    return {
      text: output.text,
      ...languages,
      providerCall: true,
      model,
      latencyMs,
      requestId: plainLine(reply.json.id, 200),
    };
  }

  return Object.freeze({ translate });
}

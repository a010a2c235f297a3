// Posts one reply to the room as the seller. It never retries: a send whose answer was lost may have been posted.
import type { Log } from '../../base/log.ts';
import { codedError } from '../../shared/errors.ts';
import type { ReplyDelivery } from '../../shared/public-chat/public-chat-replies.ts';
import { characterLength, plainLine } from '../../shared/text.ts';
import {
  exchangeError,
  exchangeJson,
  PUBLIC_CHAT_STOPPED,
  requestTimeoutMs,
  type ExchangeFailure,
  type JsonExchange,
  type JsonRequest,
} from '../json-exchange.ts';
import { bareChannel, VODIVEZI_SEND_URL, withQuery } from './relay-addresses.ts';
import { observeTransport } from './send-diagnostics.ts';
import { validateVodIveziCredentials } from './vodivezi-credentials.ts';

const MAX_REPLY_CHARACTERS = 150;

export const isTooLongToPost = (text: string) => characterLength(text) > MAX_REPLY_CHARACTERS;

export interface SendOptions extends Pick<JsonRequest, 'fetch' | 'signal' | 'timers'> {
  readonly credentials: unknown;
  readonly channel: string;
  readonly text: string;
  readonly timeoutMs?: number;
  readonly logger?: Log;
}

/**
 * Only 'other-status' uses the status, which is why `cancelledSend` can pass null.
 */
const failureTexts = (status: number | null): Record<ExchangeFailure, string> => ({
  cancelled: '公屏会话已停止，本次发送已取消',
  'timed-out': '公屏发送超时，本次不会自动重试，以免重复发言',
  unreachable: '公屏发送网络失败，本次不会自动重试，以免重复发言',
  unauthorized: '公屏发送鉴权失败，请重新登录并更新凭证',
  'too-many': '公屏发送过于频繁，已停止本次回复',
  'other-status': `公屏发送接口返回 HTTP ${status}`,
  'not-json': '公屏发送接口没有返回有效结果',
});

export const cancelledSend = () => codedError(PUBLIC_CHAT_STOPPED, failureTexts(null).cancelled);

function progressOf(reply: JsonExchange) {
  const { status, failure } = reply;
  if (failure === null && reply.json.delivered === true) return { phase: 'completed', outcome: 'confirmed' };
  // Without a status no headers came. Below 300 the trouble lay in the body, otherwise in the
  // status itself. A 200 whose body lacks `delivered: true` is thus logged as reading_body and
  // failed, a 429 as response_headers.
  const phase = status === null ? 'awaiting_headers' : status < 300 ? 'reading_body' : 'response_headers';
  return { phase, outcome: failure === 'cancelled' ? 'cancelled' : failure === 'timed-out' ? 'timed_out' : 'failed' };
}

/**
 * Refuses bad input before anything goes out, posts once, logs how that went, and only then
 * throws. A failed exchange therefore leaves a diagnostic too, while refused input leaves none.
 */
export async function sendVodIveziReply(options: SendOptions): Promise<ReplyDelivery> {
  const { fetch, signal, timers, logger } = options;
  const { apiKey, sessionCookie } = validateVodIveziCredentials(options.credentials);
  const channel = bareChannel(options.channel);
  // Cut well above the limit of 150, so that a long reply is refused below instead of being posted
  // without its end: 200 letters stay 200 here and then throw.
  const text = plainLine(options.text, 500);
  if (!channel) throw new Error('TikTok 主播账号为空');
  if (!text) throw new Error('公屏回复内容为空');
  if (isTooLongToPost(text)) throw new Error('公屏回复超过 150 个字符，请缩短后重新翻译');

  const timeoutMs = requestTimeoutMs(options.timeoutMs);
  const request = {
    fetch,
    signal,
    timers,
    timeoutMs,
    headers: { 'x-cookie-header': sessionCookie },
    json: { channel, text },
  };
  // This clock is monotonic, so a change of the system time cannot distort the elapsed time.
  const startedAt = performance.now();
  const { result: reply, transport } = await observeTransport(() =>
    exchangeJson(withQuery(VODIVEZI_SEND_URL, { apiKey }), request),
  );
  // `externalAborted` reads the signal after the exchange, so it may be true although the failure
  // has another cause.
  logger?.('public_chat.send_diagnostic', {
    ...progressOf(reply),
    httpStatus: reply.status,
    elapsedMs: Math.round(performance.now() - startedAt),
    timeoutMs,
    timeoutFired: reply.failure === 'timed-out',
    externalAborted: signal?.aborted ?? false,
    automaticRetry: false,
    transport,
  });

  if (reply.failure === 'cancelled') throw cancelledSend();
  if (reply.failure !== null) throw exchangeError(reply.failure, failureTexts(reply.status)[reply.failure]);
  const { json } = reply;
  // An exchange without a failure proves no post. Only the boolean true counts as delivered; the
  // string 'true' would throw here.
  if (json.delivered !== true) throw new Error('第三方接口未确认消息真实出现在公屏');
  return {
    delivered: true,
    messageId: plainLine(json.msg_id ?? json.messageId, 200),
    confirmedVia: plainLine(json.confirmed_via, 80),
  };
}

// Asks the relay for a key's plan and quota, and says what they allow.
import type { PreflightCheck } from '../../shared/public-chat/public-chat-status.ts';
import { plainString } from '../../shared/text.ts';
import { asRecord, isPlainRecord, type PlainRecord } from '../../shared/values.ts';
import { exchangeJson, type ExchangeFailure, type JsonRequest } from '../json-exchange.ts';
import { VODIVEZI_RATE_LIMITS_URL, withQuery } from './relay-addresses.ts';

const TIMEOUT_MS = 10_000;

export const RELAY_CHECK_FAILED = 'VodIvezi 授权与额度检查失败，请检查网络或凭据';
const GAVE_UP = 'VodIvezi 开播前检查已超时或取消';

/**
 * The record type demands a text for each kind of failure. The texts are fixed, so the address
 * with the key in its query does not get into a message.
 */
const FAILURE_TEXTS: Record<ExchangeFailure, string> = {
  cancelled: GAVE_UP,
  'timed-out': GAVE_UP,
  unreachable: RELAY_CHECK_FAILED,
  unauthorized: 'VodIvezi 授权检查失败，请核对 API Key',
  'too-many': 'VodIvezi 当前额度或频率受限',
  'other-status': 'VodIvezi 授权与额度接口暂不可用',
  'not-json': RELAY_CHECK_FAILED,
};

export interface RelayChecks {
  readonly transport: PreflightCheck;
  /** Missing when the plan is not known. */
  readonly replyPermission?: PreflightCheck;
}

export const failedCheck = (message: string): PreflightCheck => ({ status: 'failed', message });

/**
 * `Number.isFinite` converts nothing, so '5' and null are no figures. Zero is one, which keeps a
 * quota that is used up apart from one that was not reported.
 */
const isFigure = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0;

function judgeQuota({ api, websocket }: PlainRecord): PreflightCheck {
  const { remaining } = asRecord(api);
  const { limit, current } = asRecord(websocket);
  if (!isFigure(remaining) || !isFigure(limit) || !isFigure(current))
    return { status: 'unknown', message: 'VodIvezi 授权有效，但未返回可核验的完整额度' };
  // Another connection needs a free place: with a limit of 1, a current count of 0 passes and 1
  // fails.
  return remaining > 0 && current < limit
    ? { status: 'pass', message: 'VodIvezi 授权有效，当前 API 和公屏连接额度可用；尚未连接直播间' }
    : failedCheck('VodIvezi 当前 API 或公屏连接额度已用尽');
}

/** Never "pass": only a real send shows whether the TikTok login may post. */
function judgePlan(tier: string): PreflightCheck {
  // Expects lower case, which `checkRateLimits` sees to. An unknown or missing tier ends as
  // "unknown", not as a failure.
  if (['free', 'sandbox'].includes(tier))
    return failedCheck('当前 VodIvezi 套餐不支持发送公屏回复，官方要求 Basic 或以上');
  return ['basic', 'pro', 'ultra'].includes(tier)
    ? { status: 'unknown', message: '当前套餐满足 Basic 或以上；TikTok 登录凭证及实际发言权限待现场验证' }
    : { status: 'unknown', message: '未识别到可核验的发送套餐；实际发言权限仍未验证' };
}

/**
 * Both verdicts come from one reply. When the exchange or its body fails, only a failed transport
 * check is returned, and the reply permission stays out.
 */
export async function checkRateLimits(
  apiKey: string,
  request: Pick<JsonRequest, 'fetch' | 'signal' | 'timers'>,
): Promise<RelayChecks> {
  const reply = await exchangeJson(withQuery(VODIVEZI_RATE_LIMITS_URL, { apiKey }), {
    ...request,
    timeoutMs: TIMEOUT_MS,
  });
  if (reply.failure !== null) return { transport: failedCheck(FAILURE_TEXTS[reply.failure]) };
  const { status_code: code, data } = reply.json;
  // A successful HTTP status is not enough: the body needs the number 0 as its code, and a string
  // '0' is refused.
  if (code !== 0 || !isPlainRecord(data)) return { transport: failedCheck('VodIvezi 未返回有效的授权与额度结果') };
  return { transport: judgeQuota(data), replyPermission: judgePlan(plainString(data.tier).toLowerCase()) };
}

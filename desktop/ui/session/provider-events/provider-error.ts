// Reduces a provider's error to codes, a category and a length: its message might repeat a key or a sentence.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { accountRefusalIn, type AccountRefusal } from '../../../src/shared/providers/account-refusal.ts';
import type { ProviderId } from '../../../src/shared/providers/provider-types.ts';
import { qwenProtocolLooksSensitive, qwenSafeProviderErrorCode } from '../../../src/shared/providers/qwen-frames.ts';
import { isSha256 } from '../../../src/shared/sha256.ts';
import { asRecord, textOf, type PlainRecord } from '../../../src/shared/values.ts';
import type { ProviderErrorMetadata } from './provider-event.ts';

/** Stands for a code or a type that is missing or unsafe. */
export const UNKNOWN_ERROR_CODE = 'provider-error';
export const SAFE_ERROR_CODE = /^[\w.:-]{1,80}$/;
const MAX_DETAIL_LENGTH = 1_000_000;
/**
 * Says that the session asks for something that the provider does not have, such as a voice or a language. The two numbers
 * are Volcengine's.
 */
const REFUSED_SETTING =
  /(?:invalid|bad|unsupported).?(?:value|param|request|operation|voice|language)|not supported|不支持|参数(?:错误|无效)|\b45000(?:001|151)\b/i;

/** The first row wins whose message pattern, or else whose pattern of the parameter, matches. */
const CATEGORIES: readonly (readonly [category: string, message: RegExp, param?: RegExp])[] = [
  ['authentication', /auth|forbidden|credential|api.?key|401|403|鉴权|密钥/],
  ['rate-limit', /rate.?limit|quota|too many|429|限流|配额/],
  ['entitlement', /entitle|permission|not.?enabled|resource|开通|权限/],
  ['audio-input', /audio|pcm|sample.?rate|音频|采样/, /^input_audio_buffer/],
  ['language', /language|locale|语言/, /language/],
  ['configuration', /config|invalid|param|session\.|参数|配置/, /./],
  ['provider-internal', /internal|server|common.?error|服务器|内部/],
  ['network', /network|socket|connection|timeout|网络|连接|超时/],
];

function categoryOf(message: string, param = ''): string {
  const lowerCased = message.toLowerCase();
  return (
    CATEGORIES.find(([, inMessage, inParam]) => inMessage.test(lowerCased) || inParam?.test(param))?.[0] ?? 'unknown'
  );
}

export function providerErrorMetadata(provider: ProviderId, record: PlainRecord): ProviderErrorMetadata {
  const error = asRecord(record.error);
  const kept = (value: unknown, form: RegExp) => {
    const text = textOf(value).trim();
    return form.test(text) && !(provider === 'qwen' && qwenProtocolLooksSensitive(text)) ? text : undefined;
  };
  const code = textOf(
    error.code ?? record.code ?? record.status_code ?? record.statusCode ?? UNKNOWN_ERROR_CODE,
  ).trim();
  const qwenCode = () => (isSha256(code) ? code : qwenSafeProviderErrorCode(code));
  const param = kept(error.param ?? record.param, /^[\w.:[\]-]{1,160}$/);
  const message = textOf(error.message ?? record.message);
  const accountRefusal = accountRefusalIn(`${code} ${message}`);
  return {
    providerErrorCode: provider === 'qwen' ? qwenCode() : (kept(code, SAFE_ERROR_CODE) ?? UNKNOWN_ERROR_CODE),
    providerErrorType: kept(error.type, SAFE_ERROR_CODE) ?? UNKNOWN_ERROR_CODE,
    providerErrorParam: param,
    providerErrorCategory: categoryOf(message, param),
    providerErrorDetailLength: Math.min(message.length, MAX_DETAIL_LENGTH),
    accountRefusal,
    refusesSettings: !accountRefusal && REFUSED_SETTING.test(`${code} ${message}`),
    providerTraceId: kept(error.trace_id ?? record.trace_id ?? record.traceId, /^[\w.:-]{1,160}$/),
  };
}

/** On the platform route the account is not the seller's, and nothing that the seller could change. */
export function ownAccountRefusal(
  { apiSource }: Pick<Settings, 'apiSource'>,
  refusal: AccountRefusal | null = null,
): AccountRefusal | null {
  return apiSource === 'platform' ? null : refusal;
}

/**
 * What support reads has to agree with what the seller reads: an unpaid account is refused with the status 403, as a wrong
 * key is.
 */
function reportedCategory({ providerErrorCategory = 'unknown', accountRefusal }: ProviderErrorMetadata): string {
  return providerErrorCategory === 'rate-limit' ? providerErrorCategory : (accountRefusal ?? providerErrorCategory);
}

/** The metadata as the runtime events carry it, with a value in every field. */
export function errorEventFields(error: ProviderErrorMetadata) {
  return {
    providerErrorCode: error.providerErrorCode ?? UNKNOWN_ERROR_CODE,
    providerErrorType: error.providerErrorType ?? UNKNOWN_ERROR_CODE,
    providerErrorParam: error.providerErrorParam ?? null,
    providerErrorCategory: reportedCategory(error),
    providerErrorDetailLength: error.providerErrorDetailLength ?? 0,
    providerRequestIdHash: error.providerRequestIdHash ?? null,
    providerErrorMessageHash: error.providerErrorMessageHash ?? null,
    providerErrorEnvelope: error.providerErrorEnvelope ?? null,
  };
}

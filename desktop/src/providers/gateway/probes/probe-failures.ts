// Why a probe failed, as one of ten categories. The provider's text selects the category and is never passed on.
import { accountRefusalIn } from '../../../shared/providers/account-refusal.ts';
import type { ProbeFailureCode } from '../../../shared/providers/provider-probe.ts';
import type { EndpointPurpose, ProviderId } from '../../../shared/providers/provider-types.ts';
import {
  classifyQwenServerFrame,
  type QwenLegacyErrorCategory,
  type QwenLegacyErrorMetadata,
} from '../../../shared/providers/qwen-frames.ts';
import { asRecord, type PlainRecord } from '../../../shared/values.ts';
import { safeError } from '../safe-error.ts';

/**
 * Says which provider and which of its two services was probed. The same text can mean different
 * things for different phases, so it travels with each classification.
 */
export interface ProbePhase {
  readonly provider: ProviderId;
  readonly phase: EndpointPurpose;
}

interface ProbeErrorOptions extends ProbePhase {
  readonly code: ProbeFailureCode;
  readonly retryable?: boolean;
  readonly legacyError?: QwenLegacyErrorMetadata;
}

/** For an old-style Qwen error, the six fields of `legacyError` are also copied onto this error. */
export class ProviderProbeError extends Error {
  override readonly name = 'ProviderProbeError';
  readonly code: ProbeFailureCode;
  readonly provider: ProviderId;
  readonly phase: EndpointPurpose;
  /** A later try may succeed with nothing changed. */
  readonly retryable: boolean;
  /**
   * This and the next field start as false and are set together by markProbeFailureObservation;
   * readonly binds only the type checker.
   */
  readonly providerResponseObserved: boolean = false;
  readonly actualProviderCall: boolean = false;
  /**
   * Kept apart from the copied fields so that logDetail can spread exactly the provider's
   * metadata.
   */
  readonly #legacyError: QwenLegacyErrorMetadata | undefined;

  constructor(message: string, { code, provider, phase, retryable = false, legacyError }: ProbeErrorOptions) {
    super(message);
    this.code = code;
    this.provider = provider;
    this.phase = phase;
    this.retryable = retryable;
    this.#legacyError = legacyError;
    // Runs after the field initialisers, which would otherwise overwrite the copies. Without a
    // legacy error, Object.assign skips the undefined source.
    Object.assign(this, legacyError);
  }

  /**
   * Holds the message of the category, not the provider's own text, apart from the legacy
   * metadata.
   */
  get logDetail(): PlainRecord {
    const { phase, code: failureClass, retryable, message } = this;
    return { outcome: 'failed', phase, failureClass, retryable, message, ...this.#legacyError };
  }
}

interface Category {
  readonly code: ProbeFailureCode;
  readonly message: string;
  readonly retryable?: true;
}

/**
 * categoryOf compares with this very object. The rate-limit row spreads it into a new, retryable
 * one, which does not count as equal there.
 */
const QUOTA = { code: 'quota-or-rate-limit', message: '配额或限流失败' } as const;
const AUTHENTICATION = { code: 'authentication', message: '鉴权失败' } as const;
const UNKNOWN: Category = { code: 'unknown', message: '接口检查失败' };
/**
 * More precise than the general authentication message, which a text containing 403 would
 * otherwise select.
 */
const SEED_TTS_FORBIDDEN: Category = {
  code: 'entitlement-or-resource',
  message: '火山发声接口拒绝访问（HTTP 403），请检查 API Key 的语音合成授权与资源开通状态',
};

/** The first row that matches the lower-cased text applies. */
const categories: readonly (readonly [RegExp, Category])[] = [
  // The note on a refusal that looks like one of the key, but for which another key would not help.
  [/(?<!429) \(quota\)$/, QUOTA],
  [/credential|(?:api|access|app).?key|app.?id|auth|forbidden|401|403|鉴权|密钥|凭证/s, AUTHENTICATION],
  [/429|rate.?limit|限流|请求过多/s, { ...QUOTA, retryable: true }],
  [/quota|balance|insufficient|配额|余额/, QUOTA],
  [
    /entitle|permission|resource|service.?not.?open|not.?enabled|开通|权限|资源/s,
    { code: 'entitlement-or-resource', message: '服务开通或资源权限失败' },
  ],
  [/speaker|voice|音色/, { code: 'voice', message: '音色不可用' }],
  [/timeout|timed out|超时/, { code: 'timeout', message: '接口检查超时', retryable: true }],
  [
    /dns|network|socket|handshake|econn|enotfound|closed unexpectedly|网络|连接/,
    { code: 'network', message: '网络连接失败', retryable: true },
  ],
  [/no pcm|no audio|empty audio|空音频|没有.*音频/s, { code: 'empty-audio', message: '接口未返回可验收音频' }],
  [/protocol|frame|event|unexpected|invalid|协议|帧|事件/, { code: 'protocol', message: '接口协议响应异常' }],
  [/config|address|endpoint|url|language|配置|地址|目标语言/, { code: 'configuration', message: '接口配置不完整' }],
];

/**
 * The table decides first, then the account refusal, then UNKNOWN. A text ending in '403 (quota)'
 * meets the first row and is a quota failure, although 403 alone would mean authentication. One
 * ending in '429 (quota)' is kept out of that row by the lookbehind and, unless it mentions a key
 * or the like, becomes a retryable rate limit.
 */
function categoryOf(error: unknown, { provider, phase }: ProbePhase): Category {
  // The patterns are written in lower case and have no i flag, so the text must be lowered before
  // matching.
  const text = safeError(error, '厂商接口检查失败').toLowerCase();
  const refusal = accountRefusalIn(text);
  const otherwise = refusal ? { quota: QUOTA, authentication: AUTHENTICATION }[refusal] : UNKNOWN;
  const category = categories.find(([pattern]) => pattern.test(text))?.[1] ?? otherwise;
  const isForbidden = provider === 'volcengine' && phase === 'tts' && asRecord(error).httpStatus === 403;
  // An exhausted quota keeps its category even on a 403, since checking the key's authorisation
  // would not help.
  return isForbidden && category !== QUOTA ? SEED_TTS_FORBIDDEN : category;
}

export const wasObserved = (error: unknown) => asRecord(error).providerResponseObserved === true;

/** Returns the same error object, so that fields such as its HTTP status are kept. */
export function markProbeFailureObservation(error: unknown, observed: boolean): Error {
  // Anything thrown that is not an Error is replaced by a general one, and its content is lost.
  const failure = error instanceof Error ? error : new Error('供应商接口检查失败');
  return Object.assign(failure, { providerResponseObserved: observed, actualProviderCall: observed });
}

/**
 * An error that is already classified comes back untouched, so layers may call this repeatedly
 * without losing the first verdict.
 */
export function classifyProviderProbeFailure(error: unknown, context: ProbePhase): ProviderProbeError {
  if (error instanceof ProviderProbeError) return error;
  const { message, ...category } = categoryOf(error, context);
  const failure = new ProviderProbeError(message, { ...context, ...category });
  // The new error starts with both flags false, so what was observed has to be carried over from
  // the original.
  markProbeFailureObservation(failure, wasObserved(error));
  return failure;
}

/**
 * Four categories share 'configuration' because the user settles them in the settings. The Record
 * type demands an entry for each category, so a new one cannot be forgotten.
 */
const legacyCodes: Record<QwenLegacyErrorCategory, ProbeFailureCode> = {
  auth: 'authentication',
  quota: 'quota-or-rate-limit',
  model: 'configuration',
  parameter: 'configuration',
  workspace: 'configuration',
  region: 'configuration',
  other: 'protocol',
};

/**
 * Needs no text matching, as the metadata already names the category. The result is never marked
 * retryable, not even for quota.
 */
export function qwenLegacyProbeError(legacyError: QwenLegacyErrorMetadata, phase: EndpointPurpose): ProviderProbeError {
  const code = legacyCodes[legacyError.providerErrorCategory];
  return new ProviderProbeError('千问接口返回厂商错误', { code, provider: 'qwen', phase, legacyError });
}

/**
 * Returns a failure instead of throwing it, so the caller must test for ProviderProbeError before
 * reading type and record.
 */
export function classifyQwenProbeFrame(
  frame: unknown,
  phase: EndpointPurpose,
): ProviderProbeError | { readonly type: string; readonly record: PlainRecord } {
  const context = { provider: 'qwen', phase } as const;
  const verdict = classifyQwenServerFrame(frame);
  if (verdict.kind === 'invalid')
    return new ProviderProbeError('千问接口协议响应异常', { ...context, code: 'protocol' });
  // The remaining kinds are old-style errors, which carry metadata in place of an event.
  if (verdict.kind !== 'event') return qwenLegacyProbeError(verdict.metadata, phase);
  const { type, record } = verdict;
  // Failure events are recognised by '.failed' anywhere in the type, as in 'response.failed',
  // besides the plain 'error'.
  if (type !== 'error' && !type.includes('.failed')) return { type, record };
  // The nested message is preferred to the top-level one, and values that are not strings are
  // passed over. The text only picks the category: one that reads 'rate limit' leads to a
  // retryable quota-or-rate-limit.
  const detail = [asRecord(record.error).message, record.message].find((text) => typeof text === 'string');
  return classifyProviderProbeFailure(detail ?? '千问接口返回错误', context);
}

// Classifies a parsed frame from Qwen: an event, an old-style error (kept as hashes, never as text), or invalid.
import { isSha256, sha256 } from '../sha256.ts';
import { asRecord, isCount, isOneOf, isPlainRecord, textOf, type PlainRecord } from '../values.ts';

/**
 * Picks one path by whether a frame has its own `type` key. Without it, only an object of exactly
 * three string fields counts as an old-style error. With it, the type is validated first, then the
 * frame is compared with the normalized error shape, and whatever remains is an event. Both error
 * paths yield the same frozen metadata, so a consumer can treat them alike. Nothing is remembered
 * between frames.
 */
export const LEGACY_ERROR_TYPE = 'qwen-legacy-error';
const LEGACY_ERROR_ENVELOPE = 'qwen-legacy-error-v1';

/** Said by the provider's check of contents, which names no sentence. */
export const REFUSED_CONTENT_CODE = 'data_inspection_failed';
/**
 * Each `.?` allows one separator or none, so "DataInspectionFailed" and "data_inspection_failed"
 * both match.
 */
const REFUSED_CONTENT =
  /data.?inspection.?failed|inappropriate content|ip.?infringement|faq.?rule.?blocked|custom.?role.?blocked/i;
export const refusesQwenContent = (text: string) => REFUSED_CONTENT.test(text);

/** Said when a minute of sound held no speech that could be recognised. It ends the session. */
export const NO_SPEECH_CODE = 'no_semantic_result';
const NO_SPEECH = /no.?semantic.?result/i;
export const reportsNoSpeech = (text: string) => NO_SPEECH.test(text);

/** In the order in which they are tried. */
const categoryRules = [
  [
    'auth',
    /auth|unauthor|forbidden|credential|api.?key|access.?key|access.?token|bearer|signature|401|403|鉴权|密钥|凭证/,
  ],
  ['quota', /quota|rate.?limit|too many|balance|insufficient|429|限流|配额|余额/],
  ['model', /model|deployment|模型/],
  ['parameter', /parameter|param|invalid.?request|bad.?request|validation|unsupported|format|400|422|参数|格式/],
  ['workspace', /workspace|tenant|project|工作空间|租户|项目/],
  ['region', /region|endpoint|location|地域|区域/],
] as const;
export type QwenLegacyErrorCategory = (typeof categoryRules)[number][0] | 'other';
/**
 * Derived from the rules, so a category added there is also accepted in normalized frames.
 */
const categories: readonly QwenLegacyErrorCategory[] = [...categoryRules.map(([category]) => category), 'other'];

export type QwenLegacyErrorMetadata = {
  readonly providerErrorCode: string;
  readonly providerRequestIdHash: string;
  readonly providerErrorMessageHash: string;
  readonly providerErrorCategory: QwenLegacyErrorCategory;
  readonly providerErrorDetailLength: number;
  readonly providerErrorEnvelope: typeof LEGACY_ERROR_ENVELOPE;
};

export type QwenFrameClassification =
  | { readonly kind: 'invalid'; readonly reason: 'non-object' | 'invalid-discriminator' | 'missing-discriminator' }
  | { readonly kind: 'event'; readonly type: string; readonly record: PlainRecord; readonly discriminator: 'type' }
  | {
      readonly kind: 'legacy_provider_error' | 'normalized_legacy_provider_error';
      readonly rawType: 'legacy.error';
      readonly metadata: QwenLegacyErrorMetadata;
    };

/**
 * Not anchored, so a match inside a longer word counts too: "task_not_found" contains "sk_" and
 * eight allowed characters, and is therefore hashed as a code.
 */
const KEY_LIKE = /[spar]k[._-][a-z0-9._-]{8}/i;
const WORKSPACE_LIKE = /(?:ws|workspace)[._-][a-z0-9][a-z0-9._-]{5}/i;

export function qwenProtocolLooksSensitive(value: unknown): boolean {
  const text = textOf(value);
  return KEY_LIKE.test(text) || WORKSPACE_LIKE.test(text);
}

/** Returns the value if it has the format of a code, else its hash: a provider might echo a key there. */
export function qwenSafeProviderErrorCode(value: unknown): string {
  // The format needs at least one character, so an empty code is hashed as well.
  const code = textOf(value);
  return /^[\w.-]{1,80}$/.test(code) && !qwenProtocolLooksSensitive(code) ? code : sha256(code);
}

/** The trimmed type when it has 1 to 160 characters and no control character, else empty. */
function validEventType(value: unknown): string {
  // Trimming comes before the check for control characters, so a line break at either end is
  // dropped while one in the middle rejects the type.
  const type = typeof value === 'string' ? value.trim() : '';
  return type.length <= 160 && !/[\u0000-\u001f\u007f]/.test(type) ? type : '';
}

function categoryOf(text: string): QwenLegacyErrorCategory | undefined {
  // The patterns have no `i` flag and are written in lower case, so the text must be lowered
  // first. The first matching rule wins: "model access 403" is 'auth', not 'model'.
  const lowerCase = text.toLowerCase();
  return categoryRules.find(([, pattern]) => pattern.test(lowerCase))?.[0];
}

/**
 * The message is consulted only if the code matches no rule: "InvalidParameter" with "model not
 * found" gives 'parameter'.
 */
const legacyErrorCategory = (code: string, message: string) => categoryOf(code) ?? categoryOf(message) ?? 'other';
/**
 * `sortedKeys` must itself be in sorted order, or no record can match. An extra or missing key
 * fails.
 */
const hasExactly = (record: PlainRecord, sortedKeys: string) => Object.keys(record).sort().join() === sortedKeys;

function legacyErrorMetadata(frame: PlainRecord): QwenLegacyErrorMetadata | null {
  const { code, message, request_id } = frame;
  if (!hasExactly(frame, 'code,message,request_id')) return null;
  if (typeof code !== 'string' || typeof message !== 'string' || typeof request_id !== 'string') return null;
  // Code and message are tested together, so the phrase in either one is enough. It then overrides
  // both the code and the category: "InvalidParameter" with "no semantic result" is stored as
  // NO_SPEECH_CODE and 'other'.
  const heardNothing = reportsNoSpeech(`${code} ${message}`);
  return Object.freeze({
    providerErrorCode: heardNothing ? NO_SPEECH_CODE : qwenSafeProviderErrorCode(code),
    providerRequestIdHash: sha256(request_id),
    providerErrorMessageHash: sha256(message),
    providerErrorCategory: heardNothing ? 'other' : legacyErrorCategory(code, message),
    providerErrorDetailLength: message.length,
    providerErrorEnvelope: LEGACY_ERROR_ENVELOPE,
  });
}

/** Returns the metadata if the frame is exactly the relay's normalized form of an old-style error. */
function normalizedLegacyErrorMetadata(frame: PlainRecord): QwenLegacyErrorMetadata | null {
  const error = asRecord(frame.error);
  const { category, code, detail_length, message_hash, request_id_hash } = error;
  // A near miss is not invalid: null here lets the caller pass the frame on as an ordinary 'error'
  // event. The code must be one that qwenSafeProviderErrorCode would leave unchanged, or already a
  // hash, so a key-like code is not taken over as it stands.
  const isNormalized =
    frame.type === 'error' &&
    hasExactly(frame, 'error,type') &&
    hasExactly(error, 'category,code,detail_length,envelope,message_hash,request_id_hash,type') &&
    error.type === LEGACY_ERROR_TYPE &&
    error.envelope === LEGACY_ERROR_ENVELOPE &&
    typeof code === 'string' &&
    (code === qwenSafeProviderErrorCode(code) || isSha256(code)) &&
    isSha256(request_id_hash) &&
    isSha256(message_hash) &&
    isOneOf(category, categories) &&
    isCount(detail_length);
  if (!isNormalized) return null;
  return Object.freeze({
    providerErrorCode: code,
    providerRequestIdHash: request_id_hash,
    providerErrorMessageHash: message_hash,
    providerErrorCategory: category,
    providerErrorDetailLength: detail_length,
    providerErrorEnvelope: LEGACY_ERROR_ENVELOPE,
  });
}

function isOrdinaryObject(value: unknown): value is PlainRecord {
  // Accepts what JSON.parse produces and objects without a prototype; class instances are refused.
  return isPlainRecord(value) && isOneOf(Object.getPrototypeOf(value), [Object.prototype, null]);
}

export function classifyQwenServerFrame(frame: unknown): QwenFrameClassification {
  if (!isOrdinaryObject(frame)) return { kind: 'invalid', reason: 'non-object' };
  // Looks at the key, not its value: `type: undefined` is an 'invalid-discriminator', and such a
  // frame is never tried as an old-style error.
  if (!Object.hasOwn(frame, 'type')) {
    const metadata = legacyErrorMetadata(frame);
    if (metadata) return { kind: 'legacy_provider_error', rawType: 'legacy.error', metadata };
    return { kind: 'invalid', reason: 'missing-discriminator' };
  }
  const type = validEventType(frame.type);
  if (!type) return { kind: 'invalid', reason: 'invalid-discriminator' };
  // Must come before the event result, since 'error' is a valid event type and would otherwise
  // hide the metadata.
  const metadata = normalizedLegacyErrorMetadata(frame);
  if (metadata) return { kind: 'normalized_legacy_provider_error', rawType: 'legacy.error', metadata };
  // `type` is trimmed but `record.type` is not, so compare against `type`.
  return { kind: 'event', type, record: frame, discriminator: 'type' };
}

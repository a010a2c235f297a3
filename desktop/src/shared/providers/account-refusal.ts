// Tells from a provider's own words whether it refuses the account itself, which only its owner can change. The numbers
// of eight digits are Volcengine's codes.
import { refusesQwenContent, reportsNoSpeech, type QwenLegacyErrorMetadata } from './qwen-frames.ts';

const SERVICE_IN_TROUBLE =
  /internal.?(?:server.?)?error|service.?unavailable|system capacity|model.?serving.?error|\b55000031\b/i;
/** "Too many unsupported characters", and its kin. */
const UNREADABLE_TEXT = /unsupported.?char/i;

/** The first that matches counts: a used-up quota often comes with the status 403 as well. */
const REASONS = [
  [
    'quota',
    /quota|throttl|rate.?limit|burst.?rate|limit.?requests|exceeded your current|too many|\b429\b|arrear|overdue|good standing|\bbalance\b|insufficient|free.?tier|commodity|限流|配额|余额|欠费/i,
  ],
  [
    'authentication',
    /auth|forbidden|credential|api.?key|\b40[13]\b|鉴权|密钥|access.?denied|purchased|not granted|grant not found|\b(?:model|workspace)\b.*(?:denied|not exist|not (?:be )?found)|(?:model|workspace).?not.?(?:found|supported)|illegal.?endpoint|endpoint is invalid|\b450000[13]0\b/i,
  ],
] as const;

export const ACCOUNT_REFUSALS = REASONS.map(([name]) => name);

/** A page gets only this name of the provider's text, as in "403 (quota)", and has to recognize it again. */
export type AccountRefusal = (typeof REASONS)[number][0];

/** The reason stands at the head. In a megabyte of the one word "model", the patterns would search for minutes. */
const LONGEST_REASON = 4096;

export function accountRefusalIn(answer: string): AccountRefusal | null {
  const text = answer.slice(0, LONGEST_REASON);
  // A service in trouble, or one that minds what was said or heard nothing, may use any word or number. The account is not
  // to blame for that.
  const isOther = SERVICE_IN_TROUBLE.test(text) || UNREADABLE_TEXT.test(text);
  if (isOther || refusesQwenContent(text) || reportsNoSpeech(text)) return null;
  return REASONS.find(([, words]) => words.test(text))?.[0] ?? null;
}

/** For an error in Qwen's old form, of which the text itself is not kept. A code that names the workspace is only a hash. */
export function legacyAccountRefusal(error: QwenLegacyErrorMetadata): AccountRefusal | null {
  const { providerErrorCode: code, providerErrorCategory: category } = error;
  return accountRefusalIn(category === 'workspace' ? `${code} workspace denied` : `${code} ${category}`);
}

// Decides whether to retry a failed opening to Qwen: only after a network fault, and only if no speech can be repeated.
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { asRecord, parseJson } from '../../../shared/values.ts';

const REFUSING_STATUS = String.raw`(?:400|401|403|404|409|422|429)\b`;
const refusals = [
  new RegExp(String.raw`(?:^|unexpected server response:)\s*${REFUSING_STATUS}`, 'i'),
  new RegExp(String.raw`\b(?:http(?: status)?|status|code)\s*(?:[:=]\s*)?${REFUSING_STATUS}`, 'i'),
  /\b(?:auth|authentication|authorization|unauthorized|forbidden|access denied|permission|protocol)\b/i,
  /\b(?:quota|rate[ _-]?limit|model not found|invalid (?:api[ _-]?key|credentials?|model|session|request))\b/i,
  /鉴权失败|密钥无效|凭证无效|权限拒绝|余额不足|配额耗尽/,
];

const transientFailures = [
  ['opening-handshake-timeout', /opening handshake has timed out/i],
  ['etimedout', /\betimedout\b/i],
  ['econnreset', /\beconnreset\b/i],
  ['eai_again', /\beai_again\b/i],
  ['socket-hang-up', /socket hang up/i],
] as const;

export function qwenOpeningFailureCategory(message: string) {
  return transientFailures.find(([, pattern]) => pattern.test(message))?.[0] ?? 'unknown';
}

/** Some of Node's errors name their cause only in their code: a reset during TLS, a time-out on every address. */
export function openingFailureCategoryOf(error: unknown) {
  const category = qwenOpeningFailureCategory(errorMessage(error));
  return category === 'unknown' ? qwenOpeningFailureCategory(errorCode(error)) : category;
}

export function queuedQwenOpeningReplayUnsafe(messages: readonly string[]): boolean {
  return messages.some((text) => asRecord(parseJson(text)).type !== 'session.update');
}

export interface FailedOpening {
  readonly error: unknown;
  readonly attempt: number;
  readonly upstreamOpened: boolean;
  readonly providerResponseObserved: boolean;
  readonly queuedMessages: readonly string[];
}

/** Used for TTS connections as well as translation connections. */
export function shouldRetryQwenTranslationOpening(opening: FailedOpening): boolean {
  return (
    opening.attempt === 1 &&
    !opening.upstreamOpened &&
    !opening.providerResponseObserved &&
    !queuedQwenOpeningReplayUnsafe(opening.queuedMessages) &&
    !refusals.some((pattern) => pattern.test(errorMessage(opening.error))) &&
    openingFailureCategoryOf(opening.error) !== 'unknown'
  );
}

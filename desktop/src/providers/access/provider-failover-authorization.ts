// The one-time confirmation without which a Qwen standby session may not take over from a failed Volcengine session.
import { hash, randomBytes, timingSafeEqual } from 'node:crypto';
import { plainString } from '../../shared/text.ts';

export const DEFAULT_TTL_MS = 120_000;
const MIN_TOKEN_LENGTH = 32;

export interface FailoverAuthorizationOptions {
  readonly now?: () => number;
  readonly createToken?: () => string;
  readonly ttlMs?: number;
}

/** As a page sent it. */
export interface FailoverRequest {
  readonly previousSessionId?: unknown;
  readonly confirmationToken?: unknown;
}

interface PendingConfirmation {
  readonly previousSessionId: string;
  readonly tokenHash: Buffer;
  readonly expiresAtMs: number;
}

const digest = (token: string) => hash('sha256', token, 'buffer');

export function createProviderFailoverAuthorization({
  now = Date.now,
  createToken = () => randomBytes(32).toString('hex'),
  ttlMs = DEFAULT_TTL_MS,
}: FailoverAuthorizationOptions = {}) {
  const lifeMs = Number.isFinite(ttlMs) && ttlMs > 0 ? Math.floor(ttlMs) : DEFAULT_TTL_MS;
  let pending: PendingConfirmation | null = null;

  function clear(): void {
    pending = null;
  }

  function issue(sessionId: unknown): { confirmationToken: string; expiresAt: string } {
    const previousSessionId = plainString(sessionId, Infinity);
    if (!previousSessionId) throw new Error('缺少待接管的豆包旧会话编号');
    const confirmationToken = createToken();
    if (confirmationToken.length < MIN_TOKEN_LENGTH) throw new Error('无法生成备用接管确认凭证');
    pending = { previousSessionId, tokenHash: digest(confirmationToken), expiresAtMs: now() + lifeMs };
    return { confirmationToken, expiresAt: new Date(pending.expiresAtMs).toISOString() };
  }

  /** A failed attempt also consumes the confirmation, so that the token cannot be found by repeated guessing. */
  function consume({ previousSessionId, confirmationToken }: FailoverRequest): true {
    const expected = pending;
    clear();
    if (!expected) throw new Error('尚未确认备用接管的句子边界');
    if (plainString(previousSessionId, Infinity) !== expected.previousSessionId)
      throw new Error('备用接管确认与当前豆包旧会话不匹配');
    if (now() > expected.expiresAtMs) throw new Error('备用接管确认已过期，请重新确认句子边界');
    if (typeof confirmationToken !== 'string' || !timingSafeEqual(digest(confirmationToken), expected.tokenHash))
      throw new Error('备用接管确认无效，请重新确认句子边界');
    return true;
  }

  return Object.freeze({ clear, consume, issue });
}

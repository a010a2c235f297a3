// The checks that the bridge makes in the page: before a ticket's picture is sent, and after a code was asked for.
import { asRecord, isCount } from '../values.ts';

export const MAX_MEMBERSHIP_TICKET_ATTACHMENT_BYTES = 5 * 1024 * 1024;

/** The host repeats this check: checking in the page only avoids a useless transfer. */
export function checkedMembershipTicketAttachmentRequest<Request>(request: Request): Request {
  const { byteLength } = asRecord(asRecord(request).bytes);
  if (!isCount(byteLength) || byteLength < 1 || byteLength > MAX_MEMBERSHIP_TICKET_ATTACHMENT_BYTES)
    throw new Error('工单图片必须小于等于 5 MB');
  return request;
}

export interface VerificationError {
  readonly code: string;
  readonly message: string;
  readonly retryAfterSeconds?: number;
}

/** Only an error's message crosses the bridge, so a failure whose code the page needs travels as data. */
export type VerificationReply<Data = unknown> =
  | { readonly ok: true; readonly data: Data }
  | { readonly ok: false; readonly error: VerificationError };

export const isMachineCode = (code: unknown): code is string =>
  typeof code === 'string' && /^[A-Z][A-Z0-9_]{1,79}$/.test(code);

/** To be spread into a `VerificationError`. */
export function retryHint(seconds: unknown): { retryAfterSeconds?: number } {
  return isCount(seconds) ? { retryAfterSeconds: seconds } : {};
}

/** What the page gets for the host's `VerificationReply`: the service's data, or `{ verificationError }`. */
export function verificationResult(reply: unknown): unknown {
  const { ok, data, error } = asRecord(reply);
  if (ok === true) return data;
  const { message, code, retryAfterSeconds } = asRecord(ok === false && error);
  const verificationError: VerificationError = {
    message: typeof message === 'string' ? message : '验证码服务返回了无法识别的数据，请稍后重试',
    code: isMachineCode(code) ? code : 'MEMBERSHIP_RESPONSE_INVALID',
    ...retryHint(retryAfterSeconds),
  };
  return { verificationError };
}

// The error with which every operation of the membership client fails.
import { errorCode } from '../../shared/errors.ts';
import { membershipErrorText, type MembershipErrorCode } from '../../shared/membership/membership-errors.ts';

interface Refusal {
  readonly status?: number;
  readonly retryAfterSeconds?: number;
}

export class MembershipClientError extends Error {
  readonly code: string;
  /** The HTTP status of the service's refusal; 0 when the failure is local. */
  readonly status: number;
  /** Whether the same request may succeed later. */
  readonly retryable: boolean;
  readonly retryAfterSeconds: number | undefined;

  constructor(code: string, { status = 0, retryAfterSeconds }: Refusal = {}) {
    super(membershipErrorText(code));
    this.code = code;
    this.status = status;
    this.retryable =
      status === 429 || status >= 500 || code === 'MEMBERSHIP_UNREACHABLE' || code === 'VERIFICATION_SEND_TIMEOUT';
    this.retryAfterSeconds = retryAfterSeconds;
  }
}

/** Creates the error for a failure that the client detects itself. Every such code has a text in the table. */
export function failure(code: MembershipErrorCode): MembershipClientError {
  return new MembershipClientError(code);
}

/** Whether the service may have done what it was asked: there was no answer, or none that can be read. */
export function isAnswerLost(error: unknown): boolean {
  return ['MEMBERSHIP_UNREACHABLE', 'MEMBERSHIP_RESPONSE_INVALID'].includes(errorCode(error));
}

/** The service has said that it did not do what it was asked. A missing or invalid response does not count. */
export function isDeclined(error: unknown): error is MembershipClientError {
  if (!(error instanceof MembershipClientError) || error.code === 'MEMBERSHIP_RESPONSE_INVALID') return false;
  return error.status > 0 && error.status < 500;
}

/** The same, and it would refuse again. */
export const isRefusal = (error: unknown): boolean => isDeclined(error) && !error.retryable;

/** The service has closed the session by itself, or has already heard of its end. */
export const isAlreadyClosed = (error: unknown): boolean =>
  ['LEASE_NOT_FOUND', 'LEASE_INACTIVE', 'HOSTED_SESSION_STOPPED'].includes(errorCode(error));

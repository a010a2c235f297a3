// Registration, verification codes and the member's profile.
import { codedError, errorCode } from '../../shared/errors.ts';
import { MEMBERSHIP_NOTICES } from '../../shared/membership/membership-notices.ts';
import {
  VERIFICATION_CHANNELS,
  VERIFICATION_PURPOSES,
  type CancellationRequest,
  type EmailBindingRequest,
  type MembershipSnapshot,
  type NotificationPreferences,
  type PasswordResetRequest,
  type RegistrationRequest,
  type VerificationChannel,
  type VerificationRequest,
} from '../../shared/membership/membership-types.ts';
import { VERIFICATION_CODE_FORM, VERIFICATION_TARGETS } from '../../shared/membership/verification-rules.ts';
import { anyRecord, flag, matching, oneOf, optional, record, text, trimmed, where } from '../../shared/readers.ts';
import { ifAny, read, reply } from '../readers.ts';
import { isAnswerLost } from '../service/errors.ts';
import type { Ask } from '../service/http.ts';
import * as replies from '../service/replies.ts';
import { acceptedAgreements } from './compliance.ts';

const channel = oneOf(VERIFICATION_CHANNELS);
const target = trimmed(text(254));
// The service checks the password's strength, and has its own error for a weak one.
export const password = text(256);
/**
 * Spread into every request that must prove control of a phone number or an address: registration,
 * password reset, e-mail binding and cancellation.
 */
const verified = { challengeId: text(128), verificationCode: trimmed(matching(VERIFICATION_CODE_FORM)) };

/**
 * The channel picks the pattern, so an e-mail address sent with channel SMS is refused although it
 * is a valid address.
 */
const isReachable = (request: { target: string; channel: VerificationChannel }) =>
  VERIFICATION_TARGETS[request.channel].test(request.target);

/**
 * Each channel rules out one purpose: SMS cannot bind an e-mail address, and EMAIL cannot
 * register. For EMAIL with REGISTER the comparison is 'REGISTER' !== 'REGISTER', which is false,
 * so the request is refused. RESET_PASSWORD passes on both.
 */
const suitsPurpose = (request: VerificationRequest) =>
  request.purpose !== (request.channel === 'SMS' ? 'BIND_EMAIL' : 'REGISTER');

const verification = where(
  record<VerificationRequest>({ target, channel, purpose: oneOf(VERIFICATION_PURPOSES) }),
  (request) => isReachable(request) && suitsPurpose(request),
);

const registration = record<RegistrationRequest>({
  phone: trimmed(matching(VERIFICATION_TARGETS.SMS)),
  password,
  ...verified,
  agreements: acceptedAgreements,
});

const passwordReset = where(
  record<PasswordResetRequest>({ target, channel, ...verified, newPassword: password }),
  isReachable,
);

const emailBinding = record<EmailBindingRequest>({
  email: trimmed(matching(VERIFICATION_TARGETS.EMAIL)),
  ...verified,
  currentPassword: password,
});

/**
 * Only a literal true counts as confirmation; a request without the field is refused.
 */
const cancellation = record<CancellationRequest>({ confirmed: oneOf([true]), password, channel, ...verified });

/**
 * Either switch may be left out, but not both. The test is against undefined, so {
 * expirySmsEnabled: false } is a change while {} is refused.
 */
const preferenceChange = where(
  record<Partial<NotificationPreferences>>({
    expirySmsEnabled: optional(flag, undefined),
    expiryEmailEnabled: optional(flag, undefined),
  }),
  (change) => Object.values(change).some((value) => value !== undefined),
);

/**
 * snapshot is a function because cancelAccount needs the state as it is after the sign-in has
 * ended.
 */
interface AccountOptions {
  readonly ask: Ask;
  snapshot(): MembershipSnapshot;
  onCancelled(): Promise<void>;
}

export function createAccount({ ask, snapshot, onCancelled }: AccountOptions) {
  return {
    getRegistrationPolicy: () => ask('GET registration-policy', replies.registrationPolicy, { access: 'public' }),

    // The input is read before ask is called, so bad input causes no request. Being async turns
    // the reader's exception into a rejected promise, which callers can handle like a refusal by
    // the service.
    requestVerification: async (input: unknown) =>
      ask('POST verifications/request', replies.challenge, {
        access: 'public',
        body: read(verification, input),
        timeoutCode: 'VERIFICATION_SEND_TIMEOUT',
      }),

    /** Does not sign in. */
    register: async (input: unknown) =>
      ask('POST auth/register', reply({ accountId: ifAny(replies.accountId) }), {
        access: 'public',
        body: read(registration, input),
      }),

    // The content of the service's answer is not passed on; success is reported by this fixed
    // value.
    async resetPassword(input: unknown) {
      await ask('POST auth/password-reset', anyRecord, { access: 'public', body: read(passwordReset, input) });
      return { passwordReset: true } as const;
    },

    getProfile: () => ask('GET account/profile', replies.profile),

    bindEmail: async (input: unknown) =>
      ask('POST account/email', replies.profile, { body: read(emailBinding, input) }),

    // A cancellation ends in one of three ways: completed, which ends the sign-in here; submitted,
    // which keeps it; or an error. When the answer was lost, the membership status is asked for
    // before the error goes on.
    async cancelAccount(input: unknown) {
      const body = read(cancellation, input);
      const outcome = await ask('POST account/cancel', replies.cancellation, { body }).catch(async (error: unknown) => {
        // A definite refusal goes to the caller unchanged. Only a lost answer leaves open whether
        // the account was closed.
        if (!isAnswerLost(error)) throw error;
        // An account that is closed already refuses this request too, and that ends the sign-in.
        await ask('GET membership/status', replies.membership).catch(() => {});
        // Keeps the original error's code but replaces the message, so the member learns that the
        // outcome is unconfirmed. The lines below are not reached.
        throw codedError(errorCode(error), MEMBERSHIP_NOTICES.cancellationUnconfirmed);
      });
      if (outcome.cancelled) await onCancelled();
      // The snapshot has to be taken after onCancelled, or a completed cancellation would still be
      // reported as signed in.
      return { ...snapshot(), cancellation: outcome };
    },

    getNotificationPreferences: () => ask('GET notification-preferences', replies.notificationPreferences),

    updateNotificationPreferences: async (input: unknown) =>
      ask('PATCH notification-preferences', replies.notificationPreferences, { body: read(preferenceChange, input) }),

    getServiceTemplates: () => ask('GET client-templates', replies.serviceTemplates),
  };
}

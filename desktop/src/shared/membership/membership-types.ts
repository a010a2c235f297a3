// The member's account as the pages see it. Records in snake_case are the service's own and pass unchanged.
import type { DocumentKind } from '../host/agreements.ts';
import type { PlainRecord } from '../values.ts';

/**
 * These lists exist at run time as well as in the types. `as const` keeps the literal values;
 * without it the types derived from them would widen to `string`.
 */
export const MEMBERSHIP_STATUSES = ['NONE', 'ACTIVE', 'EXPIRED', 'PAUSED', 'FROZEN'] as const;
export const SERVICE_MODES = ['PUBLIC_BETA', 'PAID'] as const;
export const CONSENT_TYPES = ['voice_clone', 'vodivezi_channel', 'explicit_label_off'] as const;
export const VERIFICATION_CHANNELS = ['SMS', 'EMAIL'] as const;
export const VERIFICATION_PURPOSES = ['REGISTER', 'BIND_EMAIL', 'RESET_PASSWORD', 'CANCEL_ACCOUNT'] as const;
export const TICKET_CATEGORIES = ['ACCOUNT', 'SERVICE', 'PAYMENT', 'OTHER', 'SUPPORT_REPORT'] as const;
export const IMAGE_TYPES = ['image/jpeg', 'image/png', 'image/webp'] as const;

export type ServiceMode = (typeof SERVICE_MODES)[number];
export type ConsentType = (typeof CONSENT_TYPES)[number];
export type VerificationChannel = (typeof VERIFICATION_CHANNELS)[number];
export type ImageType = (typeof IMAGE_TYPES)[number];

export interface Membership {
  readonly status: (typeof MEMBERSHIP_STATUSES)[number];
  /** Null with "ACTIVE": permanent. */
  readonly endsAt: string | null;
  readonly hostedAllowed: boolean;
  /**
   * Only the mode. The policy in a catalog or a quote also carries a revision.
   */
  readonly servicePolicy: { readonly mode: ServiceMode } | null;
}

export interface MembershipSnapshot {
  readonly configured: boolean;
  readonly authenticated: boolean;
  readonly accountId: string | null;
  /**
   * Null means that there is no membership record here, which differs from a record with the
   * status "NONE".
   */
  readonly membership: Membership | null;
  readonly lastCheckedAt: string | null;
  /** Null until the first request has ended. */
  readonly serverReachable: boolean | null;
  readonly offlineGraceUntil: string | null;
  readonly activeTranslation: boolean;
}

export type MembershipEventKind =
  | 'logged-in'
  | 'logged-out'
  | 'session-lost'
  | 'account-cancelled'
  | 'status-refreshed'
  | 'status-refresh-failed'
  | 'translation-started'
  | 'translation-ended'
  | 'heartbeat'
  | 'grace'
  | 'wallet-insufficient'
  | 'finish-current-sentence-and-stop';

/**
 * Carries the whole snapshot and not a difference, so a receiver can replace what it holds without
 * having seen the earlier events.
 */
export interface MembershipEvent {
  readonly kind: MembershipEventKind;
  readonly at: string;
  /** The window builds its stop text from the reason code, so none of them may be renamed. */
  readonly detail: { readonly reasonCode?: string };
  /** After the change. */
  readonly state: MembershipSnapshot;
}

export interface LoginRequest {
  /** The phone number or the bound e-mail address. */
  readonly identifier: string;
  readonly password: string;
}

/**
 * Kind, version and hash together identify a document, and an acceptance has to repeat all three.
 */
export interface AgreementVersion {
  readonly kind: DocumentKind;
  readonly version: string;
  readonly document_sha256: string;
}

/**
 * The literal `true` leaves no way to express a refusal: a document that was not accepted has no
 * such record. `AgreementState` uses a boolean instead, because it reports both cases.
 */
export type AgreementAcceptance = AgreementVersion & { readonly accepted: true };

export interface RegistrationPolicy {
  readonly documents: readonly (AgreementVersion & { readonly url: string })[];
}

export interface AgreementState {
  readonly required: boolean;
  readonly agreements: readonly (AgreementVersion & { readonly accepted: boolean })[];
}

export interface ConsentState {
  /**
   * The version that a `ConsentChange` has to name in its own `text_version`.
   */
  readonly text_version: string;
  readonly consents: readonly {
    readonly consent_type: ConsentType;
    readonly granted_at: string | null;
    readonly revoked_at: string | null;
    /**
     * Given beside the two times, which may both be set, so read this flag for the present state.
     */
    readonly active: boolean;
  }[];
  readonly features: { readonly voice_clone: boolean };
}

export interface ConsentChange {
  readonly consent_type: ConsentType;
  readonly granted: boolean;
  /**
   * Required for withdrawing a consent as well as for granting it.
   */
  readonly text_version: string;
}

export type LegalResourceAction = 'about' | 'complaint' | 'privacyRequest' | 'cancellation' | 'pricing' | 'autoRenew';

export interface LegalResource {
  readonly paragraphs: readonly string[];
  /** Shown as text: no bridge member opens an arbitrary address. */
  readonly links: readonly { readonly label: string; readonly url: string }[];
  /** Only with the text of "autoRenew". */
  readonly contract?: AutoRenewContract | null;
}

export interface AutoRenewContract {
  readonly available: boolean;
  readonly state: string;
  /**
   * Cancelling through `AutoRenewChange` needs an id as text, so with null there is nothing to
   * pass on.
   */
  readonly contract_id: string | null;
  /** The host has just opened the page on which the member signs. */
  readonly signing_opened?: true;
}

export interface VerificationRequest {
  /**
   * Its form depends on the channel. By `VERIFICATION_TARGETS`, "SMS" takes 11 digits that start
   * with 1, and "EMAIL" takes an address of 3 to 254 characters.
   */
  readonly target: string;
  readonly channel: VerificationChannel;
  readonly purpose: (typeof VERIFICATION_PURPOSES)[number];
}

export interface VerificationChallenge {
  readonly challengeId: string;
  readonly retryAfterSeconds: number;
}

/** A challenge and the code that the member received for it. */
interface Verified {
  /**
   * The id from the `VerificationChallenge` for which the code was sent.
   */
  readonly challengeId: string;
  /**
   * Text and not a number, so that leading zeros survive: "0042" fits `VERIFICATION_CODE_FORM`,
   * which takes 4 to 10 digits, but as a number it would become 42.
   */
  readonly verificationCode: string;
}

export interface RegistrationRequest extends Verified {
  readonly phone: string;
  readonly password: string;
  readonly agreements: readonly AgreementAcceptance[];
}

/**
 * Names target and channel, since either a phone number or an e-mail address can be verified here.
 * A registration has only a phone number.
 */
export interface PasswordResetRequest extends Verified {
  readonly target: string;
  readonly channel: VerificationChannel;
  readonly newPassword: string;
}

export interface EmailBindingRequest extends Verified {
  readonly email: string;
  /**
   * Needed in addition to the code that was sent to the new address.
   */
  readonly currentPassword: string;
}

export interface CancellationRequest extends Verified {
  /**
   * Only `true` fits, so a caller cannot build this request without stating the confirmation.
   */
  readonly confirmed: true;
  readonly password: string;
  readonly channel: VerificationChannel;
}

/**
 * Check `cancelled` first: only the `false` branch has the status and the dates. A request that
 * was merely submitted is therefore a regular result and not an error.
 */
export type Cancellation =
  | { readonly cancelled: true }
  | {
      readonly cancelled: false;
      readonly status: 'SUBMITTED';
      /**
       * Can be missing even though the due date below is always present.
       */
      readonly requestedAt: string | null;
      readonly completionDueAt: string;
      readonly principalRefundOptional: true;
    };

export interface MemberProfile {
  readonly accountId: string;
  readonly phone: string;
  readonly email: string | null;
  readonly emailVerified: boolean;
}

export interface NotificationPreferences {
  readonly expirySmsEnabled: boolean;
  readonly expiryEmailEnabled: boolean;
}

export interface TicketAttachment {
  readonly id: string;
}

export interface TicketImage {
  readonly mediaType: ImageType;
  /**
   * The raw bytes do not tell their type to the receiver, so `mediaType` has to match them.
   */
  readonly bytes: Uint8Array;
}

export interface Ticket {
  readonly id: string;
  readonly ticketNo: string;
  readonly category: (typeof TICKET_CATEGORIES)[number];
  /**
   * Plain text, unlike the category, so the compiler does not force a reader to handle a fixed set
   * of values.
   */
  readonly status: string;
  readonly createdAt: string | null;
  readonly messages: readonly { readonly author: 'member' | 'support'; readonly body: string; readonly at: string }[];
  /**
   * Holds ids only, without type or bytes; `TicketImage` is the form that carries those.
   */
  readonly attachments: readonly TicketAttachment[];
}

export interface TicketRequest {
  readonly category: Ticket['category'];
  /**
   * `TICKET_LIMITS` sets 10 to 2000 as the length of one message.
   */
  readonly body: string;
  readonly relatedOrderId?: string;
}

/** What a new API connection of each provider starts with. Revision 0 is the built-in set. */
export interface ServiceTemplates {
  readonly revision: number;
  /**
   * `Record` over both names makes each provider mandatory: a set with only one of them does not
   * compile.
   */
  readonly providers: Readonly<
    Record<'qwen' | 'volcengine', { readonly protocolKind: string; readonly config: Readonly<PlainRecord> }>
  >;
}

/** How the service wants own-key Qwen sessions to cut speech into units. */
export interface TranslationTuning {
  readonly revision: number;
  readonly qwenSilenceDurationMs: number;
  readonly qwenSpeechSegmentation: 'clause' | 'sentence';
  /**
   * Both minimums are present with "sentence" too, so their presence does not tell which
   * segmentation applies.
   */
  readonly qwenMinClauseWords: number;
  readonly qwenMinClauseChars: number;
}

// What the service may answer about the account. Anything else is `MEMBERSHIP_RESPONSE_INVALID`.
import { DOCUMENT_KINDS } from '../../shared/host/agreements.ts';
import {
  CONSENT_TYPES,
  MEMBERSHIP_STATUSES,
  SERVICE_MODES,
  type AgreementState,
  type AutoRenewContract,
  type Cancellation,
  type ConsentState,
  type LegalResource,
  type MemberProfile,
  type Membership,
  type NotificationPreferences,
  type RegistrationPolicy,
  type ServiceTemplates,
  type VerificationChallenge,
} from '../../shared/membership/membership-types.ts';
import {
  anyRecord,
  flag,
  list,
  matching,
  nullable,
  oneOf,
  optional,
  orElse,
  text,
  time,
  webAddress,
  where,
  whole,
  type Reader,
} from '../../shared/readers.ts';
import { asRecord } from '../../shared/values.ts';
import { ifAny, knownWord, orCount, readableRows, reply } from '../readers.ts';

/** It goes into a header, so it holds nothing but visible ASCII. */
export const bearerToken = matching(/^[!-~]{8,4096}$/);
export const accountId = orCount(matching(/^[!-~]{1,256}$/));

/** Only shown, so it must bar nothing: where there is no date, a service may send an empty one. */
const shownTime = orElse(nullable(time), null);

/** `shape` says how the names are written: the stored sign-in holds the same record in camelCase. */
export function membershipOf(shape: typeof reply): Reader<Membership> {
  return shape<Membership>({
    status: knownWord(MEMBERSHIP_STATUSES, 'NONE'),
    endsAt: shownTime,
    hostedAllowed: optional(flag, false),
    servicePolicy: orElse(shape({ mode: oneOf(SERVICE_MODES) }), null),
  });
}

export const membership = membershipOf(reply);
/** The membership has a request of its own, and may be left out here. */
export const login = reply({ token: bearerToken, accountId, membership: ifAny(membership) });

export const agreementFields = {
  kind: oneOf(DOCUMENT_KINDS),
  version: text(80),
  document_sha256: matching(/^[0-9a-f]{64}$/i),
};

export function onePerAgreement<Row extends { kind: string }>(rows: Reader<Row[]>): Reader<Row[]> {
  const { length } = DOCUMENT_KINDS;
  return where(rows, (all) => all.length === length && new Set(all.map(({ kind }) => kind)).size === length);
}

/** Every start reads them, and the service may list further documents. */
const agreementRows = <Row extends { kind: string }>(row: Reader<Row>) => onePerAgreement(readableRows(row, 50));

export const registrationPolicy = reply<RegistrationPolicy>({
  documents: agreementRows(reply({ ...agreementFields, url: webAddress })),
});

export const agreementState = reply<AgreementState>({
  required: flag,
  agreements: agreementRows(reply({ ...agreementFields, accepted: optional(flag, false) })),
});

export const agreementsRequired = reply({ required: flag });

/** The service may keep each consent that was ever given, and every start reads them. */
const MAX_CONSENTS = 10_000;

export const consentState = reply<ConsentState>({
  text_version: text(80),
  consents: readableRows(
    reply({ consent_type: oneOf(CONSENT_TYPES), granted_at: shownTime, revoked_at: shownTime, active: flag }),
    MAX_CONSENTS,
  ),
  features: orElse(reply({ voice_clone: flag }), { voice_clone: false }),
});

const paragraphs = list(text(15_000, 0), 200);

/** People write these texts, and may leave a line blank or name a contact that has no address. */
export const legalResource = reply<Omit<LegalResource, 'contract'>>({
  paragraphs: (value) => paragraphs(value).filter((paragraph) => paragraph.trim()),
  links: optional(list(reply({ label: text(200), url: optional(text(2048, 0), '') }), 20), []),
});

export const autoRenewContract = reply<Omit<AutoRenewContract, 'signing_opened'>>({
  available: flag,
  state: text(40),
  contract_id: ifAny(orCount(text(96))),
});

export const autoRenewResource = (value: unknown): LegalResource => ({
  ...legalResource(value),
  ...reply({ contract: ifAny(autoRenewContract) })(value),
});

export const challenge = reply<VerificationChallenge>({
  challengeId: orCount(text(128)),
  // The code is on its way, and only a countdown needs this.
  retryAfterSeconds: orElse(whole(), 0),
});

const profileFields = reply({
  accountId,
  phone: text(32),
  email: ifAny(text(254)),
  emailVerified: ifAny(flag),
});

/** An address is bound with a code, so it is verified unless the service says otherwise. */
export const profile: Reader<MemberProfile> = (value) => {
  const fields = profileFields(value);
  return { ...fields, emailVerified: fields.emailVerified ?? fields.email !== null };
};

/** Null as long as the member has not chosen. */
const reminder: Reader<boolean> = (value) => value !== null && flag(value);

export const notificationPreferences = reply<NotificationPreferences>({
  expirySmsEnabled: reminder,
  expiryEmailEnabled: reminder,
});

const submittedCancellation = reply({
  status: oneOf(['SUBMITTED']),
  requestedAt: ifAny(time),
  completionDueAt: time,
});

export const cancellation: Reader<Cancellation> = (value) =>
  asRecord(value).cancelled === true
    ? { cancelled: true }
    : { cancelled: false, ...submittedCancellation(value), principalRefundOptional: true };

// A template only fills the form of a new connection: saving it checks the configuration and asks about custom hosts.
const template = reply({ protocolKind: text(80), config: anyRecord });

export const serviceTemplates = reply<ServiceTemplates>({
  revision: whole(),
  providers: reply({ qwen: template, volcengine: template }),
});

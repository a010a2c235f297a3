// The three agreements, the separate consents, and the legal texts that the service keeps.
import { DOCUMENT_KINDS } from '../../shared/host/agreements.ts';
import {
  CONSENT_TYPES,
  type AgreementAcceptance,
  type ConsentChange,
  type ConsentType,
  type LegalResource,
  type LegalResourceAction,
} from '../../shared/membership/membership-types.ts';
import { flag, list, oneOf, record, text } from '../../shared/readers.ts';
import { read } from '../readers.ts';
import { failure } from '../service/errors.ts';
import type { Ask } from '../service/http.ts';
import * as replies from '../service/replies.ts';

/**
 * Registration and later acceptance share this reader. Each row must carry a literal true, and
 * there can be no more rows than kinds of agreement. Repeating one agreement to fill the list is
 * refused.
 */
export const acceptedAgreements = replies.onePerAgreement(
  list(record<AgreementAcceptance>({ ...replies.agreementFields, accepted: oneOf([true]) }), DOCUMENT_KINDS.length),
);

/**
 * The bridge handler reads a change with this too, because it must know the type and direction
 * before the request is made.
 */
export const consentChange = record<ConsentChange>({
  consent_type: oneOf(CONSENT_TYPES),
  granted: flag,
  text_version: text(80),
});

/**
 * The satisfies clause makes the compiler report an action that has no entry here.
 */
const resources = {
  about: { path: 'about', access: 'public' },
  pricing: { path: 'pricing', access: 'public' },
  complaint: { path: 'complaint', access: 'member' },
  privacyRequest: { path: 'privacy-request', access: 'member' },
  cancellation: { path: 'cancellation', access: 'member' },
  autoRenew: { path: 'auto-renew', access: 'member' },
} as const satisfies Record<LegalResourceAction, object>;

/**
 * Built from the object's own keys, so 'constructor' is refused, although indexing resources with
 * it would find an inherited value.
 */
const resourceAction = oneOf(Object.keys(resources) as LegalResourceAction[]);

export function createCompliance(ask: Ask) {
  const getAgreements = () => ask('GET account/agreements', replies.agreementState);
  const getConsents = () => ask('GET account/consents', replies.consentState);

  return Object.freeze({
    getAgreements,
    getConsents,

    acceptAgreements: async (rows: unknown) =>
      ask('POST account/agreements', replies.agreementState, { body: { agreements: read(acceptedAgreements, rows) } }),

    setConsent: async (change: unknown) =>
      ask('POST account/consents', replies.consentState, { body: read(consentChange, change) }),

    // Asks the service on each call and keeps no result, so a newly required agreement is noticed
    // at once.
    async assertAgreements(): Promise<void> {
      if ((await ask('GET account/agreements', replies.agreementsRequired)).required)
        throw failure('AGREEMENT_REQUIRED');
    },

    async assertConsent(type: ConsentType) {
      // The type is checked at run time as well, and before the request, so an unknown one is an
      // invalid request and not a missing consent.
      read(oneOf(CONSENT_TYPES), type);
      const state = await getConsents();
      // A row of the right type is not enough, it must also be active: a withdrawn consent fails
      // here.
      if (!state.consents.some((row) => row.consent_type === type && row.active)) throw failure('CONSENT_REQUIRED');
      return state;
    },

    async resource(action: unknown): Promise<LegalResource> {
      const { path, access } = resources[read(resourceAction, action)];
      // The action has passed the reader above, so anything but autoRenew is one of the other five
      // texts, which share a reader.
      const reader = action === 'autoRenew' ? replies.autoRenewResource : replies.legalResource;
      return ask(`GET compliance/${path}`, reader, { access });
    },
  });
}

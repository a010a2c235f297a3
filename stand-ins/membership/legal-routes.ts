// Agreements, consents and legal texts. The three documents are the ones that ship with the application.
import { join } from 'node:path';
import { loadPrivacyDocuments } from '../../desktop/src/host/agreement/privacy-documents.ts';
import { DOCUMENT_KINDS, PRIVACY_VERSION } from '../../desktop/src/shared/host/agreements.ts';
import { CONSENT_TYPES } from '../../desktop/src/shared/membership/membership-types.ts';
import { asRecord, isOneOf } from '../../desktop/src/shared/values.ts';
import { isoTime, member, refuse, type Call, type Routes } from './routes.ts';
import type { Account } from './state.ts';

/**
 * Read once, when the module loads. The digests and the texts served come from this one object, so
 * a client that hashes what it was shown can match them.
 */
const documents = loadPrivacyDocuments(join(import.meta.dirname, '../../desktop/src/legal'));

export const documentAddress = ({ url }: Call, kind: string) => `${url}/api/v1/documents/${kind}`;

/**
 * The client sends `kind`, `version` and `document_sha256` back with its consent, and
 * `acceptedDigests` compares them with the same values.
 */
const documentRows = (call: Call) =>
  DOCUMENT_KINDS.map((kind) => ({
    kind,
    version: PRIVACY_VERSION,
    document_sha256: documents[kind].sha256,
    url: documentAddress(call, kind),
  }));

/** The digests to store for an account, given three rows that accept exactly the current texts. */
export function acceptedDigests(rows: unknown): Account['agreements'] {
  const given = Array.isArray(rows) ? rows.map(asRecord) : [];
  const digests = DOCUMENT_KINDS.map((kind) => {
    // Only a literal `true` counts as accepted. A missing kind is refused as not accepted; rows of
    // other kinds are ignored.
    const row = given.find((row) => row.kind === kind && row.accepted === true) ?? refuse('AGREEMENT_REQUIRED');
    // Both have to match, so a text that changed under the same version is still noticed.
    const isCurrent = row.version === PRIVACY_VERSION && row.document_sha256 === documents[kind].sha256;
    return isCurrent ? ([kind, documents[kind].sha256] as const) : refuse('AGREEMENT_VERSION_MISMATCH', 409);
  });
  // Reached only when all the kinds passed, so no caller can store a partial set.
  return Object.fromEntries(digests);
}

/**
 * Acceptance is worked out anew on each call from the stored digest. Once a document changes, its
 * row reads as not accepted and `required` turns true, with nothing to update in the accounts.
 */
export function agreementState(account: Account, call: Call) {
  const agreements = documentRows(call).map((row) => ({
    ...row,
    accepted: account.agreements[row.kind] === row.document_sha256,
  }));
  return { required: agreements.some(({ accepted }) => !accepted), agreements };
}

/**
 * A type without a row is left out of the list, not shown as inactive.
 */
const consentState = (account: Account) => ({
  text_version: PRIVACY_VERSION,
  consents: Object.entries(account.consents).map(([consent_type, row]) => ({ consent_type, ...row })),
  features: { voice_clone: false },
});

/**
 * Takes the title first and returns the route, so the table can name one page per line. Each page
 * links to the user agreement.
 */
export const resource = (title: string) => (call: Call) => ({
  paragraphs: [`这是本机替身服务的“${title}”示例文字，正式内容由会员服务提供。`],
  links: [{ label: documents.user.title, url: documentAddress(call, 'user') }],
});

/**
 * The account goes unused: the wrapper only puts the page behind the member check.
 */
const memberResource = (title: string) => member((_account, call) => resource(title)(call));

/**
 * The policy and the documents are plain routes, because they have to be read before an account
 * exists.
 */
export const legalRoutes: Routes = {
  'GET registration-policy': (call) => ({ documents: documentRows(call) }),

  'GET documents/:id': ({ ids: [kind] }) =>
    isOneOf(kind, DOCUMENT_KINDS)
      ? new Blob([documents[kind].body], { type: 'text/plain; charset=utf-8' })
      : refuse('INVALID_REQUEST', 404),

  'GET account/agreements': member(agreementState),

  'POST account/agreements': member((account, call) => {
    // A refusal leaves by throwing before the assignment, so the earlier acceptance stays.
    account.agreements = acceptedDigests(call.body.agreements);
    return agreementState(account, call);
  }),

  'GET account/consents': member(consentState),

  'POST account/consents': member((account, { body: { consent_type: type, granted, text_version }, now }) => {
    // The type becomes a key of the stored consents, so only known ones may pass.
    if (!isOneOf(type, CONSENT_TYPES)) refuse('INVALID_REQUEST');
    // Withdrawing works with any text version, so an outdated client can still revoke.
    if (granted && text_version !== PRIVACY_VERSION) refuse('AGREEMENT_VERSION_MISMATCH', 409);
    // Granting again starts a new date and clears the revocation. Revoking keeps the date of the
    // grant, or null when there was none, so the row still shows both ends.
    account.consents[type] = granted
      ? { granted_at: isoTime(now), revoked_at: null, active: true }
      : { granted_at: account.consents[type]?.granted_at ?? null, revoked_at: isoTime(now), active: false };
    return consentState(account);
  }),

  'GET compliance/about': resource('关于我们'),
  'GET compliance/pricing': resource('价格说明'),
  'GET compliance/complaint': memberResource('投诉与举报'),
  'GET compliance/privacy-request': memberResource('个人信息请求'),
  'GET compliance/cancellation': memberResource('账号注销说明'),
};

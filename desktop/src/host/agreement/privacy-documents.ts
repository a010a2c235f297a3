// The agreement texts that ship with the application, and the receipt that says which of them the user accepted.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Digest } from '../../base/digest.ts';
import {
  DOCUMENT_KINDS,
  DOCUMENT_NAMES,
  PRIVACY_VERSION,
  type DocumentKind,
  type PrivacyDocument,
  type PrivacyDocuments,
} from '../../shared/host/agreements.ts';
import { asRecord, recordOf } from '../../shared/values.ts';

export const NOT_READY = 'LEGAL_DOCUMENT_NOT_READY';
const MAX_DOCUMENT_LENGTH = 15_000;
const PLACEHOLDER = /【(?:待补[^】]*|发布当日填写)】/;

export interface PrivacyReceipt {
  readonly version: string;
  readonly accepted: true;
  readonly acceptedAt: string;
  /** The digest of each accepted text. */
  readonly documents: Readonly<Record<DocumentKind, string>>;
}

/** `trim` also removes a byte-order mark. */
const isFinished = (body: string) =>
  body !== '' &&
  body === body.trim() &&
  body.length <= MAX_DOCUMENT_LENGTH &&
  !body.includes('\r') &&
  !PLACEHOLDER.test(body);

function loadDocument(directory: string, kind: DocumentKind): PrivacyDocument {
  const body = readFileSync(join(directory, `${kind}.txt`), 'utf8');
  if (!isFinished(body))
    throw new Error(
      `Nobody could accept ${kind}.txt: it may have no white space or line feed at its beginning or end, no carriage ` +
        `return, no placeholder such as 【待补】 and no more than ${MAX_DOCUMENT_LENGTH} characters`,
    );
  return Object.freeze({
    kind,
    title: DOCUMENT_NAMES[kind],
    version: PRIVACY_VERSION,
    body,
    sha256: sha256Digest(body),
  });
}

/** If one text is missing or unfinished, the whole set is rejected: nobody can consent to a draft. */
export function loadPrivacyDocuments(directory: string): PrivacyDocuments {
  try {
    return recordOf(DOCUMENT_KINDS, (kind) => loadDocument(directory, kind));
  } catch (cause) {
    throw new Error(NOT_READY, { cause });
  }
}

export function createPrivacyReceipt(documents: PrivacyDocuments): PrivacyReceipt {
  return {
    version: PRIVACY_VERSION,
    accepted: true,
    acceptedAt: new Date().toISOString(),
    documents: recordOf(DOCUMENT_KINDS, (kind) => documents[kind].sha256),
  };
}

export function privacyReceiptMatches(receipt: unknown, documents: PrivacyDocuments): boolean {
  const { version, accepted, acceptedAt, documents: digests } = asRecord(receipt);
  return (
    version === PRIVACY_VERSION &&
    accepted === true &&
    typeof acceptedAt === 'string' &&
    !Number.isNaN(Date.parse(acceptedAt)) &&
    DOCUMENT_KINDS.every((kind) => asRecord(digests)[kind] === documents[kind].sha256)
  );
}

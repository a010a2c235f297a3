// The record of which agreement texts a build ships. Nothing reads it at run time.
import { isUtf8 } from 'node:buffer';
import { readFileSync } from 'node:fs';
import { loadPrivacyDocuments } from '../src/host/agreement/privacy-documents.ts';
import { errorMessage } from '../src/shared/errors.ts';
import { DOCUMENT_KINDS, PRIVACY_VERSION } from '../src/shared/host/agreements.ts';
import { sha256Hex } from '../src/shared/sha256.ts';
import { asRecord, recordOf } from '../src/shared/values.ts';
import { inRepository } from './repository.ts';

const FOLDER = 'desktop/src/legal';

/** Fails for a text that nobody could accept, and says which one and why: a program with it lets no seller in. */
export function requireAgreements() {
  // Word and older editors save Chinese text in another encoding. Sellers would be asked to accept a page of question marks.
  for (const kind of DOCUMENT_KINDS)
    if (!isUtf8(readFileSync(inRepository(FOLDER, `${kind}.txt`))))
      throw new Error(`Nobody could read ${kind}.txt: save it as UTF-8`);
  try {
    return loadPrivacyDocuments(inRepository(FOLDER));
  } catch (error) {
    throw new Error(errorMessage(asRecord(error).cause), { cause: error });
  }
}

export function legalManifest() {
  const texts = requireAgreements();
  const documents = recordOf(DOCUMENT_KINDS, (kind) => {
    const source = `${FOLDER}/${kind}.txt`;
    return { source, sourceSha256: sha256Hex(readFileSync(inRepository(source))), textSha256: texts[kind].sha256 };
  });
  return { version: PRIVACY_VERSION, releaseStatus: 'awaiting-legal-review', documents };
}

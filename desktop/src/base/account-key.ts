// The key under which a file stores one member's data without revealing who the member is.
import { sha256Hex } from '../shared/sha256.ts';
import { plainString } from '../shared/text.ts';

/** Empty while nobody is signed in. */
export function accountKey(accountScope: string): string {
  const account = plainString(accountScope, 256);
  return account && sha256Hex(account);
}

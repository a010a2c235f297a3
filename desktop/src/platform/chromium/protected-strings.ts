// Protected strings without the operating system's help: AES-256-GCM under a key file that only this user can read.
// That guards against a copied vault file, not against another program of the same user.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { writeFileDurably } from '../../base/durable-json.ts';
import { whileHeld } from '../../base/held-files.ts';
import type { ProtectedStringCodec } from '../../base/protected-string-codec.ts';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** The key appears whole or not at all. A damaged one is never replaced: a good copy would still open the vault. */
function keyAt(file: string): Buffer {
  if (!existsSync(file)) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileDurably(file, randomBytes(KEY_BYTES));
  }
  const key = whileHeld(file, () => readFileSync(file));
  if (key.length !== KEY_BYTES) throw new Error(`${file} is damaged`);
  return key;
}

export function createProtectedStrings(userData: () => string): ProtectedStringCodec {
  const key = () => keyAt(join(userData(), 'protected-strings.key'));
  return {
    async available() {
      try {
        return key().length > 0;
      } catch {
        return false;
      }
    },
    async encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, key(), nonce);
      return Buffer.concat([nonce, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()]);
    },
    async decrypt(bytes) {
      const decipher = createDecipheriv(CIPHER, key(), bytes.subarray(0, NONCE_BYTES), { authTagLength: TAG_BYTES });
      decipher.setAuthTag(bytes.subarray(-TAG_BYTES));
      return Buffer.concat([decipher.update(bytes.subarray(NONCE_BYTES, -TAG_BYTES)), decipher.final()]).toString();
    },
  };
}

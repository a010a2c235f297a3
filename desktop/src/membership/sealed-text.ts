// The form of the membership's encrypted files: JSON with a version and one ciphertext, which holds JSON again.
import type { ProtectedStringCodec } from '../base/protected-string-codec.ts';
import { asRecord, parseJson } from '../shared/values.ts';

/** The parser's own message quotes the text, which may hold a token. */
function parsed(text: string): unknown {
  const value = parseJson(text);
  if (value === undefined) throw new Error('文件内容已损坏');
  return value;
}

export async function seal(codec: ProtectedStringCodec, value: object): Promise<string> {
  const ciphertext = await codec.encrypt(JSON.stringify(value));
  return `${JSON.stringify({ version: 1, ciphertext: ciphertext.toString('base64') })}\n`;
}

/** Returns null for a file without a ciphertext. Rejects when the text cannot be parsed or decrypted. */
export async function unseal(codec: ProtectedStringCodec, fileText: string): Promise<unknown> {
  const { ciphertext } = asRecord(parsed(fileText));
  return typeof ciphertext === 'string' ? parsed(await codec.decrypt(Buffer.from(ciphertext, 'base64'))) : null;
}

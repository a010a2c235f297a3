// UTF-8 where it must be exact: sizes that have a limit, and files that may be in another encoding.

const encoder = new TextEncoder();
const strictDecoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

export function utf8Length(text: string): number {
  return encoder.encode(text).length;
}

/** Returns undefined for bytes that are not UTF-8, such as GBK. A leading byte order mark stays in the text. */
export function decodeStrictUtf8(bytes: Uint8Array): string | undefined {
  try {
    return strictDecoder.decode(bytes);
  } catch {
    return undefined;
  }
}

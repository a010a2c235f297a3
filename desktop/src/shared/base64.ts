// Base64 for pages, which have no `Buffer`.

/** Keeps the argument list of `fromCharCode` far below what the stack can hold. */
const SLICE_BYTES = 32_768;

export function bytesToBase64(bytes: Uint8Array): string {
  let binary = '';
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    // Several times faster than spreading, which walks an iterator.
    binary += Reflect.apply(String.fromCharCode, null, bytes.subarray(start, start + SLICE_BYTES));
  }
  return btoa(binary);
}

/** Throws when the text is not Base64. */
export function base64ToBytes(base64: string): Uint8Array<ArrayBuffer> {
  const binary = atob(base64);
  const bytes = new Uint8Array(binary.length);
  for (let index = 0; index < bytes.length; index++) bytes[index] = binary.charCodeAt(index);
  return bytes;
}

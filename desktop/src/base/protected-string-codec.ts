// Texts that only this user of the operating system can read back: keys, the sign-in, the history.

export interface ProtectedStringCodec {
  available(): Promise<boolean>;
  encrypt(text: string): Promise<Buffer>;
  decrypt(bytes: Buffer): Promise<string>;
}

export function createProtectedStringCodec(facility: ProtectedStringCodec | null | undefined): ProtectedStringCodec {
  if (!facility) throw new Error('系统加密组件不可用');
  return Object.freeze({
    available: () => facility.available(),
    encrypt: (text: string) => facility.encrypt(text),
    decrypt: (bytes: Buffer) => facility.decrypt(bytes),
  });
}

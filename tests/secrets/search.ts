// Finds a secret in bytes, also where it was encoded on its way there.

/** What Base64 makes of the bytes at each of the three offsets, without the ends that depend on their neighbours. */
function base64Forms(bytes: Buffer): string[] {
  return [0, 1, 2].flatMap((offset) => {
    const shifted = Buffer.concat([Buffer.alloc(offset), bytes]);
    const [start, end] = [Math.ceil((offset * 8) / 6), Math.floor((shifted.length * 8) / 6)];
    return (['base64', 'base64url'] as const).map((encoding) => shifted.toString(encoding).slice(start, end));
  });
}

const escapeUnit = (unit: string) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`;

/** Each form has one character for each of its bytes. */
function encodedForms(secret: string): string[] {
  const bytes = Buffer.from(secret);
  const escaped = secret.replaceAll(/[^ -~]/g, escapeUnit);
  return [
    // Without the last byte, a Latin text is found in both byte orders.
    Buffer.from(secret, 'utf16le').toString('latin1').replace(/\0$/, ''),
    Buffer.from(secret, 'utf16le').swap16().toString('latin1'),
    ...base64Forms(bytes),
    bytes.toString('hex'),
    bytes.join(','),
    encodeURIComponent(secret),
    escaped,
    escaped.replaceAll('\\', '\\\\'),
  ];
}

function patternsOf(secret: string): string[] {
  const plain = Buffer.from(secret).toString('latin1');
  const encoded = encodedForms(secret).filter((form) => form !== plain);
  // A few digits also occur by chance, inside a time or a digest.
  const plainPattern = /^\d+$/.test(secret) ? `((?<![\\da-f.])|(?<=%..))${secret}(?![\\da-f])` : RegExp.escape(plain);
  return [plainPattern, ...new Set(encoded.map((form) => RegExp.escape(form)))];
}

/** The finder ignores the letter case, and returns the first hit of any of the secrets with its surroundings. */
export function finderOf(...secrets: string[]): (bytes: Buffer) => string | undefined {
  const pattern = new RegExp(secrets.flatMap(patternsOf).join('|'), 'i');
  return (bytes) => {
    const hit = pattern.exec(bytes.toString('latin1'));
    return hit?.[0] && bytes.toString('utf8', Math.max(0, hit.index - 160), hit.index + hit[0].length + 60);
  };
}

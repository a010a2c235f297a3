// Plain data as JSON text, with what JSON alone would lose: absent values, NaN, the infinities and bytes.

export interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array<ArrayBuffer>;
}

export interface WireFormat {
  /** Fails for what is not plain data. */
  write(value: unknown): string;
  /** Fails for a text that `write` cannot have made. */
  read(text: string): unknown;
}

/**
 * A list on the wire that begins with a text is a tag and its content. A real list of that form is wrapped in a tag,
 * so no key and no text that a page chooses can pass for one.
 * The browser is sent this function as text, so it uses nothing from outside itself.
 */
export function createWireFormat(base64: Base64): WireFormat {
  /**
   * Copies a list or record only if one of its members changes, which for most data none does. The copy owns every
   * key, so "__proto__" is a field like any other.
   */
  function mapMembers(original: object, convert: (value: unknown) => unknown): object {
    const isList = Array.isArray(original);
    let copy: object | undefined;
    for (const key of isList ? original.keys() : Object.keys(original)) {
      const member = (original as Record<string, unknown>)[key];
      const converted = convert(member);
      if (converted === member) continue;
      copy ??= isList ? [...original] : { ...original };
      (copy as Record<string, unknown>)[key] = converted;
    }
    return copy ?? original;
  }

  function pack(value: unknown): unknown {
    if (value === null || typeof value === 'string' || typeof value === 'boolean') return value;
    if (value === undefined) return ['absent'];
    if (typeof value === 'number') return Number.isFinite(value) ? value : ['number', String(value)];
    if (Array.isArray(value))
      return typeof value[0] === 'string' ? ['list', mapMembers(value, pack)] : mapMembers(value, pack);
    if (value instanceof Uint8Array) return ['bytes', base64.encode(value)];
    if (value instanceof ArrayBuffer) return ['buffer', base64.encode(new Uint8Array(value))];
    const kind = Object.prototype.toString.call(value);
    if (kind !== '[object Object]') throw new TypeError(`Only plain data crosses the bridge, not ${kind}`);
    // An instance of a class crosses as its fields, whatever its `toJSON` would say.
    return mapMembers('toJSON' in (value as object) ? { ...value } : value, pack);
  }

  function unpack(packed: unknown): unknown {
    if (packed === null || typeof packed !== 'object') return packed;
    if (!Array.isArray(packed) || typeof packed[0] !== 'string') return mapMembers(packed, unpack);
    const [tag, content] = packed as unknown[];
    if (tag === 'absent') return undefined;
    if (tag === 'number') return Number(content);
    if (tag === 'list' && Array.isArray(content)) return mapMembers(content, unpack);
    if (tag === 'bytes' && typeof content === 'string') return base64.decode(content);
    if (tag === 'buffer' && typeof content === 'string') return base64.decode(content).buffer;
    throw new TypeError('Not a text of the bridge');
  }

  return { write: (value) => JSON.stringify(pack(value)), read: (text) => unpack(JSON.parse(text)) };
}

export const hostWireFormat = createWireFormat({
  encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  // A copy: a small Buffer lies in a pool that it shares with others.
  decode: (text) => new Uint8Array(Buffer.from(text, 'base64')),
});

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
 * Every list on the wire is a tag and its content, so no key and no text that a page chooses can pass for a tag.
 * The browser is sent this function as text, so it uses nothing from outside itself.
 */
export function createWireFormat(base64: Base64): WireFormat {
  /** Several times quicker than `Object.fromEntries`. The copy owns every key, so "__proto__" is a field like others. */
  function mapFields(record: object, convert: (value: unknown) => unknown): object {
    const copy: Record<string, unknown> = { ...record };
    for (const key of Object.keys(copy)) if (typeof copy[key] !== 'string') copy[key] = convert(copy[key]);
    return copy;
  }

  function pack(value: unknown): unknown {
    if (value === null || typeof value === 'string' || typeof value === 'boolean') return value;
    if (value === undefined) return ['absent'];
    if (typeof value === 'number') return Number.isFinite(value) ? value : ['number', String(value)];
    if (Array.isArray(value)) return ['list', Array.from(value, pack)];
    if (value instanceof Uint8Array) return ['bytes', base64.encode(value)];
    if (value instanceof ArrayBuffer) return ['buffer', base64.encode(new Uint8Array(value))];
    const kind = Object.prototype.toString.call(value);
    if (kind !== '[object Object]') throw new TypeError(`Only plain data crosses the bridge, not ${kind}`);
    return mapFields(value, pack);
  }

  function unpack(packed: unknown): unknown {
    if (packed === null || typeof packed !== 'object') return packed;
    if (!Array.isArray(packed)) return mapFields(packed, unpack);
    const [tag, content] = packed as unknown[];
    if (tag === 'absent') return undefined;
    if (tag === 'number') return Number(content);
    if (tag === 'list' && Array.isArray(content)) return content.map(unpack);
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

// As much of the protobuf wire format as Volcengine's speech translation needs: varints and length-delimited fields.

const WIRE = { VARINT: 0, FIXED64: 1, BYTES: 2, FIXED32: 5 } as const;
/** Nine bytes hold 63 bits. A negative number takes a tenth, which holds its sign. */
const MAX_VARINT_BYTES = 9;

export const NO_BYTES = Buffer.alloc(0);

/** Arithmetic in place of shifts, which would stop at 32 bits. A negative number is written as 0. */
function varint(value: number): number[] {
  const bytes: number[] = [];
  let rest = Math.max(0, Math.trunc(value));
  for (; rest >= 0x80; rest = Math.floor(rest / 0x80)) bytes.push((rest % 0x80) | 0x80);
  return [...bytes, rest];
}

export function numberField(field: number, value: number): Buffer {
  return Buffer.from([...varint(field * 8 + WIRE.VARINT), ...varint(value)]);
}

/** A nested message is written even when it holds no field. */
export function messageField(field: number, parts: readonly Uint8Array[]): Buffer {
  const size = parts.reduce((sum, part) => sum + part.length, 0);
  return Buffer.concat([Buffer.from([...varint(field * 8 + WIRE.BYTES), ...varint(size)]), ...parts]);
}

/** Left out when empty. */
export const bytesField = (field: number, bytes: Uint8Array) =>
  bytes.length ? messageField(field, [bytes]) : NO_BYTES;

export const textField = (field: number, text: string) => bytesField(field, Buffer.from(text));

/**
 * The first value of each field number, for each of the two wire types. The bytes are views of the message, not copies.
 */
export interface Fields {
  readonly numbers: ReadonlyMap<number, number>;
  readonly bytes: ReadonlyMap<number, Buffer>;
}

export function readFields(message: Buffer): Fields {
  const numbers = new Map<number, number>();
  const bytes = new Map<number, Buffer>();
  let offset = 0;

  /** A negative number is read as 0, as it is written. */
  function readVarint(): number {
    let value = 0;
    for (let index = 0, scale = 1; index <= MAX_VARINT_BYTES; index++, scale *= 0x80) {
      const byte = message[offset++];
      if (byte === undefined) throw new Error('Unexpected end of protobuf message');
      value += (byte & 0x7f) * scale;
      if (byte < 0x80) return index < MAX_VARINT_BYTES ? value : 0;
    }
    throw new Error('Invalid protobuf varint');
  }

  function readBytes(): Buffer {
    const size = readVarint();
    if (offset + size > message.length) throw new Error('Invalid protobuf field length');
    return message.subarray(offset, (offset += size));
  }

  while (offset < message.length) {
    // Taken from the key's first byte, because a key beyond 53 bits has lost its low bits as a number.
    const wireType = message[offset]! & 0b111;
    const field = Math.floor(readVarint() / 8);
    if (wireType === WIRE.VARINT) keepFirst(numbers, field, readVarint());
    else if (wireType === WIRE.BYTES) keepFirst(bytes, field, readBytes());
    else if (wireType === WIRE.FIXED64) offset += 8;
    else if (wireType === WIRE.FIXED32) offset += 4;
    else throw new Error(`Unsupported protobuf wire type: ${wireType}`);
  }
  return { numbers, bytes };
}

function keepFirst<Value>(values: Map<number, Value>, field: number, value: Value): void {
  if (!values.has(field)) values.set(field, value);
}

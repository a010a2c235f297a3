// The binary frame of Seed TTS: a header of nibbles, the fields that it announces, a payload. Integers are big-endian.

export const MESSAGE_TYPES = {
  FULL_CLIENT_REQUEST: 1,
  AUDIO_ONLY_CLIENT: 2,
  FULL_SERVER_RESPONSE: 9,
  AUDIO_ONLY_SERVER: 11,
  FRONT_END_RESULT_SERVER: 12,
  ERROR: 15,
} as const;

/**
 * The flag is a single value, not a bit set, so a frame announces either an event or a sequence,
 * never both.
 */
export const FLAGS = {
  NO_SEQUENCE: 0,
  POSITIVE_SEQUENCE: 1,
  LAST_NO_SEQUENCE: 2,
  NEGATIVE_SEQUENCE: 3,
  WITH_EVENT: 4,
} as const;

export const SERIALIZATION = { RAW: 0, JSON: 1 } as const;
export const COMPRESSION = { NONE: 0, GZIP: 1 } as const;

export const EVENTS = {
  START_CONNECTION: 1,
  FINISH_CONNECTION: 2,
  CONNECTION_STARTED: 50,
  CONNECTION_FAILED: 51,
  CONNECTION_FINISHED: 52,
  START_SESSION: 100,
  CANCEL_SESSION: 101,
  FINISH_SESSION: 102,
  SESSION_STARTED: 150,
  SESSION_CANCELED: 151,
  SESSION_FINISHED: 152,
  SESSION_FAILED: 153,
  TASK_REQUEST: 200,
  UPDATE_CONFIG: 201,
  TTS_SENTENCE_START: 350,
  TTS_SENTENCE_END: 351,
  TTS_RESPONSE: 352,
  TTS_ENDED: 359,
} as const;

/** The events that belong to no session. */
export const CONNECTION_EVENTS: ReadonlySet<number> = new Set([
  EVENTS.START_CONNECTION,
  EVENTS.FINISH_CONNECTION,
  EVENTS.CONNECTION_STARTED,
  EVENTS.CONNECTION_FAILED,
  EVENTS.CONNECTION_FINISHED,
]);

/**
 * Error frames are left out because they carry an error code and no sequence, whatever their flag
 * says.
 */
export const SEQUENCED_TYPES: ReadonlySet<number> = new Set(
  Object.values(MESSAGE_TYPES).filter((type) => type !== MESSAGE_TYPES.ERROR),
);

const VERSION = 1;
/**
 * The size of every integer field and length prefix, and also the unit in which the header states
 * its own size.
 */
const WORD_BYTES = 4;

/** A field that the frame does not carry is 0 or empty. Serialization and compression are reported, not applied. */
export interface SeedTtsFrame {
  readonly version: number;
  readonly headerSize: number;
  readonly type: number;
  readonly flag: number;
  readonly serialization: number;
  readonly compression: number;
  readonly event: number;
  readonly sessionId: string;
  readonly connectionId: string;
  readonly sequence: number;
  readonly errorCode: number;
  readonly payload: Buffer;
}

/**
 * The encoder fixes the version and header size itself, and it never writes a connection
 * identifier, so callers cannot pass them.
 */
export type TtsFrameInput = Partial<Omit<SeedTtsFrame, 'version' | 'headerSize' | 'connectionId' | 'payload'>> & {
  readonly payload?: Uint8Array | string;
};

/**
 * Encoder and decoder share this test. If they disagreed, every field after the sequence would be
 * read four bytes off.
 */
const carriesSequence = (type: number, flag: number) =>
  (flag === FLAGS.POSITIVE_SEQUENCE || flag === FLAGS.NEGATIVE_SEQUENCE) && SEQUENCED_TYPES.has(type);

/**
 * Two values share a byte, so a larger one would alter the other half: type 2 with flag 16 would
 * give 0x30, which reads as type 3 with flag 0.
 */
function nibble(value: number, what: string): number {
  if (!Number.isInteger(value) || value < 0 || value > 15) throw new Error(`${what} must fit in four bits`);
  return value;
}

/** Encodes signed and unsigned numbers the same way: modulo 2^32. */
function word(value: number): Buffer {
  const bytes = Buffer.allocUnsafe(WORD_BYTES);
  bytes.writeUInt32BE(value >>> 0);
  return bytes;
}

/**
 * The prefix counts bytes after UTF-8 encoding, not characters, so "é" has length 2. Empty content
 * still yields a prefix of four zero bytes, which the decoder needs to find.
 */
function sized(content: Uint8Array | string): Uint8Array[] {
  const bytes = typeof content === 'string' ? Buffer.from(content) : content;
  if (!(bytes instanceof Uint8Array)) throw new Error('Seed TTS frame payload must be bytes or text');
  return [word(bytes.length), bytes];
}

export function encodeTtsFrame({
  type = MESSAGE_TYPES.FULL_CLIENT_REQUEST,
  flag = FLAGS.WITH_EVENT,
  serialization = SERIALIZATION.JSON,
  compression = COMPRESSION.NONE,
  event = 0,
  sessionId = '',
  errorCode = 0,
  sequence = 0,
  payload = '',
}: TtsFrameInput): Buffer {
  const kind = (nibble(type, 'message type') << 4) | nibble(flag, 'message flag');
  const encoding = (nibble(serialization, 'serialization') << 4) | nibble(compression, 'compression');
  // The first byte is 0x11: version 1 in the high half, a header of one word in the low half. The
  // fourth byte stays 0.
  const parts: Uint8Array[] = [Uint8Array.of((VERSION << 4) | 1, kind, encoding, 0)];
  if (flag === FLAGS.WITH_EVENT) {
    // Without this check the conversion to 32 bits would silently turn 1.5 into event 1.
    if (!Number.isInteger(event)) throw new Error('Seed TTS event must be an integer');
    parts.push(word(event));
    // Any event outside the connection set gets a session field, even if the identifier is empty.
    // That includes the default event 0.
    if (!CONNECTION_EVENTS.has(event)) parts.push(...sized(sessionId));
  }
  // The order of event, session, error code, sequence and payload is the wire order, and
  // decodeTtsFrame must read it the same way.
  if (type === MESSAGE_TYPES.ERROR) parts.push(word(errorCode));
  if (carriesSequence(type, flag)) parts.push(word(sequence));
  return Buffer.concat([...parts, ...sized(payload)]);
}

export type TtsEventOptions = Pick<TtsFrameInput, 'sessionId' | 'payload'>;

/**
 * The payload defaults to an empty JSON object because the frame declares JSON, and an empty text
 * would not parse as such.
 */
export function encodeTtsEvent(event: number, { sessionId, payload = '{}' }: TtsEventOptions = {}): Buffer {
  return encodeTtsFrame({ event, sessionId, payload });
}

function readHeader(frame: Buffer) {
  if (frame.length < WORD_BYTES) throw new Error(`Seed TTS frame is too short (${frame.length} bytes)`);
  const version = frame[0]! >> 4;
  if (version !== VERSION) throw new Error(`Unsupported Seed TTS protocol version ${version}`);
  // The low half counts words, so 2 means 8 bytes. The length check above ensures that the four
  // basic header bytes exist before any is read.
  const headerSize = (frame[0]! & 0xf) * WORD_BYTES;
  if (headerSize === 0 || headerSize > frame.length) throw new Error(`Invalid Seed TTS header size ${headerSize}`);
  return { headerSize, type: frame[1]! >> 4, flag: frame[1]! & 0xf };
}

export function decodeTtsFrame(frame: Buffer): SeedTtsFrame {
  const { headerSize, type, flag } = readHeader(frame);
  // Starting at the stated size, not at 4, skips header extensions that this decoder does not
  // interpret.
  let offset = headerSize;

  /** Skips a field and returns its start offset. */
  function take(size: number, what: string): number {
    // The bound is checked before the offset moves, so a false length fails here and never yields
    // a shortened field.
    if (offset + size > frame.length) throw new Error(`Seed TTS frame ended before ${what}`);
    offset += size;
    return offset - size;
  }
  const readSigned = (what: string) => frame.readInt32BE(take(WORD_BYTES, what));
  const readUnsigned = (what: string) => frame.readUInt32BE(take(WORD_BYTES, what));
  // Relies on arguments being evaluated from left to right: the second `offset` is read after take
  // has moved it. With a length of 3 at offset 4, the length read moves to 8, take returns 8 and
  // moves to 11, and the slice is 8 to 11.
  const readSized = (what: string) => frame.subarray(take(readUnsigned(`${what} length`), what), offset);

  const hasEvent = flag === FLAGS.WITH_EVENT;
  const event = hasEvent ? readSigned('event') : 0;
  const ofConnection = CONNECTION_EVENTS.has(event);
  // Without an event the value is 0, which is not a connection event either, so hasEvent must be
  // tested to avoid reading a session that is not there.
  const sessionId = hasEvent && !ofConnection ? readSized('session identifier').toString() : '';
  // Only a full server response names its connection. For other types, such as 12, the next length
  // belongs to the payload.
  const namesConnection = ofConnection && type === MESSAGE_TYPES.FULL_SERVER_RESPONSE;
  const connectionId = namesConnection ? readSized('connection identifier').toString() : '';
  const errorCode = type === MESSAGE_TYPES.ERROR ? readUnsigned('error code') : 0;
  const sequence = carriesSequence(type, flag) ? readSigned('sequence') : 0;
  // Copied, so the payload neither changes with the received buffer nor keeps it in memory.
  const payload = Buffer.from(readSized('payload'));
  if (offset < frame.length) throw new Error(`Seed TTS frame has ${frame.length - offset} unexpected trailing bytes`);

  // The freeze is shallow: fields cannot be reassigned, but the payload's bytes can still be
  // written.
  return Object.freeze({
    version: VERSION,
    headerSize,
    type,
    flag,
    serialization: frame[2]! >> 4,
    compression: frame[2]! & 0xf,
    event,
    sessionId,
    connectionId,
    sequence,
    errorCode,
    payload,
  });
}

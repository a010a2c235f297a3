// The binary frames of Seed TTS, written apart from the application's codec so that each checks the other.
// Four bytes of header, then big-endian numbers and length-prefixed fields. Only frames with an event are known here.

export const seedTypes = { request: 1, response: 9, audio: 11, error: 15 } as const;

export const seedEvents = {
  startConnection: 1,
  finishConnection: 2,
  connectionStarted: 50,
  connectionFailed: 51,
  connectionFinished: 52,
  startSession: 100,
  finishSession: 102,
  sessionStarted: 150,
  sessionFinished: 152,
  sessionFailed: 153,
  taskRequest: 200,
  sentenceStart: 350,
  sentenceEnd: 351,
  audio: 352,
  ttsEnded: 359,
} as const;

export interface SeedFrame {
  readonly type: number;
  /** In an error frame, its code. */
  readonly event: number;
  /** Of the session; of the connection in the server's connection events; else empty. */
  readonly id: string;
  readonly payload: Buffer;
}

function headerOf(type: number): Buffer {
  const [versionAndSize, withEvent, json] = [0x11, 4, 0x10];
  const flags = type === seedTypes.error ? 0 : withEvent;
  return Buffer.of(versionAndSize, (type << 4) | flags, type === seedTypes.audio ? 0 : json, 0);
}

const carriesId = (type: number, event: number) => type !== seedTypes.error && event > seedEvents.finishConnection;

function number(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}

export function encodeSeedFrame({ type, event, id, payload }: SeedFrame): Buffer {
  const fields = carriesId(type, event) ? [Buffer.from(id), payload] : [payload];
  return Buffer.concat([headerOf(type), number(event), ...fields.flatMap((field) => [number(field.length), field])]);
}

export function decodeSeedFrame(frame: Buffer): SeedFrame {
  let offset = 0;
  function take(count: number): Buffer {
    if (offset + count > frame.length) throw new Error('Invalid frame: it is cut off.');
    return frame.subarray(offset, (offset += count));
  }
  const field = () => take(take(4).readUInt32BE());

  const header = take(4);
  const type = header.readUInt8(1) >> 4;
  if (!header.equals(headerOf(type))) throw new Error(`Invalid frame: its header is ${header.toString('hex')}.`);
  const event = take(4).readUInt32BE();
  const id = carriesId(type, event) ? field().toString() : '';
  const payload = field();
  if (offset < frame.length) throw new Error('Invalid frame: bytes follow its payload.');
  return { type, event, id, payload };
}

export const jsonFrame = (type: number, event: number, id: string, payload: object = {}) =>
  encodeSeedFrame({ type, event, id, payload: Buffer.from(JSON.stringify(payload)) });

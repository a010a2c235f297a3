// Random and mutated frames into every decoder of provider frames: each is read, or refused in the decoder's own words.
// By hand: `npm run long -- hostile-frames [frames] [seed]`.
import { createCipheriv, hash } from 'node:crypto';
import { memoryInUse } from '../../desktop/src/base/testing/memory-in-use.ts';
import { mapVolcengineAstResponse } from '../../desktop/src/providers/gateway/relays/volcengine-events.ts';
import { decodeResponse } from '../../desktop/src/providers/volcengine/volcengine-ast-codec.ts';
import { decodeTtsFrame, encodeTtsFrame } from '../../desktop/src/providers/volcengine/volcengine-tts-codec.ts';
import { errorMessage } from '../../desktop/src/shared/errors.ts';
import { classifyQwenServerFrame } from '../../desktop/src/shared/providers/qwen-frames.ts';
import { parseJson } from '../../desktop/src/shared/values.ts';
import { astResponse } from '../../stand-ins/speech/volcengine/ast-messages.ts';

/**
 * Feeds damaged frames to three decoders and tells a proper refusal from a crash by the text of
 * the error. Each decoder brings good samples, a way to read and a pattern for its refusals.
 * `hostileFrames` turns the samples into an endless, repeatable series, and `feed` counts how many
 * were read or refused, or stops at the first crash. Run directly, the file also measures the
 * memory around each decoder's frames.
 */
export interface Decoder {
  /** Good frames, to be mutated. */
  readonly samples: readonly Uint8Array[];
  /**
   * What it returns is ignored: returning counts as read, and throwing is judged by `refusal`.
   */
  read(frame: Buffer): unknown;
  /** Any other error, such as a read beyond the buffer, is a crash. */
  readonly refusal: RegExp;
}

const sound = Buffer.alloc(200, 0x9c);
const responseMeta = { sessionId: 'session', statusCode: 45_000_001, message: 'failed' };

export const decoders: Record<string, Decoder> = {
  'Volcengine translation': {
    samples: [
      { responseMeta, event: 153 },
      { responseMeta, event: 352, data: sound },
      { event: 652, text: '欢迎来到直播间', startTime: 500, endTime: 200_000 },
    ].map(astResponse.encode),
    // Goes beyond decoding: the decoded message is also mapped and serialised, so an error in
    // either step counts as a crash too.
    read: (frame) => JSON.stringify(mapVolcengineAstResponse(decodeResponse(frame))),
    refusal: /^(Invalid|Unexpected end of|Unsupported) protobuf /,
  },
  'Seed TTS': {
    samples: [
      { type: 11, event: 352, sessionId: 'session', payload: sound },
      { type: 11, flag: 3, sequence: -1, payload: sound },
      { type: 9, event: 50, payload: '\0\0\0\0' },
      { type: 15, flag: 0, errorCode: 55_000_000, payload: '{}' },
    ].map(encodeTtsFrame),
    read: decodeTtsFrame,
    refusal: /^(Seed TTS frame|Unsupported Seed TTS|Invalid Seed TTS) /,
  },
  Qwen: {
    samples: [
      { type: 'response.audio.delta', delta: sound.toString('base64') },
      { type: 'error', error: { type: 'qwen-legacy-error', code: 'E1', detail_length: 4 } },
      { code: 'InvalidApiKey', message: '密钥不对', request_id: 'r-1' },
    ].map((frame) => Buffer.from(JSON.stringify(frame))),
    // The classifier reports an invalid frame as a verdict. Throwing its reason gives `feed` the
    // same kind of refusal as the other decoders.
    read(frame) {
      const verdict = classifyQwenServerFrame(parseJson(frame.toString()));
      if (verdict.kind === 'invalid') throw new Error(verdict.reason);
    },
    refusal: /^non-object$|-discriminator$/,
  },
};

/** A cipher's key stream, so that a seed repeats a run. */
function hostileFrames(samples: Decoder['samples'], seed: string): () => Buffer {
  // SHA-256 yields the 32 bytes that an AES-256 key needs. Encrypting zeros gives the bare key
  // stream, and each call continues where the last one ended. One draw more, or in another order,
  // therefore changes all later frames of a seed.
  const stream = createCipheriv('aes-256-ctr', hash('sha256', seed, 'buffer'), Buffer.alloc(16));
  const randomBytes = (count: number) => stream.update(Buffer.alloc(count));
  // Gives 0 to `limit` - 1 and uses up four bytes of the stream. The limit must not be 0, since
  // the remainder would then be NaN.
  const below = (limit: number) => randomBytes(4).readUInt32LE() % limit;
  const anyOf = <Item>(items: readonly Item[]) => items[below(items.length)]!;
  // `at` may equal the frame's length. Cutting there removes nothing, inserting there appends, and
  // the ends of the fills are capped because `fill` throws beyond the buffer.
  const mutations: ((frame: Buffer, at: number) => Buffer)[] = [
    () => randomBytes(below(64)),
    (frame, at) => frame.subarray(0, at),
    (frame, at) => frame.fill(below(256), at, Math.min(frame.length, at + 1)),
    (frame, at) => frame.fill(0xff, at, Math.min(frame.length, at + below(12))),
    (frame, at) => Buffer.concat([frame.subarray(0, at), randomBytes(below(8)), frame.subarray(at)]),
    (frame, at) => Buffer.concat([frame.subarray(0, at), anyOf(samples)]),
  ];
  return () => {
    // Some mutations write in place, so the sample is copied first; otherwise the damage would
    // pile up in the samples.
    let frame: Buffer = Buffer.from(anyOf(samples));
    // `below(3)` is 0, 1 or 2, which makes one to three mutations. The position is drawn from the
    // current length plus one, so a frame already cut to nothing still gives a valid limit of 1.
    for (let left = below(3); left >= 0; left--) frame = anyOf(mutations)(frame, below(frame.length + 1));
    return frame;
  };
}

/** Throws at the first crash, naming the frame. */
export function feed(decoder: Decoder, frames: number, seed: string) {
  const nextFrame = hostileFrames(decoder.samples, seed);
  let refused = 0;
  for (let count = 0; count < frames; count++) {
    const frame = nextFrame();
    try {
      decoder.read(frame);
    } catch (cause) {
      if (!decoder.refusal.test(errorMessage(cause))) throw new Error(`Crashed on ${frame.toString('hex')}`, { cause });
      refused++;
    }
  }
  return { read: frames - refused, refused };
}

if (import.meta.main) {
  const [frames = '1000000', seed = crypto.randomUUID()] = process.argv.slice(2);
  // Printed before the first frame, so that a run that crashes can be repeated.
  console.log(`seed ${seed}`);
  for (const [title, decoder] of Object.entries(decoders)) {
    // Lets lasting first-use allocations happen before the first measurement, so that they do not
    // count as growth.
    feed(decoder, 10_000, 'warming up');
    const before = memoryInUse();
    const counts = feed(decoder, Number(frames), seed);
    const grownBytes = memoryInUse() - before;
    console.log(title, { ...counts, grownBytes });
    // The engine remembers the shapes of parsed JSON, which levels off at about one megabyte.
    if (grownBytes > 2e6) process.exitCode = 1;
  }
}

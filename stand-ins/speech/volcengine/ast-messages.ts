// The messages of Volcengine's speech translation. A library reads and writes them, so that it checks the application's
// own codec.
import protobuf from 'protobufjs';

// In proto2 an absent field stays apart from an empty one, so a test sees exactly what was written. The numbers of
// `billing` and its fields, and of `spkChg`, are our guess: the application reads none of them.
const { root } = protobuf.parse(`
  syntax = "proto2";
  message RequestMeta  { optional string sessionId = 6; }
  message User         { optional string uid = 1; optional string did = 2; }
  message Audio        { optional string format = 4; optional string codec = 5; optional int32 rate = 7;
                         optional int32 bits = 8; optional int32 channel = 9; optional bytes binaryData = 14; }
  message Pair         { optional string source = 1; optional string target = 2; }
  message Corpus       { repeated Pair glossary = 10; }
  message Parameters   { optional string mode = 1; optional string sourceLanguage = 2;
                         optional string targetLanguage = 3; optional Corpus corpus = 100; }
  message Request      { optional RequestMeta requestMeta = 1; optional int32 event = 2; optional User user = 3;
                         optional Audio sourceAudio = 4; optional Audio targetAudio = 5; optional Parameters request = 6; }
  message ResponseMeta { optional string sessionId = 1; optional int32 sequence = 2; optional int32 statusCode = 3;
                         optional string message = 4; optional Billing billing = 5; }
  message Billing      { repeated Item items = 1; optional int64 durationMsec = 2; }
  message Item         { optional string unit = 1; optional float quantity = 2; }
  message Response     { optional ResponseMeta responseMeta = 1; optional int32 event = 2; optional bytes data = 3;
                         optional string text = 4; optional int32 startTime = 5; optional int32 endTime = 6;
                         optional bool spkChg = 7; optional int32 mutedDurationMs = 8; }
`);

export const astEvents = {
  startSession: 100,
  finishSession: 102,
  sessionStarted: 150,
  sessionFinished: 152,
  sessionFailed: 153,
  usage: 154,
  taskRequest: 200,
  audioMuted: 250,
  audioStarted: 350,
  audioFinished: 351,
  audio: 352,
  sourceStarted: 650,
  sourcePartial: 651,
  sourceFinal: 652,
  translationStarted: 653,
  translationPartial: 654,
  translationFinal: 655,
} as const;

/**
 * These names must be spelled as in the schema above. `codecOf` only casts, so the compiler does
 * not compare the two, and the encoder passes over a property it does not know without an error.
 */
interface AstAudio {
  format?: string;
  codec?: string;
  rate?: number;
  bits?: number;
  channel?: number;
  binaryData?: Uint8Array;
}

export interface AstRequest {
  requestMeta?: { sessionId?: string };
  event?: number;
  user?: { uid?: string; did?: string };
  sourceAudio?: AstAudio;
  targetAudio?: AstAudio;
  request?: {
    mode?: string;
    sourceLanguage?: string;
    targetLanguage?: string;
    corpus?: { glossary?: { source?: string; target?: string }[] };
  };
}

export interface AstBilling {
  items?: { unit?: string; quantity?: number }[];
  durationMsec?: number;
}

export interface AstResponse {
  responseMeta?: {
    sessionId?: string;
    sequence?: number;
    statusCode?: number;
    message?: string;
    /**
     * Filled for a `usage` response only; in the others the key is absent.
     */
    billing?: AstBilling;
  };
  event?: number;
  data?: Uint8Array;
  text?: string;
  startTime?: number;
  endTime?: number;
  spkChg?: boolean;
  mutedDurationMs?: number;
}

/**
 * `lookupType` throws while the module loads if the schema lacks the name. `toObject` gets no
 * options, so a field that was not on the wire is missing from the result instead of holding a
 * default, and so is a repeated field without items. Bytes that end inside a field make `decode`
 * throw, which the server answers with an error frame.
 */
function codecOf<Message extends object>(messageName: string) {
  const type = root.lookupType(messageName);
  return {
    encode: (message: Message): Uint8Array => type.encode(message).finish(),
    decode: (bytes: Uint8Array) => type.toObject(type.decode(bytes)) as Message,
  };
}

export const astRequest = codecOf<AstRequest>('Request');
export const astResponse = codecOf<AstResponse>('Response');

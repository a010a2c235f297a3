// The stand-in of Volcengine's speech translation (AST v4): one session a connection.
import { createInterpreter, type Interpreter, type TextWriter, type Turn } from '../answering/interpreter.ts';
import { readDelivery } from '../answering/voice.ts';
import { OVERSIZED_BYTES, type FaultFrames } from '../faults.ts';
import type { Sentence } from '../script.ts';
import { startStandIn, type Call, type Conversation, type StandIn, type StandInOptions } from '../server.ts';
import {
  astEvents,
  astRequest,
  astResponse,
  type AstBilling,
  type AstRequest,
  type AstResponse,
} from './ast-messages.ts';
import { volcengineAccess } from './volcengine-access.ts';

export type VolcengineAstStandIn = StandIn<AstRequest>;

const SILENCE_MS = 600;
/** Of the first report of a silence. The next ones follow every second. */
const MUTED_AFTER_MS = 2000;
/** The documents leave open how often it says what it charges, and whether also in silence. */
const USAGE_EVERY_MS = 1000;
const BYTES_PER_MS = 32;
const TOKENS_PER_MS = 0.0125;
const STATUS_OK = 20_000_000;
const STATUS_FAILED = 45_000_001;

const failure = (message: string, event?: number) =>
  astResponse.encode({ responseMeta: { statusCode: STATUS_FAILED, message }, event });

const faultFrames: FaultFrames = {
  malformed: () => astResponse.encode({ event: astEvents.sourcePartial, text: 'cut off' }).subarray(0, -2),
  oversized: () => astResponse.encode({ event: astEvents.audio, data: Buffer.alloc(OVERSIZED_BYTES) }),
  unknown: () => astResponse.encode({ event: 999 }),
  error: (message) => failure(message, astEvents.sessionFailed),
  // For a request that it cannot even read.
  'legacy-error': (message) => failure(message),
};

function astTurn(send: (response: AstResponse) => void, voiceRate: number | null, sentence: Sentence): Turn {
  let startTime = 0;
  let endTime = 0;
  const writer = (side: 'source' | 'translation'): TextWriter => ({
    partial(text, before) {
      if (before === '') send({ event: astEvents[`${side}Started`], startTime, spkChg: false });
      send({ event: astEvents[`${side}Partial`], text });
    },
    final(span) {
      endTime = span.endMs;
      send({ event: astEvents[`${side}Final`], text: sentence[side], startTime, endTime });
    },
  });
  const voice = (sampleRate: number): Turn['voice'] => ({
    sampleRate,
    started: () => send({ event: astEvents.audioStarted, startTime }),
    audio: (data) => send({ event: astEvents.audio, data }),
    ended: () => send({ event: astEvents.audioFinished, startTime, endTime }),
  });
  return {
    started: (startMs) => void (startTime = startMs),
    source: writer('source'),
    translation: writer('translation'),
    voice: voiceRate ? voice(voiceRate) : undefined,
  };
}

/** The rate of the translated speech that a StartSession asks for; null when it asks for text only. */
function readStart({ request, sourceAudio, targetAudio }: AstRequest): number | null {
  if (sourceAudio?.rate !== 16000 || sourceAudio.bits !== 16 || sourceAudio.channel !== 1)
    throw new Error('Invalid parameter: the source audio must be 16 kHz, 16 bits, mono.');
  if (!request?.sourceLanguage || !request.targetLanguage) throw new Error('Invalid parameter: a language is missing.');
  if (request.mode === 's2t') return null;
  if (request.mode !== 's2s' || targetAudio?.format !== 'pcm') throw new Error('Invalid parameter: mode.');
  return readDelivery(targetAudio.rate, 1).sampleRate;
}

function converse(call: Call): Conversation<AstRequest> {
  let session: { readonly id: string; readonly interpreter: Interpreter } | undefined;
  let sequence = 0;
  let unchargedMs = 0;

  function send(response: AstResponse, billing?: AstBilling): void {
    const status = { sequence: sequence++, statusCode: STATUS_OK, message: 'OK' };
    const responseMeta = { sessionId: session?.id, ...status, ...(billing && { billing }) };
    call.line.send(astResponse.encode({ responseMeta, ...response }));
  }

  function reportSilence(ms: number): void {
    if (ms >= MUTED_AFTER_MS && ms % 1000 === 0) send({ event: astEvents.audioMuted, mutedDurationMs: ms });
  }

  function charge(audio: Uint8Array): void {
    unchargedMs += audio.length / BYTES_PER_MS;
    for (; unchargedMs >= USAGE_EVERY_MS; unchargedMs -= USAGE_EVERY_MS) {
      const items = [{ unit: 'input_audio_tokens', quantity: USAGE_EVERY_MS * TOKENS_PER_MS }];
      send({ event: astEvents.usage }, { items, durationMsec: USAGE_EVERY_MS });
    }
  }

  function start(id: string, voiceRate: number | null): void {
    const newTurn = (sentence: Sentence) => astTurn(send, voiceRate, sentence);
    session = { id, interpreter: createInterpreter(call, SILENCE_MS, newTurn, reportSilence) };
    send({ event: astEvents.sessionStarted });
  }

  function finished(): void {
    send({ event: astEvents.sessionFinished });
    call.line.finish();
  }

  function receive(request: AstRequest): void {
    const id = request.requestMeta?.sessionId;
    if (request.event === astEvents.startSession && id && !session) return start(id, readStart(request));
    if (!session || id !== session.id) throw new Error('Invalid request: no such session.');
    if (request.event === astEvents.finishSession) return session.interpreter.finish(finished);
    if (request.event !== astEvents.taskRequest) throw new Error(`Invalid request: event ${request.event}.`);
    const audio = request.sourceAudio?.binaryData;
    if (!audio) return;
    session.interpreter.hear(audio);
    charge(audio);
  }

  return { receive, faultFrames };
}

export function startVolcengineAst(options: StandInOptions = {}): Promise<VolcengineAstStandIn> {
  const audioOf = (request: AstRequest) => request.sourceAudio?.binaryData;
  const path = '/api/v4/ast/v2/translate';
  return startStandIn({ ...volcengineAccess, path, decode: astRequest.decode, audioOf, converse }, options);
}

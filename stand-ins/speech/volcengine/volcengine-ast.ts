// The stand-in of Volcengine's speech translation (AST v4): one session a connection.
import { createInterpreter, type Interpreter, type Say, type Turn } from '../answering/interpreter.ts';
import { atRate } from '../answering/sound.ts';
import { readDelivery, speak } from '../answering/voice.ts';
import { OVERSIZED_BYTES, type FaultFrames } from '../faults.ts';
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
/** So much speech brings the next piece of its text. The translation comes when the sentence is whole. */
const STEP_MS = 400;
/**
 * A sentence of 9 characters is told in 5 steps; what is left when the speech ends sooner comes at
 * once.
 */
const CHARACTERS_PER_STEP = 2;
/** After the pause that ended a sentence, and again between its two texts. */
const FINAL_MS = 80;
/** Whoever never pauses is answered all the same. */
const LONGEST_MS = 10_000;
/**
 * 16,000 samples a second of 2 bytes each, in one channel. `readStart` refuses other formats, so
 * the division in `receive` holds.
 */
const BYTES_PER_MS = 32;
const TOKENS_PER_MS = 0.0125;
const STATUS_OK = 20_000_000;
const STATUS_FAILED = 45_000_001;

/**
 * Without an `event` the field is not written at all, which sets the legacy error apart from a
 * failed session.
 */
const failure = (message: string, event?: number) =>
  astResponse.encode({ responseMeta: { statusCode: STATUS_FAILED, message }, event });

/**
 * Encoded without the `send` of a conversation, so they hold no session id or sequence and all
 * connections can share them.
 */
const faultFrames: FaultFrames = {
  // `text` is written last with a length of 7, and only 5 of its bytes remain, so decoding fails.
  malformed: () => astResponse.encode({ event: astEvents.sourcePartial, text: 'cut off' }).subarray(0, -2),
  oversized: () => astResponse.encode({ event: astEvents.audio, data: Buffer.alloc(OVERSIZED_BYTES) }),
  unknown: () => astResponse.encode({ event: 999 }),
  error: (message) => failure(message, astEvents.sessionFailed),
  // For a request that it cannot even read.
  'legacy-error': (message) => failure(message),
};

interface AstTurn {
  readonly call: Call;
  readonly send: (response: AstResponse) => void;
  /** Null for text only. */
  readonly voiceRate: number | null;
  readonly say: Say;
  /** Follows each sentence. */
  readonly charge: () => void;
}

/**
 * Takes its sentence from the script when the turn is made, whatever the client really says. The
 * callbacks below tell that sentence in step with the speech that is heard.
 */
function astTurn({ call, send, voiceRate, say, charge }: AstTurn): Turn {
  const { line } = call;
  const sentence = call.nextSentence();
  // With the `u` flag the split goes by code points, so a character outside the basic plane is not
  // torn in two.
  const characters = sentence.source.split(/(?:)/u);
  // Filled by `began` and `ended`, and read when a message is sent; `endTime` is 0 until the
  // speech has ended.
  const span = { startTime: 0, endTime: 0 };

  // Each partial holds only the new piece, not the text so far, and its times are 0.
  function tell(side: 'source' | 'translation', pieces: readonly string[]): void {
    for (const text of pieces) send({ event: astEvents[`${side}Partial`], text, startTime: 0, endTime: 0 });
  }

  function tellSource(): void {
    // Whatever `grew` has not told yet, so that the partials joined give the whole source. With
    // nothing left, only the final text is sent.
    tell('source', characters.splice(0));
    send({ event: astEvents.sourceFinal, text: sentence.source, ...span });
  }

  function tellTranslation(): void {
    send({ event: astEvents.translationStarted, startTime: span.startTime, spkChg: false });
    tell('translation', sentence.translation.split(/(?= )/));
    send({ event: astEvents.translationFinal, text: sentence.translation, ...span });
  }

  async function speakTranslation(sampleRate: number): Promise<void> {
    send({ event: astEvents.audioStarted, startTime: span.startTime });
    await speak(line, atRate(sentence.sound, sampleRate), (data) => send({ event: astEvents.audio, data }));
    send({ event: astEvents.audioFinished, ...span });
  }

  return {
    began(startTime) {
      span.startTime = startTime;
      send({ event: astEvents.sourceStarted, startTime, spkChg: false });
    },
    grew: () => tell('source', characters.splice(0, CHARACTERS_PER_STEP)),
    async ended(endTime) {
      span.endTime = endTime;
      // The fault swaps whole blocks: each function still sends its own partials before its final
      // text.
      for (const tellText of line.suffers('out-of-order')
        ? [tellTranslation, tellSource]
        : [tellSource, tellTranslation]) {
        await line.wait(FINAL_MS);
        tellText();
      }
      charge();
      // Handed over as a function, so that the speech starts when `say` calls it and not here.
      if (voiceRate) say(() => speakTranslation(voiceRate));
    },
  };
}

/** The rate of the translated speech that a StartSession asks for; null when it asks for text only. */
function readStart({ request, sourceAudio, targetAudio }: AstRequest): number | null {
  if (sourceAudio?.rate !== 16000 || sourceAudio.bits !== 16 || sourceAudio.channel !== 1)
    throw new Error('Invalid parameter: the source audio must be 16 kHz, 16 bits, mono.');
  if (!request?.sourceLanguage || !request.targetLanguage) throw new Error('Invalid parameter: a language is missing.');
  // Text only, so `targetAudio` is not looked at.
  if (request.mode === 's2t') return null;
  if (request.mode !== 's2s' || targetAudio?.format !== 'pcm') throw new Error('Invalid parameter: mode.');
  return readDelivery(targetAudio.rate, 1).sampleRate;
}

function converse(call: Call): Conversation<AstRequest> {
  // Set once and not cleared, so a connection has one session. A start that `readStart` refuses
  // leaves it unset, and the client may try again.
  let session: { readonly id: string; readonly interpreter: Interpreter } | undefined;
  let sentences = 0;
  let unchargedMs = 0;

  /** All that belongs to one sentence has its number. */
  function send(response: AstResponse, sequence = sentences, billing?: AstBilling): void {
    const status = { sequence, statusCode: STATUS_OK, message: 'OK' };
    const responseMeta = { sessionId: session?.id, ...status, ...(billing && { billing }) };
    call.line.send(astResponse.encode({ responseMeta, ...response }));
  }

  function reportSilence(ms: number): void {
    // 2000 and 3000 are reported, 1000 and 2500 are not.
    if (ms >= MUTED_AFTER_MS && ms % 1000 === 0) send({ event: astEvents.audioMuted, mutedDurationMs: ms });
  }

  /** For what was heard since the last time. */
  function charge(): void {
    // 3200 ms come to 40 tokens. The duration is rounded because its field takes whole numbers,
    // while the quantity is a float.
    const items = [{ unit: 'input_audio_tokens', quantity: unchargedMs * TOKENS_PER_MS }];
    send({ event: astEvents.usage }, sentences, { items, durationMsec: Math.round(unchargedMs) });
    unchargedMs = 0;
  }

  function start(id: string, voiceRate: number | null): void {
    function newTurn(say: Say): Turn {
      // Kept for the turn, because `sentences` may have moved on while this one is still being
      // spoken.
      const sequence = ++sentences;
      return astTurn({ call, send: (response) => send(response, sequence), voiceRate, say, charge });
    }
    const pace = { silenceMs: SILENCE_MS, longestMs: LONGEST_MS, stepMs: STEP_MS };
    // Must come before the answer, which takes its session id from here.
    session = { id, interpreter: createInterpreter({ ...pace, isQuiet: reportSilence }, newTurn) };
    send({ event: astEvents.sessionStarted });
  }

  function finished(): void {
    // Covers what was heard after the last sentence, and has to go out before the line is
    // finished.
    charge();
    send({ event: astEvents.sessionFinished });
    call.line.finish();
  }

  function receive(request: AstRequest): void {
    const id = request.requestMeta?.sessionId;
    // `readStart` runs before `start`, so a bad parameter throws while there is no session yet.
    if (request.event === astEvents.startSession && id && !session) return start(id, readStart(request));
    if (!session || id !== session.id) throw new Error('Invalid request: no such session.');
    if (request.event === astEvents.finishSession) return session.interpreter.finish(finished);
    if (request.event !== astEvents.taskRequest) throw new Error(`Invalid request: event ${request.event}.`);
    const audio = request.sourceAudio?.binaryData;
    // A task request without audio is passed over without an error.
    if (!audio) return;
    // 3200 bytes add 100 ms. It is counted before the interpreter hears it, so that a charge made
    // from there includes it.
    unchargedMs += audio.length / BYTES_PER_MS;
    session.interpreter.hear(audio);
  }

  return { receive, faultFrames };
}

/**
 * `audioOf` lets a test read the uploaded PCM back through `audio()`. No header has to be unique
 * here.
 */
export function startVolcengineAst(options: StandInOptions = {}): Promise<VolcengineAstStandIn> {
  const audioOf = (request: AstRequest) => request.sourceAudio?.binaryData;
  const path = '/api/v4/ast/v2/translate';
  return startStandIn({ ...volcengineAccess, path, decode: astRequest.decode, audioOf, converse }, options);
}

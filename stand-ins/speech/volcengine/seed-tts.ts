// The stand-in of Seed TTS 2.0: one connection, and on it one session after another.
import { randomUUID } from 'node:crypto';
import { asRecord, parseJson, textOf, type PlainRecord } from '../../../desktop/src/shared/values.ts';
import { readDelivery, synthesize, type Delivery } from '../answering/voice.ts';
import { OVERSIZED_BYTES, type FaultFrames } from '../faults.ts';
import { startStandIn, type Call, type Conversation, type StandIn, type StandInOptions } from '../server.ts';
import { decodeSeedFrame, encodeSeedFrame, jsonFrame, seedEvents, seedTypes } from './seed-tts-frames.ts';
import { readAloud, readingOf, type Reading } from './seed-tts-reading.ts';
import { volcengineAccess } from './volcengine-access.ts';

/**
 * `sessionId` is empty for the two events that concern the connection, since their frames carry no
 * id.
 */
export interface SeedTtsRequest {
  readonly event: number;
  readonly sessionId: string;
  readonly payload: PlainRecord;
}
export type SeedTtsStandIn = StandIn<SeedTtsRequest>;

/**
 * `text` grows with each task request. Once `speaking` is set, the session takes neither more text
 * nor a second finish.
 */
interface Session {
  readonly id: string;
  readonly delivery: Delivery;
  readonly reading: Reading;
  text: string;
  speaking: boolean;
}

const STATUS_OK = 20_000_000;
const STATUS_FAILED = 55_000_000;

const response = (event: number, id: string, payload?: object) => jsonFrame(seedTypes.response, event, id, payload);
const audioFrame = (id: string, payload: Buffer) =>
  encodeSeedFrame({ type: seedTypes.audio, event: seedEvents.audio, id, payload });

function decode(frame: Buffer): SeedTtsRequest {
  const { type, event, id, payload } = decodeSeedFrame(frame);
  if (type !== seedTypes.request) throw new Error(`Invalid frame: type ${type}.`);
  return { event, sessionId: id, payload: asRecord(parseJson(payload.toString())) };
}

/**
 * `speech_rate` is a percentage on top of normal speed: 50 gives 1.5, -50 gives 0.5, and none
 * gives 1. Whatever is refused here throws before `receive` stores the session, so the client may
 * start another.
 */
function newSession(id: string, parameters: PlainRecord): Session {
  const { speaker, audio_params } = parameters;
  const { format, sample_rate, speech_rate = 0 } = asRecord(audio_params);
  if (!speaker) throw new Error('Invalid parameter: speaker.');
  if (format !== 'pcm') throw new Error('Invalid parameter: format.');
  const delivery = readDelivery(sample_rate, 1 + Number(speech_rate) / 100);
  return { id, delivery, reading: readingOf(parameters), text: '', speaking: false };
}

/**
 * The turns are startConnection, then any number of sessions (startSession, taskRequest,
 * finishSession), then finishConnection. `connectionId` and `session` hold the state, and
 * `receive` checks each event against them.
 */
function converse(call: Call): Conversation<SeedTtsRequest> {
  const { send, finish } = call.line;
  let connectionId = '';
  let session: Session | null = null;

  function say({ id, text, delivery, reading }: Session): void {
    if (!text.trim()) throw new Error('Invalid request: the session has no text.');
    const spoken = readAloud(text, reading);
    if (typeof spoken !== 'string') {
      // The failed session makes room, so the next startSession is in turn. The answer still has
      // its `id`, taken from the argument.
      session = null;
      return send(response(seedEvents.sessionFailed, id, spoken));
    }
    // Carries the text as it was sent, while `spoken` may lack what stood in brackets.
    send(response(seedEvents.sentenceStart, id, { text }));
    void synthesize(call, spoken, delivery, {
      audio(pcm) {
        // A frame may end anywhere, also in the middle of a sample.
        send(audioFrame(id, pcm.subarray(0, -1)));
        // A chunk of 640 bytes thus goes out as 639 and 1, and a client has to carry the odd byte
        // over to the next frame.
        send(audioFrame(id, pcm.subarray(-1)));
      },
      ended() {
        // While this is set, a startSession is out of turn.
        session = null;
        send(response(seedEvents.sentenceEnd, id, { text }));
        send(response(seedEvents.ttsEnded, id));
        send(response(seedEvents.sessionFinished, id, { status_code: STATUS_OK, message: 'OK' }));
      },
    });
  }

  function receive({ event, sessionId, payload }: SeedTtsRequest): void {
    const parameters = asRecord(payload.req_params);
    // Null for another session's id and while the session speaks, so late text ends in the error
    // below.
    const open = session?.id === sessionId && !session.speaking ? session : null;
    if (event === seedEvents.startConnection && !connectionId) {
      connectionId = randomUUID();
      send(response(seedEvents.connectionStarted, connectionId));
    } else if (event === seedEvents.startSession && connectionId && !session) {
      // Both this and `newSession` may throw; the server's message handler turns that into an
      // error frame.
      call.requireKnown(parameters.speaker);
      session = newSession(sessionId, parameters);
      send(response(seedEvents.sessionStarted, sessionId));
    } else if (event === seedEvents.taskRequest && open) {
      open.text += textOf(parameters.text);
    } else if (event === seedEvents.finishSession && open) {
      open.speaking = true;
      say(open);
    } else if (event === seedEvents.finishConnection) {
      send(response(seedEvents.connectionFinished, connectionId));
      finish();
    } else throw new Error(`Invalid request: event ${event} is out of turn.`);
  }

  const sessionId = () => session?.id ?? '';
  const faultFrames: FaultFrames = {
    // The length field still says 8 but only 6 bytes follow, so a decoder finds the frame cut off.
    malformed: () => audioFrame(sessionId(), Buffer.alloc(8)).subarray(0, -2),
    oversized: () => audioFrame(sessionId(), Buffer.alloc(OVERSIZED_BYTES)),
    unknown: () => response(999, sessionId()),
    error(message) {
      // Before startConnection has been answered there is no session that could fail.
      const event = connectionId ? seedEvents.sessionFailed : seedEvents.connectionFailed;
      return response(event, sessionId(), { status_code: STATUS_FAILED, message });
    },
    'legacy-error': (message) => jsonFrame(seedTypes.error, STATUS_FAILED, '', { error: message }),
  };
  return { receive, faultFrames };
}

/**
 * A second dial with the same connect id is refused with 400. There is no `audioOf`, so `audio()`
 * of these connections is empty.
 */
export function startSeedTts(options: StandInOptions = {}): Promise<SeedTtsStandIn> {
  const service = { path: '/api/v3/tts/bidirection', uniqueHeader: 'x-api-connect-id', decode, converse };
  return startStandIn({ ...volcengineAccess, ...service }, options);
}

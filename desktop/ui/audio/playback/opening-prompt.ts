// Plays the opening that a platform's server speaks before translation starts. It fails unless all of it is played.
import { TTS_SAMPLE_RATE } from '../../../src/shared/providers/realtime-events.ts';
import { systemTimers, type Timers } from '../../../src/shared/timers.ts';
import { asRecord } from '../../../src/shared/values.ts';
import { decodeBase64Pcm16 } from '../pcm16.ts';
import { closeSocket, openWebSocket, type SocketFactory } from '../text-socket.ts';
import type { AudioGraph, AudioStage } from './audio-graph.ts';
import { schedulePcm, type ScheduledChunk } from './pcm-playback.ts';

/**
 * Compared with the string's length before it is parsed, so an oversized frame costs no JSON work.
 */
const MAX_FRAME_LENGTH = 2 * 1024 * 1024;
/**
 * Sixty seconds, counted over the whole response and not per frame.
 */
const MAX_SAMPLES = 60 * TTS_SAMPLE_RATE;
/** How far ahead of the graph's clock audio starts, in seconds. */
const FIRST_LEAD = 0.03;
/**
 * Applies when the queue has run dry and the next chunk can no longer join the previous one.
 */
const LATER_LEAD = 0.005;

export interface AiOpeningOptions {
  readonly url: string;
  readonly context: AudioGraph;
  readonly destination: AudioStage;
  readonly signal: AbortSignal;
  readonly socketFactory?: SocketFactory;
  /** The time limit for connecting, synthesis and playback together. */
  readonly timeoutMs?: number;
  readonly timers?: Timers;
}

/** The one response that the socket carries. */
class OpeningResponse {
  /**
   * Moves forward only, one step at a time. Each kind of frame is accepted in just one phase, so a
   * repeated or misplaced one throws.
   */
  #phase: 'awaited' | 'speaking' | 'spoken' | 'done' = 'awaited';
  #id: unknown;
  #sampleCount = 0;

  get isDone(): boolean {
    return this.#phase === 'done';
  }

  /** Returns the frame's audio, if it has any. Throws when it breaks a rule. */
  read(data: unknown): Int16Array | undefined {
    expect(typeof data === 'string' && data.length <= MAX_FRAME_LENGTH);
    const { type, response, response_id, delta } = asRecord(JSON.parse(data));
    const { id, status } = asRecord(response);
    // The phase matters as well as the id: before 'response.created' `#id` is undefined, and a
    // frame without a `response_id` would match it.
    const isOwnAudio = this.#phase === 'speaking' && response_id === this.#id;
    switch (type) {
      case 'response.created':
        expect(this.#phase === 'awaited' && status === 'in_progress' && typeof id === 'string');
        this.#id = id;
        this.#phase = 'speaking';
        return;
      case 'response.audio.delta': {
        expect(isOwnAudio && typeof delta === 'string');
        const samples = decodeBase64Pcm16(delta);
        this.#sampleCount += samples.length;
        // The count already includes this frame, so the one that crosses the limit is never
        // played.
        expect(samples.length > 0 && this.#sampleCount <= MAX_SAMPLES);
        return samples;
      }
      case 'response.audio.done':
        expect(isOwnAudio && this.#sampleCount > 0);
        this.#phase = 'spoken';
        return;
      case 'response.done':
        expect(this.#phase === 'spoken' && id === this.#id && status === 'completed');
        this.#phase = 'done';
        return;
      default:
        // Other types, such as 'session.created', pass without effect. 'session.finished' is
        // accepted only once the response is done.
        expect(type !== 'error' && (type !== 'session.finished' || this.isDone));
    }
  }
}

/**
 * The assertion signature also narrows types: after the check, `delta` is a string for the
 * decoder.
 */
function expect(rule: boolean): asserts rule {
  if (!rule) throw new Error('Unexpected frame of the opening');
}

export async function playAiOpening(options: AiOpeningOptions): Promise<void> {
  const { context, signal } = options;
  if (signal.aborted || context.state !== 'running') throw new Error('开场语音提示的声音输出尚未准备好。');
  // The original error is not passed on: it would show the socket's address, which contains a token.
  const played = await playToEnd(options).catch(() => false);
  if (!played) throw new Error('开场语音提示未完整播完，本次同传尚未开始。');
}

/**
 * Resolves through `settle` alone, whichever comes first: playback to the end, a fault, an abort
 * or the timeout.
 */
async function playToEnd(options: AiOpeningOptions): Promise<boolean> {
  const { url, context: graph, destination, signal } = options;
  const { socketFactory = openWebSocket, timeoutMs = 45_000, timers = systemTimers } = options;
  const socket = socketFactory(url);
  const response = new OpeningResponse();
  const playing = new Set<ScheduledChunk>();
  const outcome = Promise.withResolvers<boolean>();
  let nextStartAt = graph.currentTime + FIRST_LEAD;
  let settled = false;

  function settle(played: boolean): void {
    // The first outcome wins. Stopping chunks and closing the socket raise further events, which
    // may end up here again.
    if (settled) return;
    settled = true;
    timers.clearTimer(timer);
    signal.removeEventListener('abort', fail);
    // After a success the set is already empty, so this silences only a failed opening.
    for (const chunk of playing) chunk.stop();
    closeSocket(socket, 1000, played ? 'AI_OPENING_PLAYED' : 'AI_OPENING_ABORTED');
    outcome.resolve(played);
  }
  const fail = () => settle(false);

  function settleIfPlayed(): void {
    // An empty set alone proves nothing, as playback may have caught up with a slow server. Nor
    // does a chunk that ends on a graph that is not running count as heard.
    if (response.isDone && playing.size === 0 && graph.state === 'running') settle(true);
  }

  function play(samples: Int16Array): void {
    // With the last chunk ending at 1.03 s, a frame that arrives at 0.5 s starts at 1.03 without a
    // gap; one that arrives at 1.2 s starts at 1.205.
    const startAt = Math.max(nextStartAt, graph.currentTime + LATER_LEAD);
    const chunk = schedulePcm({ graph, destination, samples, sampleRate: TTS_SAMPLE_RATE, startAt, onEnded });
    if (!chunk) return fail();
    playing.add(chunk);
    // Taken from the chunk, since it may have started later than asked.
    nextStartAt = chunk.endAt;
  }

  function onEnded(chunk: ScheduledChunk): void {
    playing.delete(chunk);
    settleIfPlayed();
  }

  // `settle` reads `timer`, so nothing may settle before this line has run. The listeners are
  // therefore added after it.
  const timer = timers.setTimer(fail, timeoutMs);
  signal.addEventListener('abort', fail);
  socket.addEventListener('error', fail);
  // Once the response is done the server may hang up while the remaining audio still plays.
  socket.addEventListener('close', () => {
    if (!response.isDone) fail();
  });
  socket.addEventListener('message', ({ data }) => {
    // A late frame would otherwise schedule audio that nobody stops any more.
    if (settled) return;
    try {
      const samples = response.read(data);
      if (samples) play(samples);
      // The final frame can arrive after the last chunk has ended, and then no `onEnded` is left
      // to settle the opening.
      settleIfPlayed();
    } catch {
      // Every fault has the same message for the seller.
      fail();
    }
  });
  return outcome.promise;
}

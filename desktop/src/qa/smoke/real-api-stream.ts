// Streams a recording through the enterprise proxy to Qwen, at the pace of speech. It bypasses the host's own gateway.
import { WebSocket } from 'ws';
import { unlessAborted, waitAtMost } from '../../shared/async.ts';
import { newEventId } from '../../shared/identifiers.ts';
import type { MemoryLayer } from '../../shared/memory/session-memory-types.ts';
import { QWEN_DEFAULT_VOICE, speakingAs } from '../../shared/providers/realtime-events.ts';
import { sleep } from '../../shared/timers.ts';
import { createFrameRecorder } from './real-api-frames.ts';
import type { RealApiSmokePorts } from './smoke-ports.ts';

/**
 * One tenth of a second: 16,000 samples a second, two bytes each, make 3200 bytes per 100 ms. It
 * must change together with `CHUNK_MS`.
 */
export const CHUNK_BYTES = 3200;
const CHUNK_MS = 100;
/**
 * Applies to each wait separately, once for readiness and once for completion.
 */
const ANSWER_LIMIT_MS = 12_000;

/**
 * Without applied terms the `corpus` key is left out, as spreading `false` adds nothing.
 */
function sessionFor({ appliedCount, phrases }: MemoryLayer) {
  return {
    modalities: ['text'],
    sample_rate: 16000,
    input_audio_format: 'pcm',
    output_audio_format: 'pcm',
    input_audio_transcription: { model: 'qwen3-asr-flash-realtime', language: 'zh' },
    translation: { language: 'en', ...(appliedCount > 0 && { corpus: { phrases } }) },
    ...speakingAs(QWEN_DEFAULT_VOICE),
  };
}

/** Dials at once. */
export function openProxyStream(proxyBaseUrl: string, context: MemoryLayer, ports: RealApiSmokePorts) {
  const { timers, signal } = ports;
  // Replacing the leading `http` turns `https` into `wss` as well. The absolute path drops any
  // path of the base address.
  const address = new URL('/api/realtime/qwen?target=en', proxyBaseUrl.replace(/^http/, 'ws'));
  const createdAt = performance.now();
  const frames = createFrameRecorder(ports.isObservedQwenProviderEvent, () =>
    Math.round(performance.now() - createdAt),
  );
  const socket = new WebSocket(address);
  // `ws` throws on a send while the socket is still connecting, so `waitUntilReady` has to succeed
  // before `sendAudio` and `finish` are called.
  const send = (type: string, fields = {}) => socket.send(JSON.stringify({ event_id: newEventId(), type, ...fields }));
  const answer = (awaited: Promise<string>) =>
    unlessAborted(() => waitAtMost(awaited, ANSWER_LIMIT_MS, timers), signal);

  socket.once('open', () => send('session.update', { session: sessionFor(context) }));
  socket.on('message', (data: Buffer) => frames.receive(data.toString()));
  // Also needed because Node throws an 'error' event that has no listener.
  socket.on('error', frames.socketFailed);
  socket.on('close', frames.socketClosed);

  return {
    frames,
    close(): void {
      // The run's own close must not count as an early disconnect. The error listener stays, since
      // closing a socket that is still connecting makes `ws` emit an error.
      socket.off('close', frames.socketClosed);
      socket.close();
    },

    async waitUntilReady(): Promise<void> {
      // An empty text means ready, so only a missing answer, the timeout, gets the message on the
      // right.
      const failure = (await answer(frames.readiness)) ?? '等待 Qwen session.updated 超时';
      if (failure) throw new Error(failure);
    },

    /** Sends only whole chunks, and all of them even after an error. */
    async sendAudio(recording: Buffer, durationMs: number) {
      // The recording is rounded down and the duration up: 5001 ms ask for 51 chunks, but a
      // recording of 35 and a half gives 35.
      const chunks = Math.min(Math.floor(recording.length / CHUNK_BYTES), Math.ceil(durationMs / CHUNK_MS));
      for (let start = 0; start < chunks * CHUNK_BYTES; start += CHUNK_BYTES) {
        send('input_audio_buffer.append', { audio: recording.toString('base64', start, start + CHUNK_BYTES) });
        await unlessAborted(() => sleep(CHUNK_MS, timers), signal);
      }
      return { sentAudioBytes: chunks * CHUNK_BYTES, sentAudioMs: chunks * CHUNK_MS };
    },

    async finish(): Promise<void> {
      send('session.finish');
      // The answer is not examined here: a failure is already in the recorder's errors, which
      // `translateRecording` checks.
      await answer(frames.completion);
    },
  };
}

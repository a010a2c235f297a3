// The messages of a voice server, for scripted sockets.
import { encodeBase64Pcm16 } from './signals.ts';

export const handshake = [{ type: 'session.created' }, { type: 'session.updated' }];
export const serviceError = { type: 'error', error: { message: 'key sk-12345678 refused' } };

export const created = (id: string) => ({ type: 'response.created', response: { id, status: 'in_progress' } });
export const audioDone = (id: string) => ({ type: 'response.audio.done', response_id: id });
export const done = (id: string) => ({ type: 'response.done', response: { id, status: 'completed' } });

/** At 24 kHz. Every sample has the value `mark`, so that a test can recognise the audio. */
export function audio(id: string, durationMs = 100, mark = 1000) {
  const delta = encodeBase64Pcm16(new Int16Array(durationMs * 24).fill(mark));
  return { type: 'response.audio.delta', response_id: id, delta };
}

export const wholeResponse = (id: string, durationMs?: number) => [
  created(id),
  audio(id, durationMs),
  audioDone(id),
  done(id),
];

/*
 * Replaces the socket below a RealtimePcmIngress, so that a test can choose when sending is held
 * back or fails, and read back what was sent. `say` fills a chunk with one number and hands it to
 * the ingress, whose callbacks look at the flags of `socket` on each call, so a test may flip them
 * midway. What is sent ends up in `wire`.
 */
import assert from 'node:assert/strict';
import type { ProviderId } from '../../../../src/shared/providers/provider-types.ts';
import type { AudioClass } from '../../../audio/upload/audio-queue.ts';
import { RealtimePcmIngress, type IngressState } from '../../../audio/upload/pcm-ingress.ts';
import { KeptSpeech } from '../kept-speech.ts';

export const on = (generation: number): IngressState => ({
  inputPreflightAccepted: true,
  reconnecting: false,
  activeConnectionGeneration: generation,
});
export const reconnecting = { ...on(0), reconnecting: true };

/** The upload to a scripted socket. Chunks are numbered by their samples; `wire` lists what was sent, a replayed chunk with an "r". */
export function upload(provider: ProviderId) {
  const socket = { backlogged: false, broken: false };
  const wire: string[] = [];
  const kept = new KeptSpeech(800);
  const ingress = new RealtimePcmIngress(
    () => assert.ok(!socket.broken, 'socket closed'),
    () => !socket.backlogged,
    ({ pcm, replay }) => wire.push(`${pcm[0]}${replay ? 'r' : ''}`),
    kept.buffer,
  );
  const chunk = new Int16Array(1600);
  const say = (number: number, state: IngressState, zeroFill = false, audioClass?: AudioClass) =>
    ingress.executeContinuous(provider, state, chunk.fill(number), zeroFill, audioClass);
  // Needs at least one unconfirmed chunk, and throws when there is none.
  const sentMs = () => kept.buffer.unconfirmed.at(-1)!.sentAtMs + 100;
  return { ingress, kept, sentMs, socket, wire, say };
}

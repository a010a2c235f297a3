// Qwen's realtime voice in its "commit" mode: one response for each committed text.
import { SerialQueue } from '../../../desktop/src/shared/async.ts';
import { asRecord, type PlainRecord } from '../../../desktop/src/shared/values.ts';
import { readDelivery, synthesize } from '../answering/voice.ts';
import type { Call, Conversation } from '../server.ts';
import { answerParts, encodeEvent, newId, QWEN_VOICE_RATE, qwenFaultFrames, type QwenEvent } from './qwen-events.ts';

/** As they are charged: a Chinese character counts twice. */
const countCharacters = (text: string) => text.length + (text.match(/\p{Script=Han}/gu)?.length ?? 0);

/**
 * Session updates and appended text take effect on receipt, while answers and the goodbye go
 * through one queue, so a finish that follows a commit does not cut off its response.
 */
export function qwenTts(call: Call, model: string): Conversation<PlainRecord> {
  const send = (event: QwenEvent) => call.line.send(encodeEvent(event));
  const identity = { id: newId('sess'), model };
  const responses = new SerialQueue();
  let delivery = { sampleRate: QWEN_VOICE_RATE, tempo: 1 };
  let voice: unknown;
  let buffered = '';

  function configure(asked: PlainRecord): void {
    ({ voice } = asked);
    // Passed bare, `requireKnown` must work without a `this`. If it throws, the old delivery stays
    // and no update is confirmed, but `voice` has already been replaced.
    [model, voice].forEach(call.requireKnown);
    delivery = readDelivery(asked.sample_rate ?? QWEN_VOICE_RATE, asked.speech_rate ?? 1);
    // The identity comes last, so a client's own `id` or `model` cannot displace the session's.
    send({ type: 'session.updated', session: { ...asked, ...identity } });
  }

  // Voice and delivery are read when the response runs, not when its text was committed, so a
  // session update in between applies to a queued text.
  function respond(text: string): Promise<void> {
    const part = { type: 'audio', text: '' };
    const { ids, piece, begun, wholeWith } = answerParts();
    const whole = wholeWith(part);
    const response = { id: ids.response_id, voice };
    // For example, "你好 ok" has 5 characters, 2 of them Chinese, and counts as 7.
    const usage = { characters: countCharacters(text) };
    send({ type: 'response.created', response: { ...response, status: 'in_progress', output: [] } });
    send({ type: 'response.output_item.added', ...ids, output_index: 0, item: begun });
    send({ type: 'response.content_part.added', ...piece, part });
    return synthesize(call, text, delivery, {
      audio: (pcm) => send({ type: 'response.audio.delta', ...piece, delta: pcm.toString('base64') }),
      // Closes what was opened above from the inside out: sound, part, item, response. Only the
      // last event carries the usage.
      ended() {
        send({ type: 'response.audio.done', ...piece });
        send({ type: 'response.content_part.done', ...piece, part });
        send({ type: 'response.output_item.done', ...ids, output_index: 0, item: whole });
        send({ type: 'response.done', response: { ...response, status: 'completed', output: [whole], usage } });
      },
    });
  }

  // Takes the text out of the buffer before queueing it, so whatever is appended while an earlier
  // response still speaks belongs to the next commit. A blank buffer is refused but not cleared.
  function commit(): void {
    const text = buffered;
    if (!text.trim()) throw new Error('Invalid request: the text buffer is empty.');
    buffered = '';
    void responses.run(() => respond(text));
  }

  // Unlike the translation, this service closes the connection itself, after its last event.
  function finished(): void {
    send({ type: 'session.finished' });
    call.line.finish();
  }

  function receive({ type, session, text }: PlainRecord): void {
    if (type === 'session.update') configure(asRecord(session));
    else if (type === 'input_text_buffer.append' && typeof text === 'string') buffered += text;
    else if (type === 'input_text_buffer.commit') commit();
    else if (type === 'session.finish') void responses.run(finished);
    else throw new Error('Invalid request.');
  }

  const greeting = encodeEvent({ type: 'session.created', session: identity });
  return { greeting, receive, faultFrames: qwenFaultFrames };
}

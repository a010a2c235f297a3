// Qwen's realtime voice in its "commit" mode: one response for each committed text.
import { SerialQueue } from '../../../desktop/src/shared/async.ts';
import { asRecord, type PlainRecord } from '../../../desktop/src/shared/values.ts';
import { readDelivery, synthesize } from '../answering/voice.ts';
import type { Call, Conversation } from '../server.ts';
import { encodeEvent, newId, QWEN_VOICE_RATE, qwenFaultFrames, type QwenEvent } from './qwen-events.ts';

export function qwenTts(call: Call, model: string): Conversation<PlainRecord> {
  const send = (event: QwenEvent) => call.line.send(encodeEvent(event));
  const identity = { id: newId('sess'), model };
  const responses = new SerialQueue();
  let delivery = { sampleRate: QWEN_VOICE_RATE, tempo: 1 };
  let buffered = '';

  function configure(asked: PlainRecord): void {
    [model, asked.voice].forEach(call.requireKnown);
    delivery = readDelivery(asked.sample_rate ?? QWEN_VOICE_RATE, asked.speech_rate ?? 1);
    send({ type: 'session.updated', session: { ...asked, ...identity } });
  }

  function respond(text: string): Promise<void> {
    const id = newId('resp');
    const answer = { response_id: id, item_id: newId('item') };
    send({ type: 'response.created', response: { id, status: 'in_progress' } });
    send({ type: 'response.output_item.added', ...answer });
    send({ type: 'response.content_part.added', ...answer });
    return synthesize(call, text, delivery, {
      audio: (pcm) => send({ type: 'response.audio.delta', response_id: id, delta: pcm.toString('base64') }),
      ended() {
        send({ type: 'response.audio.done', response_id: id });
        send({ type: 'response.content_part.done', ...answer });
        send({ type: 'response.output_item.done', ...answer });
        send({ type: 'response.done', response: { id, status: 'completed' } });
      },
    });
  }

  function commit(): void {
    const text = buffered;
    if (!text.trim()) throw new Error('Invalid request: the text buffer is empty.');
    buffered = '';
    void responses.run(() => respond(text));
  }

  /** The socket stays open: Qwen leaves the closing to the client. */
  const finished = () => send({ type: 'session.finished' });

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

// What the real-API smoke makes of the frames that it receives. It keeps the texts, but never a provider's error text.
import {
  classifyQwenServerFrame,
  qwenSafeProviderErrorCode,
  type QwenLegacyErrorMetadata,
} from '../../shared/providers/qwen-frames.ts';
import { plainLine } from '../../shared/text.ts';
import { asRecord, parseJson, type PlainRecord } from '../../shared/values.ts';

/**
 * The bound holds for each joined transcript, not for a single text. Once it is reached, new texts
 * change only the latest-text fields.
 */
const MAX_TRANSCRIPT_CHARACTERS = 12_000;
const SOCKET_FAILED = '桌面 EXE 无法建立真实 Qwen WebSocket';
/**
 * Anchored at both ends, so of this event family only the partial and the completed texts match,
 * and a `.failed` one does not.
 */
const SOURCE_EVENT = /^conversation\.item\.input_audio_transcription\.(?:text|completed)$/;
const TRANSLATION_EVENT = /^response\.(?:text|audio_transcript)\.(?:text|done)$/;

/**
 * A missing or non-list value gives a record without the wanted fields, so `eventText` can chain
 * two lookups without a check between them.
 */
const firstOf = (list: unknown) => asRecord(Array.isArray(list) ? list[0] : undefined);

/**
 * Each place is flattened to one line of at most 2000 characters before it is judged, so a blank
 * or non-text value falls through to the next. The direct fields come before the nested `content`,
 * and '' means that the event carries no text.
 */
export function eventText(message: PlainRecord): string {
  const response = asRecord(message.response);
  const content = firstOf(firstOf(response.output).content);
  const places = [message.transcript, message.text, message.translation, response.text, asRecord(message.result).text];
  return [...places, content.transcript, content.text].map((value) => plainLine(value, 2000)).find(Boolean) ?? '';
}

/**
 * The cut keeps the start: with 11,999 characters already joined, a new text adds just the
 * separating space.
 */
const joined = (transcript: string, text: string) =>
  (transcript ? `${transcript} ${text}` : text).slice(0, MAX_TRANSCRIPT_CHARACTERS);

/** `elapsedMs` counts from the creation of the socket. */
export function createFrameRecorder(isProviderEvent: (type: string) => boolean, elapsedMs: () => number) {
  /** Each settles once: with the text of an error, or empty when what was awaited has happened. */
  const readiness = Promise.withResolvers<string>();
  const completion = Promise.withResolvers<string>();
  // A map, because the names come from the server: `__proto__` must count as an ordinary key.
  const eventCounts = new Map<string, number>();
  const providerErrors: QwenLegacyErrorMetadata[] = [];
  const errors: string[] = [];
  let actualProviderCall = false;
  const heard = {
    sessionReadyAtMs: null as number | null,
    firstTranslationAtMs: null as number | null,
    firstTranslation: '',
    finalTranslation: '',
    sourceText: '',
    sourceTranscript: '',
    translationTranscript: '',
    sessionFinished: false,
  };

  const count = (name: string) => void eventCounts.set(name, (eventCounts.get(name) ?? 0) + 1);

  // Settles both promises, so nobody waits for a session that has failed. A promise that is
  // already settled keeps its first value: after `session.updated`, an error no longer shows in
  // `readiness`, but it still ends the wait for completion and stays in `errors`.
  function fail(message: string): void {
    errors.push(message);
    readiness.resolve(message);
    completion.resolve(message);
  }

  // Partial texts are joined as they arrive, not replaced: "One.", "Tw" and "Two" give "One. Tw
  // Two", while the latest-text field holds "Two".
  function noteText(type: string, text: string): void {
    if (SOURCE_EVENT.test(type)) {
      heard.sourceText = text;
      heard.sourceTranscript = joined(heard.sourceTranscript, text);
    }
    if (!TRANSLATION_EVENT.test(type)) return;
    heard.finalTranslation = text;
    heard.translationTranscript = joined(heard.translationTranscript, text);
    // A closing text is no first translation. A session that sends nothing but `.done` texts
    // leaves `firstTranslation` empty, and `translateRecording` then rejects.
    if (type.endsWith('.done') || heard.firstTranslation) return;
    heard.firstTranslation = text;
    heard.firstTranslationAtMs = elapsedMs();
  }

  function noteEvent(type: string, record: PlainRecord): void {
    const isError = type === 'error' || type.includes('.failed');
    actualProviderCall ||= isProviderEvent(type);
    // Counted before the return below, so failed events are in the tally too, under the code that
    // stands in for their type.
    count(isError ? qwenSafeProviderErrorCode(type) : type);
    if (isError) return fail('千问真实服务返回错误');
    if (type === 'session.updated') {
      heard.sessionReadyAtMs = elapsedMs();
      readiness.resolve('');
    }
    if (type === 'session.finished') {
      heard.sessionFinished = true;
      completion.resolve('');
    }
    const text = eventText(record);
    if (text) noteText(type, text);
  }

  return {
    readiness: readiness.promise,
    completion: completion.promise,
    // A shallow copy is enough, since the fields are all plain values; later frames do not change
    // what the caller holds.
    heard: () => ({ ...heard }),
    tally: () => ({
      actualProviderCall,
      eventCounts: Object.fromEntries(eventCounts),
      providerErrors: [...providerErrors],
      errors: [...errors],
    }),

    receive(text: string): void {
      const parsed = parseJson(text);
      // Text that is no JSON is neither counted nor an error. JSON that is no frame, such as `[]`,
      // does fail the run.
      if (parsed === undefined) return;
      const frame = classifyQwenServerFrame(parsed);
      if (frame.kind === 'invalid') return fail('千问真实服务返回无法识别的协议帧');
      if (frame.kind === 'event') return noteEvent(frame.type, frame.record);
      actualProviderCall = true;
      count(frame.rawType);
      providerErrors.push(frame.metadata);
      fail('千问真实服务返回厂商错误');
    },

    /** Every chunk sent after an early close is lost, though nothing reports that. */
    socketClosed(): void {
      // After `session.finished` a close is the normal end. A refused dial can list two errors, as
      // `ws` emits 'close' after 'error'; `readiness` keeps the first.
      if (!heard.sessionFinished) fail('千问真实服务提前断开连接');
    },

    socketFailed(): void {
      if (!errors.includes(SOCKET_FAILED)) fail(SOCKET_FAILED);
    },
  };
}

export type FrameRecorder = ReturnType<typeof createFrameRecorder>;
export type Heard = ReturnType<FrameRecorder['heard']>;

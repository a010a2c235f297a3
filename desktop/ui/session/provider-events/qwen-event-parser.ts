// Turns Qwen's frames into provider events, and adds up the deltas in which a sentence's text arrives.
import { legacyAccountRefusal } from '../../../src/shared/providers/account-refusal.ts';
import {
  classifyQwenServerFrame,
  LEGACY_ERROR_TYPE,
  qwenSafeProviderErrorCode,
  refusesQwenContent,
  reportsNoSpeech,
} from '../../../src/shared/providers/qwen-frames.ts';
import { asRecord, isPlainRecord, textOf, type PlainRecord } from '../../../src/shared/values.ts';
import { decodeFrame, providerEventText, providerTimes } from './frame-fields.ts';
import { partsWithoutMarks, withoutMarks } from './model-marks.ts';
import { providerErrorMetadata } from './provider-error.ts';
import type { EventContent, NormalizedProviderEvent, ProviderEventParser } from './provider-event.ts';
import { normalizeProviderText, safeProviderId } from './provider-text.ts';
import { QwenAnswers } from './qwen-answers.ts';

/**
 * The three limits bound what `#addDelta` keeps in memory: the characters and the event ids of one
 * unit, and the units open at once. Reaching a limit exactly is allowed; the delta that would pass
 * it becomes an error event and is not stored.
 */
const MAX_UNIT_CHARACTERS = 65_536;
const MAX_UNIT_EVENTS = 8192;
const MAX_OPEN_UNITS = 64;
const SERVICE_ERROR = '千问服务返回错误';
/** The documents list only the first two. Any other word may be that of a whole answer. */
const BROKEN_OFF = /^(failed|incomplete|cancell?ed|interrupted)$/;

/**
 * One shared object for every frame without news. `endOfAnswer` spreads it to add an answer id
 * instead of writing into it.
 */
const IGNORED: EventContent = { kind: 'ignored' };
/** No fault, though Qwen calls it an error. */
const HEARD_NOBODY: EventContent = { kind: 'session_finished', heardNobody: true };
const failure = (errorMessage: string): EventContent => ({ kind: 'error', errorMessage });

/**
 * A link needs both ids: the item's own id is the translation, and the item before it is the
 * source. With either missing, the frame is ignored rather than half linked.
 */
function linkOf(frame: PlainRecord): EventContent {
  // The documents list no `type`.
  const { id, type = 'message', role, content } = asRecord(frame.item);
  // What the seller says becomes an item too, with the last translation before it and, on some hosts, the same role.
  const isHeard = Array.isArray(content) && content.some((part) => asRecord(part).type === 'input_audio');
  const translationProviderUnitId = safeProviderId(id);
  const sourceProviderUnitId = safeProviderId(frame.previous_item_id);
  if (isHeard || type !== 'message' || role !== 'assistant') return IGNORED;
  if (!translationProviderUnitId || !sourceProviderUnitId) return IGNORED;
  return { kind: 'source_translation_link', translationProviderUnitId, sourceProviderUnitId };
}

/** For a response that may not have been completed: its sentence would be missing, and nobody would tell the seller. */
function endOfAnswer({ response }: PlainRecord): EventContent {
  const { id, output, status, status_details } = asRecord(response);
  const answerId = safeProviderId(id);
  // Any status that is not a broken one, such as "completed", ends here, but the event still
  // carries its answer id.
  if (!BROKEN_OFF.test(textOf(status))) return { ...IGNORED, answerId };
  const [item] = Array.isArray(output) ? output : [];
  const answer = { answerId, translationProviderUnitId: safeProviderId(asRecord(item).id) };
  const cancelled = { kind: 'translation_cancelled', ...answer } as const;
  // "cancelled", "canceled" and "interrupted" carry no error, so they leave as a bare
  // cancellation.
  if (status !== 'failed' && status !== 'incomplete') return cancelled;
  const metadata = providerErrorMetadata('qwen', asRecord(status_details));
  const error = { ...failure(SERVICE_ERROR), ...answer, ...metadata, refusesSpeech: true };
  // The order of the spread decides the kind. For "incomplete", `cancelled` comes last and turns
  // 'error' into 'translation_cancelled', while the message, the metadata and `refusesSpeech`
  // stay.
  return status === 'failed' ? error : { ...error, ...cancelled };
}

const growingText = (frame: PlainRecord) =>
  partsWithoutMarks(providerEventText(frame), normalizeProviderText(frame.stash));
const wholeText = (frame: PlainRecord) => withoutMarks(providerEventText(frame));

export class QwenRealtimeEventParser implements ProviderEventParser {
  readonly provider = 'qwen';
  /**
   * Keyed by side and unit id, as in "source:a1", so a source and a translation with the same id
   * do not mix. The event ids belong to the unit and go when it is deleted.
   */
  readonly #deltaUnits = new Map<string, { text: string; readonly eventIds: Set<string> }>();
  #answers = new QwenAnswers();

  parse(frame: unknown): NormalizedProviderEvent {
    const { provider } = this;
    const decoded = decodeFrame(frame);
    if (!isPlainRecord(decoded)) return { provider, rawType: 'invalid', ...failure('千问返回了无效 JSON') };
    const classified = classifyQwenServerFrame(decoded);
    if (classified.kind === 'invalid') return { provider, rawType: 'invalid', ...failure('千问返回了无效事件类型') };
    if (classified.kind !== 'event') {
      const { rawType, metadata } = classified;
      if (reportsNoSpeech(metadata.providerErrorCode)) return { provider, rawType, ...HEARD_NOBODY };
      const accountRefusal = legacyAccountRefusal(metadata);
      const refusesSpeech = refusesQwenContent(metadata.providerErrorCode);
      const refusesSettings = metadata.providerErrorCategory === 'parameter';
      const reasons = { accountRefusal, refusesSettings, refusesSpeech };
      // `metadata` comes after the legacy type, so a type that it brings itself takes precedence.
      const error = { ...failure(SERVICE_ERROR), providerErrorType: LEGACY_ERROR_TYPE, ...metadata };
      return { provider, rawType, ...error, ...reasons };
    }
    const { type } = classified;
    const base = { provider, rawType: type, ...providerTimes(decoded) } as const;
    // Every type with ".failed" goes the error way below and never reaches the switch. A response
    // that reports its failure in its status arrives as 'response.done' and is judged by
    // `endOfAnswer`.
    if (type !== 'error' && !type.includes('.failed')) return { ...base, ...this.#contentOf(type, decoded) };
    if (reportsNoSpeech(JSON.stringify(decoded.error ?? ''))) return { ...base, ...HEARD_NOBODY };
    const rawType = qwenSafeProviderErrorCode(type);
    // The result is dropped on purpose; the call matters for what it removes. If sentences 1 and 2
    // were heard, translation 1 is whole and the writing of 1 fails, this takes translation 1 out
    // of the candidates of 2, which would otherwise get it.
    const providerUnitId = safeProviderId(decoded.item_id);
    // What could not be written down is mostly translated all the same.
    if (providerUnitId) this.#answers.takeTranslation(providerUnitId);
    const metadata = providerErrorMetadata(provider, decoded);
    const refusesSpeech = refusesQwenContent(`${metadata.providerErrorCode} ${metadata.providerErrorType}`);
    return { ...base, rawType, providerUnitId, refusesSpeech, ...failure(SERVICE_ERROR), ...metadata };
  }

  /**
   * A fresh `QwenAnswers` also forgets that Qwen named links, so the next session has to show that
   * anew.
   */
  discardOpenUnits(): void {
    this.#deltaUnits.clear();
    this.#answers = new QwenAnswers();
  }

  #contentOf(type: string, frame: PlainRecord): EventContent {
    const item = safeProviderId(frame.item_id);
    const answerId = safeProviderId(frame.response_id);
    // From the surest to the weakest: the item the frame names, the item that began in the named
    // response, and last the response id itself, so that deltas of one response still share a key.
    const providerUnitId = item ?? this.#answers.unitOf(answerId) ?? answerId;
    // A packet that names nothing goes to the answer begun last. Before any answer has begun, the
    // unit id stays undefined.
    const voice = providerUnitId ? { providerUnitId, answerId } : this.#answers.newest;
    switch (type) {
      case 'session.updated':
        return { kind: 'session_ready' };
      case 'session.finished':
        this.discardOpenUnits();
        return { kind: 'session_finished' };
      case 'input_audio_buffer.speech_started':
        this.#answers.noteSpeech(item);
        return { kind: 'speech_started', providerUnitId: item };
      case 'input_audio_buffer.speech_stopped':
        return { kind: 'speech_stopped', providerUnitId: item };
      case 'conversation.item.created':
        // One such frame is enough, even if `linkOf` then ignores it: from here on
        // `takeTranslation` returns undefined and source finals carry no translation id.
        this.#answers.noteLink();
        return linkOf(frame);
      case 'response.output_item.added':
        // Has to be noted before the frames that name only the response, since `unitOf` finds
        // their unit through it.
        this.#answers.begin(answerId, safeProviderId(asRecord(frame.item).id));
        return IGNORED;
      case 'response.done':
        return endOfAnswer(frame);
      case 'response.audio.started':
        return { kind: 'audio_started', providerUnitId: voice.providerUnitId };
      case 'response.audio.delta':
        if (typeof frame.delta !== 'string') return failure('千问返回了无效声音数据');
        if (!frame.delta) return IGNORED;
        return { kind: 'audio', providerUnitId: voice.providerUnitId, audioBase64: frame.delta };
      case 'response.audio.done':
        return { kind: 'audio_done', ...voice };
      case 'conversation.item.input_audio_transcription.delta':
        return this.#addDelta('source', item, frame);
      case 'conversation.item.input_audio_transcription.text':
        return { kind: 'source_partial', providerUnitId: item, ...growingText(frame) };
      case 'conversation.item.input_audio_transcription.completed':
        // The final replaces the added-up deltas. Without an item id nothing is deleted, as
        // `#addDelta` stores nothing without one.
        this.#deltaUnits.delete(`source:${item}`);
        return this.#sourceFinal(item, wholeText(frame));
      case 'response.text.delta':
      case 'response.audio_transcript.delta':
        return this.#addDelta('translation', providerUnitId, frame);
      case 'response.text.text':
      case 'response.audio_transcript.text':
        return { kind: 'translation_partial', providerUnitId, ...growingText(frame) };
      case 'response.text.done':
      case 'response.audio_transcript.done': {
        const stableText = wholeText(frame);
        // A final without words is passed on, but does not count as whole, so `takeTranslation`
        // prefers one that has words.
        if (stableText) this.#answers.complete(providerUnitId);
        if (stableText) this.#deltaUnits.delete(`translation:${providerUnitId}`);
        return { kind: 'translation_final', providerUnitId, answerId, stableText };
      }
      default:
        return IGNORED;
    }
  }

  #sourceFinal(providerUnitId: string | undefined, stableText: string): EventContent {
    const final = { kind: 'source_final', providerUnitId, stableText } as const;
    // Called even when the text is empty, because the speech must leave the list of those not yet
    // written down. An empty result means a remark without a translation, undefined that links are
    // named or nothing has begun; both give a plain final.
    const translationProviderUnitId = providerUnitId && this.#answers.takeTranslation(providerUnitId);
    if (!translationProviderUnitId || !stableText) return final;
    return { ...final, sourceProviderUnitId: providerUnitId, translationProviderUnitId };
  }

  /**
   * Returns the whole text so far, not the delta: "Hel" and then "lo" give partials "Hel" and
   * "Hello".
   */
  #addDelta(side: 'source' | 'translation', providerUnitId: string | undefined, frame: PlainRecord): EventContent {
    const { delta } = frame;
    if (typeof delta !== 'string' || !providerUnitId) return failure('千问返回了无效增量文本或缺少消息编号');
    const key = `${side}:${providerUnitId}`;
    const unit = this.#deltaUnits.get(key) ?? { text: '', eventIds: new Set<string>() };
    const eventId = safeProviderId(frame.event_id);
    // A frame delivered twice must not add its text twice. Deltas without an event id cannot be
    // recognized and are always added.
    if (eventId && unit.eventIds.has(eventId)) return IGNORED;
    // Checked before anything changes, so a refused delta leaves its unit as it was. With 65,530
    // characters stored, 6 more fit and 7 do not. When 64 units are open, those can still grow,
    // but a new one is refused.
    const overflows =
      unit.text.length + delta.length > MAX_UNIT_CHARACTERS ||
      unit.eventIds.size >= MAX_UNIT_EVENTS ||
      (!this.#deltaUnits.has(key) && this.#deltaUnits.size >= MAX_OPEN_UNITS);
    if (overflows) return failure('千问增量文本超过安全上限');

    // The raw text is kept and only the outgoing copy is cleaned, so cleaning cannot touch a space
    // or a mark that is split between two deltas.
    unit.text += delta;
    if (eventId) unit.eventIds.add(eventId);
    this.#deltaUnits.set(key, unit);
    const stableText = withoutMarks(normalizeProviderText(unit.text), { grows: true });
    return { kind: `${side}_partial`, providerUnitId, stableText };
  }
}

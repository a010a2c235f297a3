// What a development build keeps of a transcript event for local analysis. A packaged build keeps no spoken text.
import { sha256Hex } from '../../shared/sha256.ts';
import { plainString } from '../../shared/text.ts';
import { isCount, isOneOf, type PlainRecord } from '../../shared/values.ts';

const MAX_TEXT_LENGTH = 4000;
const MAX_UNIT_ID_LENGTH = 512;
/**
 * A text with a stage outside this list is recorded as 'output'. The two provider stages are not
 * listed, because they count only when isProviderTrace accepts the whole event.
 */
const STAGES = ['sentence-final', 'split-tts-enqueued', 'subtitle-published', 'integrated-final-bound'];
const TEXT_FIELDS = ['text', 'transcript', 'missing'];
const TEXT_EVENT_TYPES = [
  'conversation.item.input_audio_transcription.completed',
  'response.text.text',
  'response.text.done',
  'response.audio_transcript.text',
  'response.audio_transcript.done',
];

function unitDigest(id: unknown): string | null {
  // Read without a limit so that an overlong id gives null. Cut to 512 characters, two different
  // ids could share one digest.
  const text = plainString(id, Infinity);
  return text && text.length <= MAX_UNIT_ID_LENGTH ? sha256Hex(text) : null;
}

/**
 * Accepts fractions and zero; NaN fails both comparisons, and Infinity the second.
 */
const measureOf = (value: unknown) => (typeof value === 'number' && value >= 0 && value < Infinity ? value : null);
const countOf = (value: unknown) => (isCount(value) ? value : null);

/**
 * A text trace needs only a listed event type, whereas a link also needs digests of both its
 * units, since without them it would connect nothing.
 */
function isProviderTrace({ provider, stage, providerEventType }: PlainRecord, linksTwoUnits: boolean): boolean {
  if (provider !== 'qwen') return false;
  if (stage === 'provider-text') return isOneOf(providerEventType, TEXT_EVENT_TYPES);
  return stage === 'provider-link' && providerEventType === 'conversation.item.created' && linksTwoUnits;
}

/**
 * Call it only for an event that isProviderTrace accepted, because providerEventType is copied
 * unchecked. The parsed text itself is left out: the digest covers its trimmed, limited form and
 * the length its raw form, so ' Hi ' gives the digest of 'Hi' and the length 4.
 */
function traceFields({ providerEventType, providerTextField, parsedText, ...event }: PlainRecord): PlainRecord {
  const parsed = typeof parsedText === 'string';
  return {
    providerEventType,
    providerTextField: isOneOf(providerTextField, TEXT_FIELDS) ? providerTextField : null,
    parsedTextSha256: parsed ? sha256Hex(plainString(parsedText, MAX_TEXT_LENGTH)) : null,
    parsedTextLength: parsed ? parsedText.length : 0,
    provisionalLength: countOf(event.provisionalLength) ?? 0,
    providerTextLength: countOf(event.providerTextLength) ?? 0,
  };
}

/** The detail of the record; null for an event with neither a text nor a provider trace. */
export function localAnalysisDetail(event: PlainRecord): PlainRecord | null {
  const sourceText = plainString(event.sourceText, MAX_TEXT_LENGTH);
  const translationText = plainString(event.translationText, MAX_TEXT_LENGTH);
  const sourceUnitSha256 = unitDigest(event.sourceProviderUnitId);
  const translationUnitSha256 = unitDigest(event.translationProviderUnitId);
  // Also becomes rawTextPersisted, so a trace without spoken text is marked false.
  const hasText = Boolean(sourceText || translationText);
  const trace = isProviderTrace(event, Boolean(sourceUnitSha256 && translationUnitSha256));
  if (!hasText && !trace) return null;
  return {
    stage: trace || isOneOf(event.stage, STAGES) ? event.stage : 'output',
    provider: event.provider === 'volcengine' ? 'volcengine' : 'qwen',
    sourceText,
    translationText,
    sourceUnitSha256,
    translationUnitSha256,
    localUnitSha256: unitDigest(event.localUnitId),
    connectionGeneration: countOf(event.connectionGeneration),
    observedAtMs: measureOf(event.observedAtMs),
    ...(trace && traceFields(event)),
    rawTextPersisted: hasText,
    localDevelopmentOnly: true,
  };
}

// Which event types prove that a real provider answered. A relay writes errors of its own, so no error proves anything.
import { plainString } from '../../shared/text.ts';

/**
 * A type counts if it equals one of the types or starts with one of the prefixes. The prefixes end
 * in a dot, so that only whole segments of a name match.
 */
interface Evidence {
  readonly types: readonly string[];
  readonly prefixes: readonly string[];
}

const qwenEvidence: Evidence = {
  types: [
    'session.created',
    'session.updated',
    'session.finished',
    'response.created',
    'response.done',
    'rate_limits.updated',
  ],
  prefixes: [
    'response.text.',
    'response.audio.',
    'response.audio_transcript.',
    'response.output_item.',
    'response.content_part.',
    'conversation.item.',
    'input_audio_buffer.',
  ],
};

/**
 * Separate from the Qwen list because the two differ: "session.started" is evidence here only, and
 * "conversation.item." there only.
 */
const volcengineEvidence: Evidence = {
  types: [
    'session.created',
    'session.started',
    'session.updated',
    'session.finished',
    'usage',
    'provider.event',
    'response.done',
  ],
  prefixes: ['source_transcript.', 'translation.', 'response.audio.'],
};

function proves({ types, prefixes }: Evidence, eventType: unknown): boolean {
  const type = plainString(eventType, Infinity);
  // The ending is checked first, because a failure can match a prefix: "translation.failed" starts
  // with "translation." and would otherwise count for Volcengine. A plain "error" is in neither
  // list.
  return !type.endsWith('.failed') && (types.includes(type) || prefixes.some((prefix) => type.startsWith(prefix)));
}

export const isObservedQwenProviderEvent = (eventType: unknown) => proves(qwenEvidence, eventType);

/**
 * A provider other than these two has no evidence list, so the answer is false for any event.
 */
export function isObservedProviderEvent(provider: string, eventType: unknown): boolean {
  if (provider === 'qwen') return isObservedQwenProviderEvent(eventType);
  return provider === 'volcengine' && proves(volcengineEvidence, eventType);
}

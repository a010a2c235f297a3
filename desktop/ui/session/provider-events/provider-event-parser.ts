// Chooses the parser of a provider's frames.
import type { ProviderId } from '../../../src/shared/providers/provider-types.ts';
import type { ProviderEventParser } from './provider-event.ts';
import { QwenRealtimeEventParser } from './qwen-event-parser.ts';
import { VolcengineRealtimeEventParser } from './volcengine-event-parser.ts';

/**
 * Builds a new parser at each call. Any provider but "qwen" gets the Volcengine one, so a third id
 * would need a branch of its own.
 */
export function createProviderEventParser(provider: ProviderId): ProviderEventParser {
  return provider === 'qwen' ? new QwenRealtimeEventParser() : new VolcengineRealtimeEventParser();
}

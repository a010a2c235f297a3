// Tells from log records whether a provider was dialled, and whether it answered.
import { asRecord, textOf } from '../../shared/values.ts';

/**
 * Captures what follows the provider: `direct.qwen_tts.frame_received` gives `frame_received`.
 * Another source, as in `direct.gateway.connected`, does not match.
 */
const PROVIDER_RECORD = /^direct\.(?:qwen|volcengine)(?:_tts)?\.([a-z0-9_]+)$/;
const NETWORK_WORD = /attempt|retry|trace|open|connected|failed|closed|finished|probe|response|frame|message/;
/**
 * Must match the whole name, whereas a network word may stand anywhere in it: `frame_received` is
 * an answer, `frame_dropped` only an attempt.
 */
const RESPONSE_NAME =
  /^(?:protocol_first_frame|(?:provider_)?(?:response|frame|message)(?:_created|_observed|_received)?)$/;

export function classifyProviderNetworkEvidence(events: unknown) {
  const networkEvents = (Array.isArray(events) ? events : []).map(asRecord).flatMap((record) => {
    const type = textOf(record.type);
    const name = PROVIDER_RECORD.exec(type)?.[1] ?? '';
    return NETWORK_WORD.test(name) ? [{ type, name, detail: asRecord(record.detail) }] : [];
  });
  const providerResponseObserved = networkEvents.some(
    ({ name, detail }) =>
      detail.providerResponseObserved === true || detail.actualProviderCall === true || RESPONSE_NAME.test(name),
  );
  // Repeats count as events but not as types: two records of `direct.qwen.connected` give a count
  // of 2 and one type.
  return {
    providerNetworkAttemptObserved: networkEvents.length > 0,
    providerResponseObserved,
    actualProviderCall: providerResponseObserved,
    providerNetworkEventCount: networkEvents.length,
    eventTypes: [...new Set(networkEvents.map(({ type }) => type))].sort(),
  };
}

// Events about the translation connection: its outages, and the links of its witness chain.
import type { CONNECTION_FIELDS } from '../../../shared/session-control/metrics/fields.ts';
import { safePositiveCount } from '../../../shared/session-control/metrics/value-rules.ts';
import { PROVIDER_RESPONSE_EVIDENCE_KINDS } from '../../../shared/session-control/metrics/vocabulary.ts';
import type { WitnessLink } from '../../../shared/session-control/metrics/witness-records.ts';
import { isOneOf, type PlainRecord } from '../../../shared/values.ts';
import type { SessionMetricsRecord } from '../record.ts';
import {
  normalizeProviderActualDial,
  normalizeProviderIngressWhileOutputGateClosed,
  normalizeProviderTranslationSocketCloseRequested,
  normalizeRendererStopRequested,
} from '../witness/witness-links.ts';
import { always, countIf, type EventRules } from './event-rule.ts';

/**
 * Builds the rule for one step of an outage. connectionCycleOpen is true while an outage lasts, so
 * several steps make one disconnection: attempt, failure, attempt and recovery report one
 * disconnection, two attempts, one failure and one recovery.
 */
function outageEvent(counter: keyof typeof CONNECTION_FIELDS, { endsOutage = false } = {}) {
  return always((session, detail) => {
    // Reads the flag before it is changed below; in the other order the first step would never
    // count as a disconnection. An ending event that arrives with no outage open still counts as
    // one.
    session.connection.report({
      disconnections: countIf(!session.connectionCycleOpen),
      [counter]: 1,
      ...(endsOutage && { reportedDroppedInputChunks: detail.droppedInputChunks }),
    });
    // Recovery and exhaustion both close the outage, so the next attempt or drop signal starts a
    // new disconnection.
    session.connectionCycleOpen = !endsOutage;
  });
}

/** For the links that are only a moment. Returns null unless the event names a connection of the session's provider. */
function momentOf({ provider }: SessionMetricsRecord, detail: PlainRecord, observedAt: string): WitnessLink | null {
  // Null for an unusable generation, which makes the whole result null below.
  const connectionGeneration = safePositiveCount(detail.connectionGeneration);
  // A session whose provider is unset or 'none' has no connection to witness, so it refuses every
  // such event, even one whose detail names the same value.
  const ofThisProvider = provider !== null && provider !== 'none' && detail.provider === provider;
  return ofThisProvider && connectionGeneration ? { connectionGeneration, observedAt } : null;
}

/**
 * The outage rules accept every event. The witness rules first build a link from the detail and
 * refuse if there is none, and only then touch the witness and the audio counters, so a refused
 * event leaves no half of itself behind.
 */
export const connectionRules = {
  'provider.translation_reconnect_attempt': outageEvent('reconnectAttempts'),
  'provider.translation_reconnect_failed': outageEvent('reconnectFailures'),
  'audio.input_dropped_during_disconnect': outageEvent('inputDropSignals'),
  'provider.translation_recovered': outageEvent('recoveries', { endsOutage: true }),
  'provider.translation_reconnect_exhausted': outageEvent('reconnectExhausted', { endsOutage: true }),

  'direct.volcengine.actual_dial_observed': ({ provider, witness }, detail, observedAt) => {
    // The normalizer gets the session's provider as well as the detail, so the dial is judged
    // against this session.
    const dial = normalizeProviderActualDial(detail, { sessionProvider: provider, observedAt });
    if (!dial) return false;
    witness.addDial(dial);
    return true;
  },
  'provider.session_ready': (session, detail, observedAt) => {
    const ready = momentOf(session, detail, observedAt);
    if (!ready) return false;
    session.witness.addReady(ready);
    session.audio.report({ providerHandshakeResponseEvents: 1 });
    return true;
  },
  'provider.ingress_while_output_gate_closed_observed': ({ provider, witness }, detail, observedAt) => {
    const ingress = normalizeProviderIngressWhileOutputGateClosed(detail, { sessionProvider: provider, observedAt });
    // The witness has the last word here: a well-formed ingress is still refused if addIngress
    // returns false.
    return ingress !== null && witness.addIngress(ingress);
  },
  'provider.post_ingress_input_response_observed': (session, detail, observedAt) => {
    const response = momentOf(session, detail, observedAt);
    // The event must state that it came after the ingress boundary and must name a known kind of
    // evidence.
    const isResponse =
      detail.observedAfterIngressBoundary === true && isOneOf(detail.responseKind, PROVIDER_RESPONSE_EVIDENCE_KINDS);
    // addResponse changes the witness, so it stands last in the condition and runs only when both
    // other tests have passed. The counters follow only if it accepts.
    if (!response || !isResponse || !session.witness.addResponse(response)) return false;
    // The second counter is the one that the final account later raises to the page's own total.
    session.audio.report({ providerPostIngressResponseEvents: 1, providerResponseEvidenceEvents: 1 });
    return true;
  },
  'session.renderer_stop_requested': ({ provider, witness }, detail, observedAt) => {
    const request = normalizeRendererStopRequested(detail, { sessionProvider: provider, observedAt });
    if (!request) return false;
    witness.addStopRequest(request);
    return true;
  },
  'provider.translation_socket_close_requested': ({ provider, witness, audio }, detail, observedAt) => {
    // Asking for the close and seeing the socket closed are separate links with separate counters.
    // This rule records only the request.
    const request = normalizeProviderTranslationSocketCloseRequested(detail, { sessionProvider: provider, observedAt });
    if (!request) return false;
    witness.addCloseRequest(request);
    audio.report({ translationSocketCloseRequestEvents: 1 });
    return true;
  },
  'provider.translation_socket_closed': (session, detail, observedAt) => {
    const closed = momentOf(session, detail, observedAt);
    if (!closed) return false;
    session.witness.addClose(closed);
    session.audio.report({ translationSocketCloseEvents: 1 });
    return true;
  },
} satisfies EventRules;

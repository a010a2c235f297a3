// Checks the witness chain of a stored snapshot again, so that an edited file cannot prove more than a session could.
import type { SessionMetricEventType } from '../../../shared/session-control/metrics/event-types.ts';
import type { AudioMetrics } from '../../../shared/session-control/metrics/metrics-snapshot.ts';
import type { SessionProvider } from '../../../shared/session-control/metrics/vocabulary.ts';
import type { WitnessRecords } from '../../../shared/session-control/metrics/witness-records.ts';
import { asRecord, type PlainRecord } from '../../../shared/values.ts';
import {
  inTimeOrder,
  normalizeProviderActualDial,
  normalizeProviderIngressWhileOutputGateClosed,
  normalizeProviderTranslationSocketCloseRequested,
  normalizeRendererStopRequested,
  type LinkOptions,
} from './witness-links.ts';

/**
 * Everything besides the records themselves that the check needs: the ready and response times
 * live in `audio`, and `observedTypes` tells which events back a link.
 */
interface RestoredSession {
  readonly provider: SessionProvider | null;
  readonly audio: AudioMetrics;
  readonly observedTypes: ReadonlySet<string>;
  /** False for older versions, which stored the dial without tying it to a chain. */
  readonly checksBaseChain: boolean;
}

/**
 * Loose enough for a full record as well as for the ready and response pairs, whose generation and
 * time may be null.
 */
type StoredLink = { readonly connectionGeneration: number | null; readonly observedAt: string | null } | null;

/** Whether all links exist, belong to one generation and are in time order. */
function formChain(...links: readonly StoredLink[]): boolean {
  // A missing link adds undefined, which differs from a real generation. If all links are missing
  // the size is still 1, and the time check refuses them instead. Generations 2, 2 and 3 give size
  // 2, so the result is false.
  const generations = new Set(links.map((link) => link?.connectionGeneration));
  return generations.size === 1 && inTimeOrder(...links.map((link) => link?.observedAt));
}

export function restoreWitnessRecords(stored: PlainRecord, session: RestoredSession): WitnessRecords {
  const { provider, audio, observedTypes, checksBaseChain } = session;

  /** A link counts only if the events that make it were observed. */
  function link<Link>(
    name: keyof WitnessRecords,
    normalize: (value: unknown, options: LinkOptions) => Link | null,
    ...madeBy: SessionMetricEventType[]
  ): Link | null {
    // A well-formed record whose events are not in the set becomes null before it is even read.
    if (!madeBy.every((type) => observedTypes.has(type))) return null;
    return normalize(stored[name], { sessionProvider: provider, observedAt: asRecord(stored[name]).observedAt });
  }

  const dial = link('providerActualDial', normalizeProviderActualDial, 'direct.volcengine.actual_dial_observed');
  // Ready and response are stored as pairs of audio fields, so no normalizer runs on them. A null
  // in either field makes `formChain` fail.
  const ready = {
    connectionGeneration: audio.providerSessionReadyGeneration,
    observedAt: audio.providerSessionReadyAt,
  };
  const ingress = link(
    'providerIngressWhileOutputGateClosed',
    normalizeProviderIngressWhileOutputGateClosed,
    'provider.session_ready',
    'provider.ingress_while_output_gate_closed_observed',
  );
  const response = {
    connectionGeneration: audio.firstProviderPostIngressResponseGeneration,
    observedAt: audio.firstProviderPostIngressResponseAt,
  };
  const stopRequest = link('rendererStopRequested', normalizeRendererStopRequested, 'session.renderer_stop_requested');
  const closeRequest = link(
    'providerTranslationSocketCloseRequested',
    normalizeProviderTranslationSocketCloseRequested,
    'provider.translation_socket_close_requested',
  );

  const baseChainValid = !checksBaseChain || formChain(dial, ready, ingress);
  // The ingress stands in both chains, which ties the close request back to the same generation as
  // the dial when the base chain is checked.
  const closeChainValid = baseChainValid && formChain(ingress, response, stopRequest, closeRequest);
  // With dial and ready of generation 2 but an ingress of generation 3, the dial and the close
  // request become null, while the ingress and the stop request stay. The stop request must not
  // depend on a chain, because sessions of other providers have one without building any.
  return {
    providerActualDial: baseChainValid ? dial : null,
    rendererStopRequested: stopRequest,
    providerTranslationSocketCloseRequested: closeChainValid ? closeRequest : null,
    providerIngressWhileOutputGateClosed: ingress,
  };
}

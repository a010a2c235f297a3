// Reads the links of the witness chain, from a live event or from a stored snapshot. A link is taken whole or not at all.
import { OFFICIAL_PROVIDER_ENDPOINTS } from '../../../shared/providers/provider-endpoints.ts';
import {
  safeMilliseconds,
  safePositiveCount,
  safeTimestamp,
  allowedString,
} from '../../../shared/session-control/metrics/value-rules.ts';
import type { SessionProvider } from '../../../shared/session-control/metrics/vocabulary.ts';
import {
  CLOSE_REQUEST_FLAGS,
  INGRESS_FLAGS,
  STOP_REQUEST_FLAGS,
  type ProviderActualDial,
  type ProviderIngress,
  type RendererStopRequest,
  type SocketCloseRequest,
} from '../../../shared/session-control/metrics/witness-records.ts';
import { asRecord, recordOf, type PlainRecord } from '../../../shared/values.ts';
import { allPresent, hasOnlyKeysOf, states } from '../exact-shapes.ts';

/**
 * What a link cannot vouch for itself. With a null provider every normalizer here returns null.
 */
export interface LinkOptions {
  readonly sessionProvider: SessionProvider | null;
  /** The host's time of the event. In a restore, the stored link's own time. */
  readonly observedAt: unknown;
}

/**
 * The literal type `false` lets the result serve both as the values to require and as typed
 * members of the finished record.
 */
const allFalse = <Flag extends string>(flags: readonly Flag[]) => recordOf(flags, () => false as const);

/**
 * These fixed members are used twice: the input must state them, and the returned record is built
 * from them. A change here therefore alters what is accepted and what is stored.
 */
const DIAL = { provider: 'volcengine', purpose: 'translation' } as const;
const CLOSED_GATE = {
  provider: 'volcengine',
  providerOutputGateOpen: false,
  observedAfterProviderReady: true,
} as const;
const NOTHING_LOST = { suppressedProviderPcmChunks: 0, failedProviderPcmSendChunks: 0 } as const;
const NO_INGRESS_CONTENT = allFalse(INGRESS_FLAGS);
const LOCAL_STOP = { localStopRequested: true, ...allFalse(STOP_REQUEST_FLAGS) } as const;
/**
 * Describes a close that this side asked for, so a request that also claims a remote close is
 * refused.
 */
const LOCAL_CLOSE = {
  localCloseRequested: true,
  remoteCloseObserved: false,
  ...allFalse(CLOSE_REQUEST_FLAGS),
} as const;

/**
 * Accepts two shapes: a custom endpoint whose host is exactly null, or an official one whose host
 * is on the list. A custom endpoint that names its host fits neither and gives null, so such a
 * host never reaches a record.
 */
function dialledEndpoint({ endpointClass, officialEndpointHost: host }: PlainRecord) {
  if (endpointClass === 'advanced-custom' && host === null)
    return { endpointClass, officialEndpointHost: null } as const;
  const officialEndpointHost = allowedString(host, OFFICIAL_PROVIDER_ENDPOINTS.volcengine.exact);
  return endpointClass === 'official' && officialEndpointHost
    ? ({ endpointClass, officialEndpointHost } as const)
    : null;
}

export function normalizeProviderActualDial(value: unknown, options: LinkOptions): ProviderActualDial | null {
  // A dial may name its session, which the collector has checked already.
  const { sessionId: _checked, ...detail } = asRecord(value);
  // The session's provider and the one stated in the dial must both match; neither stands in for
  // the other.
  if (options.sessionProvider !== 'volcengine' || !states(detail, DIAL) || detail.actualDialObserved !== true)
    return null;
  const endpoint = dialledEndpoint(detail);
  const link = allPresent({
    connectionGeneration: safePositiveCount(detail.connectionGeneration),
    observedAt: safeTimestamp(options.observedAt),
  });
  if (!endpoint || !link) return null;
  const dial = { ...DIAL, ...endpoint, actualDialObserved: true, ...link } as const;
  // The finished record doubles as the list of permitted keys, so an extra `url` refuses the whole
  // dial. This is why `sessionId` is taken out first, and why a new member must be added to `dial`
  // before events may carry it.
  return hasOnlyKeysOf(detail, dial) ? dial : null;
}

/** Unlike the other links, this one ignores unknown members. */
export function normalizeProviderIngressWhileOutputGateClosed(
  value: unknown,
  options: LinkOptions,
): ProviderIngress | null {
  const detail = asRecord(value);
  const stated = [CLOSED_GATE, NOTHING_LOST, NO_INGRESS_CONTENT].every((members) => states(detail, members));
  if (options.sessionProvider !== 'volcengine' || !stated) return null;
  // Zero is not enough for any of these: an ingress has to show that chunks and bytes really went
  // out.
  const counts = allPresent({
    connectionGeneration: safePositiveCount(detail.connectionGeneration),
    capturedProviderPcmChunks: safePositiveCount(detail.capturedProviderPcmChunks),
    sentProviderPcmChunks: safePositiveCount(detail.sentProviderPcmChunks),
    sentProviderPcmBytes: safePositiveCount(detail.sentProviderPcmBytes),
  });
  const observedAt = safeTimestamp(options.observedAt);
  // Each captured chunk must have been sent. With 8 captured and 9 sent, or the reverse, there is
  // no link.
  if (!counts || !observedAt || counts.capturedProviderPcmChunks !== counts.sentProviderPcmChunks) return null;
  // Built from the constants and the checked counts rather than from the input, so the unknown
  // members that are tolerated above are not carried along.
  return { ...CLOSED_GATE, ...counts, ...NOTHING_LOST, observedAt, ...NO_INGRESS_CONTENT };
}

/**
 * Shared by the stop and the close request, which differ in their fixed members alone. The result
 * keeps the monotonic time, by which the chain orders the two requests, beside the host's time.
 */
function normalizeRequest<Provider, Fixed extends PlainRecord>(
  value: unknown,
  provider: Provider,
  fixed: Fixed,
  observedAt: unknown,
) {
  const detail = asRecord(value);
  const link = allPresent({
    connectionGeneration: safePositiveCount(detail.connectionGeneration),
    requestedAtMonotonicMs: safeMilliseconds(detail.requestedAtMonotonicMs),
    observedAt: safeTimestamp(observedAt),
  });
  if (!link || detail.provider !== provider || !states(detail, fixed)) return null;
  const request = { provider, ...link, ...fixed };
  // As with the dial, a member outside the finished request refuses it whole.
  return hasOnlyKeysOf(detail, request) ? request : null;
}

export function normalizeRendererStopRequested(
  value: unknown,
  { sessionProvider, observedAt }: LinkOptions,
): RendererStopRequest | null {
  // Unlike the other links, a stop request is taken for any real provider, because sessions that
  // build no chain show it too.
  if (!sessionProvider || sessionProvider === 'none') return null;
  return normalizeRequest(value, sessionProvider, LOCAL_STOP, observedAt);
}

export function normalizeProviderTranslationSocketCloseRequested(
  value: unknown,
  { sessionProvider, observedAt }: LinkOptions,
): SocketCloseRequest | null {
  return sessionProvider === 'volcengine' ? normalizeRequest(value, sessionProvider, LOCAL_CLOSE, observedAt) : null;
}

/** Whether every time exists and none is later than the next. */
export function inTimeOrder(...times: readonly (string | null | undefined)[]): boolean {
  // A missing time is parsed as an empty string and becomes NaN.
  const instants = times.map((time) => Date.parse(time ?? ''));
  // NaN fails every comparison, so one missing time makes the result false. The fallback to
  // -Infinity serves the first entry, which has no predecessor; `??` does not replace NaN. Equal
  // times pass: 10:00:00, 10:00:00, 10:00:01 is in order.
  return instants.every((instant, index) => instant >= (instants[index - 1] ?? -Infinity));
}

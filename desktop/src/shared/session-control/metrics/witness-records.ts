// The links of the witness chain: the proof that one provider connection was dialled, heard the microphone and was
// closed in order. Each link states that it kept no content.
import type { ProviderId } from '../../providers/provider-types.ts';

/**
 * Spread into the three lists below; a flag added here becomes a required field of the ingress,
 * stop and close links at once.
 */
const NO_CONTENT_FLAGS = [
  'sourceTextPersisted',
  'translatedTextPersisted',
  'providerRawMessagePersisted',
  'credentialMaterialPersisted',
  'deviceRawLabelPersisted',
] as const;

/**
 * The audio flag is called `rawPcmPersisted` here but `rawAudioPersisted` in the next two lists,
 * so code that reads the flags cannot use one name for all links.
 */
export const INGRESS_FLAGS = ['rawPcmPersisted', ...NO_CONTENT_FLAGS] as const;
export const STOP_REQUEST_FLAGS = ['rawStopReasonPersisted', 'rawAudioPersisted', ...NO_CONTENT_FLAGS] as const;
export const CLOSE_REQUEST_FLAGS = ['rawCloseReasonPersisted', 'rawAudioPersisted', ...NO_CONTENT_FLAGS] as const;

/**
 * Turns each word of a list into a required field whose only value is `false`. This needs the `as
 * const` on the lists: with plain strings the field names would be lost.
 */
type AllFalse<Flags extends readonly string[]> = Readonly<Record<Flags[number], false>>;

export interface WitnessLink {
  readonly connectionGeneration: number;
  /** By the host's clock. */
  readonly observedAt: string;
}

export interface ProviderActualDial extends WitnessLink {
  readonly provider: 'volcengine';
  readonly purpose: 'translation';
  readonly endpointClass: 'official' | 'advanced-custom';
  /** Null for a custom endpoint. */
  readonly officialEndpointHost: string | null;
  /**
   * The literal type leaves no way to write "not observed" in the record; that case is the null in
   * `WitnessRecords`.
   */
  readonly actualDialObserved: true;
}

export interface ProviderIngress extends WitnessLink, AllFalse<typeof INGRESS_FLAGS> {
  readonly provider: 'volcengine';
  readonly providerOutputGateOpen: false;
  readonly observedAfterProviderReady: true;
  readonly capturedProviderPcmChunks: number;
  readonly sentProviderPcmChunks: number;
  readonly sentProviderPcmBytes: number;
  /**
   * With the type 0 here and on the next field, an ingress with a suppressed or failed chunk
   * cannot be expressed as a link.
   */
  readonly suppressedProviderPcmChunks: 0;
  readonly failedProviderPcmSendChunks: 0;
}

export interface RendererStopRequest extends WitnessLink, AllFalse<typeof STOP_REQUEST_FLAGS> {
  readonly provider: ProviderId;
  readonly requestedAtMonotonicMs: number;
  readonly localStopRequested: true;
}

export interface SocketCloseRequest extends WitnessLink, AllFalse<typeof CLOSE_REQUEST_FLAGS> {
  readonly provider: 'volcengine';
  readonly requestedAtMonotonicMs: number;
  readonly localCloseRequested: true;
  /**
   * The link proves only that this side asked for the close, not that the other side closed.
   */
  readonly remoteCloseObserved: false;
}

/**
 * Null stands for a link that was not recorded. The fields are not in the order of the chain:
 * ingress comes last here, though it precedes the stop and the close.
 */
export interface WitnessRecords {
  readonly providerActualDial: ProviderActualDial | null;
  readonly rendererStopRequested: RendererStopRequest | null;
  readonly providerTranslationSocketCloseRequested: SocketCloseRequest | null;
  readonly providerIngressWhileOutputGateClosed: ProviderIngress | null;
}

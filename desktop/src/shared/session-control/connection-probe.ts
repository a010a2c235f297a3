// The connection check that runs without a saved connection: of a provider directly, or of an enterprise proxy.
import type { ConnectionMode, OutputMode, ProxyKind } from '../host/settings.ts';
import type { DirectStatus, DirectStatuses, ProviderId } from '../providers/provider-types.ts';

export interface ConnectionProbeRequest {
  readonly provider?: ProviderId;
  readonly targetLanguage?: string;
  readonly outputMode?: OutputMode;
  readonly connectionMode?: ConnectionMode;
  readonly proxyBaseUrl?: string;
}

export type ProxyProviderStatus = Omit<DirectStatus, 'connectionReady' | 'credentialReady'>;

export interface ProxyStatus extends Readonly<Record<ProviderId, ProxyProviderStatus>> {
  readonly build: string;
}

export interface ProxyProbeResult {
  readonly ok: true;
  readonly latencyMs: number;
  readonly proxyBaseUrl: string;
  readonly proxyKind: ProxyKind;
  readonly status: ProxyStatus;
}

export interface DirectConnectionProbeResult {
  /** True even when no provider answered; `actualProviderCall` tells whether one did. */
  readonly ok: true;
  readonly connectionMode: 'direct';
  readonly outputMode: OutputMode;
  readonly actualProviderCall: boolean;
  /** The slower of translation and voice. */
  readonly latencyMs: number;
  readonly translationLatencyMs: number;
  readonly ttsLatencyMs: number | null;
  readonly splitTtsReady: boolean;
  /** This field and the next are present only when Qwen's own voice was asked for. */
  readonly integratedAudioSessionReady?: boolean;
  readonly audioVerified?: false;
  /** Nothing is translated, so nothing was dialled. */
  readonly skipped: boolean;
  readonly gatewayBaseUrl: string;
  readonly status: DirectStatuses & { readonly build: 'desktop-direct-v1' };
}

export interface ProxyConnectionProbeResult extends ProxyProbeResult {
  readonly connectionMode: 'proxy';
  readonly outputMode: OutputMode;
  readonly actualProviderCall: false;
}

export type ConnectionProbeResult = DirectConnectionProbeResult | ProxyConnectionProbeResult;

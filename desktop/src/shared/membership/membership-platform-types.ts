// Platform sessions as the pages see them: the catalog, the quote and the running session. Never a provider token.
import type { PriceItem } from './bean-pricing.ts';
import type { ServiceMode } from './membership-types.ts';

export type PlatformOutputMode = 'audio' | 'text';

export interface ServicePolicy {
  readonly mode: ServiceMode;
  readonly revision: number;
}

export interface PriceComponent {
  readonly purpose: 'translation' | 'tts';
  readonly provider: 'qwen';
  readonly region: string;
  readonly model: string;
  readonly items: readonly PriceItem[];
}

export interface RoutePrice {
  readonly id: string;
  readonly route_id: string;
  readonly components: readonly PriceComponent[];
}

export interface HostedCatalog {
  readonly available: boolean;
  readonly routes: readonly (RoutePrice & { readonly available: boolean })[];
  readonly direct_price: RoutePrice | null;
  readonly capabilities: {
    readonly qwen: {
      readonly translation: {
        /** Null: the service does not restrict them. */
        readonly target_languages: readonly string[] | null;
        readonly audio_target_languages: readonly string[];
        readonly upstream_output_modes: readonly string[];
        readonly voice_clone: { readonly supported: boolean; readonly models: readonly string[] };
      };
      readonly tts: { readonly target_languages: readonly string[] };
    };
  };
  /** "BUSY": the platform is full. */
  readonly admission: string;
  readonly service_policy: ServicePolicy;
  readonly funding_source: string;
}

/** Such a session costs the member nothing. */
export function isCompanyFunded(fundingSource: string): boolean {
  return fundingSource === 'COMPANY_TEST' || fundingSource === 'COMPANY_BETA';
}

export interface HostedQuoteRequest {
  /** A `route_id` of the catalog. */
  readonly routeId: string;
  readonly voice?: string;
  readonly voiceClone?: boolean;
  readonly nativeAudioWithOpeningTts?: boolean;
  readonly rehearsal?: boolean;
}

export interface PlatformQuote {
  readonly id: string;
  readonly directConfirmation: true;
  readonly transport: 'direct';
  readonly provider: 'qwen';
  readonly price: RoutePrice;
  readonly configuration: {
    readonly purpose: 'LIVE';
    readonly target_language: string;
    readonly source_language: string;
    readonly output_mode: PlatformOutputMode;
    readonly translation_output_mode: PlatformOutputMode;
    readonly voice: 'provider-default' | '';
    readonly speech_rate: number;
    readonly silence_duration_ms: number;
    readonly voice_clone: false;
    readonly native_audio_with_opening_tts: false;
  };
  readonly service_policy: ServicePolicy;
  readonly funding_source: string;
  readonly expires_at: string;
  readonly translationTuning: null;
}

/** What the host keeps of a quote to which the member has agreed. */
export interface ConfirmedQuote {
  readonly account: string;
  readonly quote: PlatformQuote;
  readonly requestId: string;
}

export interface PlatformConnectionView {
  readonly id: string;
  /** The same as `id`; the window reads both. */
  readonly sessionId: string;
  readonly state: 'ACTIVE' | 'RECONCILING';
  readonly transport: 'direct';
  readonly urls: { readonly translation: string };
  readonly translationOutputMode: PlatformOutputMode;
  readonly voiceClone: false;
  readonly nativeAudioWithOpeningTts: false;
}

/** How a session ended. "RECONCILING": the service has not confirmed the stop yet. */
export interface PlatformSettlement {
  readonly id: string;
  readonly state: 'CLOSED' | 'RECONCILING';
  readonly transport: 'direct';
}

export interface HostedEvent {
  readonly sessionId: string;
  readonly state: 'ACTIVE' | 'RECONCILING' | 'CLOSED';
  readonly code: string;
  readonly transport?: 'direct';
}

/** The running balance of a session that the member's own wallet pays. Amounts are decimal texts of micro-units. */
export interface DirectWalletStatus {
  readonly sessionId: string;
  readonly sessionBalanceMicro: string;
  readonly graceLeftMicro: string;
  readonly graceActive: boolean;
  readonly consumptionMicroPerMinute: string | null;
  readonly estimatedRemainingSeconds: number | null;
}

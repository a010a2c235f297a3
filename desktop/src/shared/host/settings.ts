// The one settings record, the presenter styles, and the named copies of the record that a seller keeps.
import type { ProviderConfigs, ProviderId } from '../providers/provider-types.ts';
import type { PublicChatSettings } from '../public-chat/public-chat-settings.ts';

export const CONNECTION_MODES = ['direct', 'proxy'] as const;
export const OUTPUT_MODES = ['voice', 'subtitles', 'original'] as const;
export const SUBTITLE_POSITIONS = ['middle', 'bottom'] as const;
export const SUBTITLE_DISPLAY_MODES = ['target-only', 'target-and-source'] as const;
export const BUSINESS_MARKETS = ['neutral', 'us', 'uk', 'southeast_asia'] as const;
export const SCOPE_KEYS = ['shop', 'product', 'presenter', 'activity'] as const;
export const RATE_MIN = 0.5;
export const RATE_MAX = 2;

export type ConnectionMode = (typeof CONNECTION_MODES)[number];
export type OutputMode = (typeof OUTPUT_MODES)[number];
export type SubtitlePosition = (typeof SUBTITLE_POSITIONS)[number];
export type SubtitleDisplayMode = (typeof SUBTITLE_DISPLAY_MODES)[number];
export type BusinessMarket = (typeof BUSINESS_MARKETS)[number];

/** The labels that choose which entries of the term memory apply to a session. */
export type MemoryScope = Readonly<Record<(typeof SCOPE_KEYS)[number], string>>;

/** Replaced whole, never changed in place. It never holds a credential. */
export interface Settings {
  /** The maker's platform, which always runs on Qwen, or the seller's own keys. */
  readonly apiSource: 'platform' | 'byok';
  readonly connectionMode: ConnectionMode;
  readonly proxyBaseUrl: string;
  /** The choice for the seller's own keys; it is kept while the platform is used. */
  readonly provider: ProviderId;
  /** Follows from the target language. */
  readonly sourceLanguage: 'zh' | 'en';
  readonly targetLanguage: string;
  readonly providerConfigs: ProviderConfigs;
  /** Empty for the system's default. */
  readonly microphoneId: string;
  readonly outputDeviceId: string;
  /** Mixes the microphone into the output at `sourceVolume`. */
  readonly liveMixEnabled: boolean;
  readonly liveCommercePhrases: boolean;
  readonly outputMode: OutputMode;
  /** The voice of the separate Qwen TTS. */
  readonly voice: string;
  /** The voice in which the translation model speaks itself. */
  readonly nativeVoice: string;
  readonly speechRate: number;
  readonly sourceVolume: number;
  readonly translatedVolume: number;
  readonly subtitleFontSize: number;
  readonly subtitlePosition: SubtitlePosition;
  readonly subtitleDisplayMode: SubtitleDisplayMode;
  readonly overlayClickThrough: boolean;
  readonly latencyStrategyProfile: string;
  readonly prewarmConnection: boolean;
  readonly prewarmTtsFixedRate: boolean;
  readonly queueProtectionEnabled: boolean;
  readonly localTimeStretchEnabled: boolean;
  readonly localCatchupQueuedAudioMs: number;
  readonly localCatchupOldestPendingAgeMs: number;
  readonly localStrongCatchupQueuedAudioMs: number;
  readonly localStrongCatchupOldestPendingAgeMs: number;
  /** Subtitles replace the voice when this much audio is queued, or when an item reaches the age in the next field. */
  readonly subtitleOnlyQueuedAudioMs: number;
  readonly oldestPendingSevereMs: number;
  readonly localCatchupRate: number;
  readonly localStrongCatchupRate: number;
  readonly firstClauseHoldMs: number;
  readonly sameSentenceBinding: true;
  /** A `PresenterStyleId` in the current record; a profile's copy is resolved only when it is applied. */
  readonly presenterStyle: string;
  readonly customStyle: string;
  readonly businessMarket: BusinessMarket;
  readonly memoryScope: MemoryScope;
  readonly publicChat: PublicChatSettings;
  /** The chat is off only until a member with a chat login signs in again. */
  readonly publicChatSuspended: boolean;
  /** Counts only for the member whom `contextMemoryOwnerHash` names. */
  readonly contextMemoryEnabled: boolean;
  readonly contextMemoryOwnerHash: string;
  readonly updateLastCheckedAt: number;
}

export type ProxyKind = 'unset' | 'local' | 'https';

export type ProxyValidation =
  | { readonly ok: true; readonly value: string; readonly kind: ProxyKind }
  | { readonly ok: false; readonly error: string };

export const PRESENTER_STYLE_IDS = [
  'natural',
  'gentle',
  'friendly',
  'energetic',
  'professional',
  'brisk',
  'custom',
] as const;
export type PresenterStyleId = (typeof PRESENTER_STYLE_IDS)[number];

export interface PresenterStyle {
  readonly id: PresenterStyleId;
  readonly label: string;
  readonly description: string;
  /** Whether it needs the TTS model that follows instructions. */
  readonly instructTts: boolean;
  readonly instruction: string;
}

export interface StyleCatalog {
  readonly presenterStyles: readonly PresenterStyle[];
}

export interface PresenterProfile {
  readonly id: string;
  readonly name: string;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly settings: Settings;
}

export interface PresenterProfileSnapshot {
  readonly schemaVersion: 1;
  readonly revision: number;
  readonly profiles: readonly (PresenterProfile & { readonly credentialsIncluded: false })[];
  readonly maxProfiles: number;
  readonly credentialsIncluded: false;
  readonly cloudSyncEnabled: false;
}

/** With an id, that profile is overwritten. */
export interface PresenterProfileRequest {
  readonly id?: string;
  readonly name: string;
  readonly settings: Settings;
}

export interface PresenterProfileChoice {
  readonly id: string;
  readonly confirmed: boolean;
}

export interface PresenterProfileSaved {
  readonly profile: PresenterProfile;
  readonly snapshot: PresenterProfileSnapshot;
}

export interface PresenterProfileApplied extends PresenterProfileSaved {
  readonly settings: Settings;
}

export interface PresenterProfileRemoved {
  readonly removed: Pick<PresenterProfile, 'id' | 'name'>;
  readonly snapshot: PresenterProfileSnapshot;
}

// What host and pages tell each other about speech providers, keys and saved connections. None of it holds a secret.

export const PROVIDERS = ['qwen', 'volcengine'] as const;
export type ProviderId = (typeof PROVIDERS)[number];

export const ENDPOINT_PURPOSES = ['translation', 'tts'] as const;
export type EndpointPurpose = (typeof ENDPOINT_PURPOSES)[number];

export type ProtocolKind = 'qwen-livetranslate-realtime' | 'seed-liveinterpret-2.0-ast-v4';

/** The two addresses of a provider. A rejected one was emptied, and is not replaced by the official default. */
export interface EndpointConfig {
  readonly realtimeWsUrl: string;
  readonly advancedRealtimeWsConfirmed: boolean;
  readonly realtimeWsRejected?: boolean;
  readonly ttsWsUrl: string;
  readonly advancedTtsWsConfirmed: boolean;
  readonly ttsWsRejected?: boolean;
}

export interface QwenConfig extends EndpointConfig {
  readonly region: 'beijing' | 'singapore';
  readonly workspaceId: string;
  readonly realtimeModel: string;
  readonly ttsModel: string;
  /** The voice of the separate TTS. */
  readonly voice: string;
}

export interface VolcengineConfig extends EndpointConfig {
  readonly resourceId: string;
  readonly ttsResourceId: string;
  /** The English speaker; the other languages have fixed ones. */
  readonly ttsVoice: string;
}

export interface ProviderConfigs {
  readonly qwen: QwenConfig;
  readonly volcengine: VolcengineConfig;
}

export type ProviderConfig = ProviderConfigs[ProviderId];

export interface ProviderLanguage {
  readonly code: string;
  readonly label: string;
  /** Whether the provider speaks the translation itself. */
  readonly audioOutput: boolean;
}

export interface PublicProvider {
  readonly id: ProviderId;
  readonly label: string;
  readonly protocol: ProtocolKind;
  readonly inputSampleRate: number;
  readonly outputSampleRate: number;
  readonly documentationBasis: string;
  readonly languages: readonly ProviderLanguage[];
}

export type PublicProviderCatalog = Record<ProviderId, PublicProvider>;

export interface NativeVoice {
  readonly id: string;
  readonly label: string;
  /** The name of its sample. */
  readonly file: string;
}

/** Whose keys the vault keeps, besides those of saved connections. */
export type CredentialProvider = ProviderId | 'vodivezi' | 'context-text';

export type CredentialField = 'apiKey' | 'appId' | 'appKey' | 'accessKey' | 'sessionCookie' | 'endpoint' | 'model';

/** Travels from a page to the vault, never back. */
export type Credentials = { readonly [Field in CredentialField]?: string };

export interface CredentialStatus {
  readonly configured: boolean;
  readonly authMode: 'none' | 'api-key' | 'legacy';
  readonly presentFields: readonly CredentialField[];
  readonly updatedAt: string;
}

export type CredentialStatuses = Readonly<Record<CredentialProvider, CredentialStatus>>;

/** Whether a provider, or a saved connection, can be dialled. */
export interface DirectStatus {
  readonly configured: boolean;
  readonly label: string;
  readonly detail: string;
  readonly audioSampleRate: number;
  readonly splitTtsConfigured: boolean;
  readonly splitTtsVoice: string;
  readonly connectionReady: boolean;
  readonly credentialReady: boolean;
}

export type DirectStatuses = Readonly<Record<ProviderId, DirectStatus>>;

export interface GatewayConnection {
  readonly baseUrl: string;
  readonly gatewayToken: string;
}

export interface ApiConnection {
  readonly id: string;
  readonly name: string;
  readonly protocolKind: ProtocolKind;
  readonly provider: ProviderId;
  readonly config: ProviderConfig;
  readonly rechargeUrl: string;
  readonly createdAt: string;
  readonly updatedAt: string;
}

/** Without an id a new connection is made. */
export interface ApiConnectionRequest {
  readonly id?: string;
  readonly name: string;
  readonly protocolKind: ProtocolKind;
  readonly config?: Partial<ProviderConfig>;
  readonly rechargeUrl?: string;
}

/** The connection that is used for each purpose. */
export interface ResolvedConnections {
  readonly translationConnectionId: string | null;
  readonly voiceConnectionId: string | null;
}

/** A purpose without a connection of its own takes the unified one. */
export interface ApiConnectionSelection extends ResolvedConnections {
  readonly unifiedConnectionId: string | null;
}

export interface SavedConnections<Connection = ApiConnection> {
  readonly connections: readonly Connection[];
  readonly selection: ApiConnectionSelection;
  readonly resolved: ResolvedConnections;
}

export interface ProtocolChoice {
  readonly protocolKind: ProtocolKind;
  readonly provider: ProviderId;
  readonly label: string;
}

export interface ApiConnectionView extends ApiConnection {
  readonly credentialStatus: CredentialStatus;
  readonly directStatus: DirectStatus | null;
}

/** The saved connections as the pages see them. */
export interface ApiConnectionSnapshot extends SavedConnections<ApiConnectionView> {
  readonly protocolCatalog: readonly ProtocolChoice[];
}

export interface EndpointConsentRequest {
  readonly provider: ProviderId;
  readonly purpose: EndpointPurpose;
  readonly url: string;
}

export interface EndpointConsentReply {
  readonly granted: boolean;
  readonly official: boolean;
  /** Empty unless a custom endpoint was confirmed. */
  readonly endpointFingerprint: string;
}

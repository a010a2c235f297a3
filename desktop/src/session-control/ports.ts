// Everything that session control needs of the other features and of the host. The ports only do their own work: the
// order, the refusals and the log records of a start and a stop belong to session control.
import type { FileDialogs } from '../base/file-dialogs.ts';
import type { Log } from '../base/log.ts';
import type { Power } from '../platform/platform.ts';
import type { PushEvent } from '../shared/bridge/bridge-events.ts';
import type { LoggingHealth } from '../shared/host/operations.ts';
import type { ProxyValidation, Settings } from '../shared/host/settings.ts';
import type {
  ConfirmedQuote,
  PlatformConnectionView,
  PlatformOutputMode,
  PlatformQuote,
  PlatformSettlement,
  ServicePolicy,
} from '../shared/membership/membership-platform-types.ts';
import type { ConsentState, ConsentType, Ticket, TranslationTuning } from '../shared/membership/membership-types.ts';
import type { CorrectionReview } from '../shared/memory/session-memory-types.ts';
import type { ProviderProbeResult } from '../shared/providers/provider-probe.ts';
import type {
  ApiConnection,
  CredentialStatus,
  CredentialStatuses,
  DirectStatus,
  DirectStatuses,
  ProviderId,
  PublicProviderCatalog,
  SavedConnections,
} from '../shared/providers/provider-types.ts';
import type { BlindTestRuntimeContext } from '../shared/qa/blind-test.ts';
import type { MetricsScope, SessionMetricsSnapshot } from '../shared/session-control/metrics/metrics-snapshot.ts';
import type { RuntimeStartResult } from '../shared/session-control/start-and-stop.ts';
import type { Timers } from '../shared/timers.ts';
import type { RuntimeSession, RuntimeStopCoordinator } from './lifecycle/runtime-state.ts';

export interface MemoryRecovery {
  readonly requiresAcknowledgement: boolean;
  readonly acknowledged: boolean;
}

/** What the support report reads of the term memory. */
export interface MemoryCounts {
  readonly schemaVersion: number;
  readonly enabled: boolean;
  readonly summary: { readonly active: number; readonly total: number };
  readonly candidateSummary: { readonly pending: number };
  readonly retrievalMode: string;
  readonly ftsIndexAvailable: boolean;
}

export interface HistoryHeading {
  readonly startedAt: string;
  readonly sourceLanguage: string;
  readonly targetLanguage: string;
  readonly rehearsal: false;
}

/** The three working-session verbs may throw. Each `scope` is the page's, unchecked. */
export interface MemoryPort {
  /** The picker for translation materials is open, or they are being prepared. */
  materialsBusy(): boolean;
  /** A setting or a connection check of the live context is running. */
  contextControlBusy(): boolean;
  getRecoveryStatus(): MemoryRecovery;
  beginSession(session: { sessionId: string; targetLanguage: string; scope: unknown }): unknown;
  transferSession(transfer: { fromSessionId: string; toSessionId: string; targetLanguage: string; scope: unknown }): {
    readonly transferred: boolean;
    readonly active: boolean;
  };
  /** Also hands the session's corrections to review. */
  endSession(sessionId: string): {
    readonly cleared: boolean;
    readonly correctionCount: number;
    readonly correctionReview: CorrectionReview;
  };
  syncLiveContextProductSources(): void;
  activateContextMemory(sessionId: string, keepExisting: boolean): Promise<unknown>;
  stopContextMemory(state: 'idle' | 'disabled' | 'failed'): void;
  beginHistory(sessionId: string, about: HistoryHeading): Promise<unknown>;
  endHistory(sessionId: string, reason: string): Promise<unknown>;
  getSnapshot(): MemoryCounts | null;
}

export interface ProductPort {
  /** The importer, its file picker or the set-up of its local model is running. */
  importBusy(): boolean;
  /** Cancels the idle importer and forgets a reviewed import that waits for its commit. */
  dropPendingImport(): void;
  clearCurrentProduct(cause: { reason: 'runtime-stopped' }): unknown;
  publishProductKnowledge(kind: 'session-current-product-cleared'): unknown;
}

export interface BusinessPort {
  reset(): void;
}

export interface PublicChatPort {
  start(): Promise<unknown>;
  /** Never fails. */
  stop(reason: string): unknown;
  snapshot(): RuntimeStartResult['publicChat'];
}

export interface BlindTestPort {
  /** Throws when the running code is not the one that the test was committed to. */
  requireStartupIdentity(): unknown;
  beginSession(sessionId: string, context: BlindTestRuntimeContext): void;
  /** Cancels further freezes, waits for a running one and checks the code again. Never rejects. */
  checkAfterRun(sessionId: string): Promise<{
    readonly postRunBindingVerified: boolean;
    readonly currentSegmentBlindSampleMayHaveBeenObserved: boolean;
  }>;
  forgetSession(sessionId: string): void;
}

export interface SettingsPort {
  current(): Settings;
  sanitizeSettings(input: unknown): Settings;
  validateProxyBaseUrl(address: unknown): ProxyValidation;
}

export interface LeaseGrant {
  readonly translationTuning: TranslationTuning | null;
  /** Ends the lease only if this start created it. Never fails. */
  abandon(reason: string): Promise<void>;
}

export interface MembershipPort {
  /** Empty while signed out. */
  accountScope(): string;
  readonly compliance: {
    assertAgreements(): Promise<void>;
    getConsents(): Promise<ConsentState>;
    assertConsent(type: ConsentType): Promise<unknown>;
  };
  startTranslation(request: { model: string; target_language: string }): Promise<LeaseGrant>;
  /** Never fails. */
  endTranslation(reason: string): Promise<{ readonly ended: boolean; readonly serverConfirmed: boolean }>;
  submitSupportReport(buildReport: () => unknown): Promise<Ticket>;
}

/** The part of a granted session that must be what the seller confirmed. */
export interface PlatformTerms {
  readonly configuration: Pick<
    PlatformQuote['configuration'],
    'target_language' | 'source_language' | 'output_mode' | 'speech_rate'
  >;
  readonly funding_source: string;
  readonly service_policy: ServicePolicy;
  readonly price: { readonly id: string };
}

/** A platform session that the service has granted and that is not yet bound to the gateway. */
export interface PlatformGrant {
  readonly terms: PlatformTerms;
  bind(): PlatformConnectionView;
  /** Stops the unbound session with zero usage. Never fails. */
  giveBack(): Promise<unknown>;
  forgetToken(): void;
}

export interface PlatformRoutePort {
  hostedStartGeneration(): number;
  cancelPlatformStart(): void;
  confirmedHostedQuote(): ConfirmedQuote | null;
  clearConfirmedQuote(): void;
  hostedTranslationOutputMode(quote: PlatformQuote): PlatformOutputMode;
  requestSession(confirmed: ConfirmedQuote): Promise<PlatformGrant>;
  /** A session is bound: it runs, or its stop is not confirmed yet. */
  holdsSession(): boolean;
  /** Null when no session is bound. Never fails. */
  stopPlatformSession(): Promise<PlatformSettlement | null>;
}

export interface FailoverAuthorizationPort {
  issue(previousSessionId: string): { readonly confirmationToken: string; readonly expiresAt: string };
  /** Throws unless the token is the one issued for that session. It is used up either way. */
  consume(request: { previousSessionId: string; confirmationToken: unknown }): unknown;
  clear(): void;
}

export interface ProviderPort {
  readonly gatewayBaseUrl: string;
  status(provider: ProviderId): Promise<DirectStatus>;
  connectionStatus(connectionId: string): Promise<DirectStatus>;
  statuses(): Promise<DirectStatuses>;
  probe(provider: ProviderId, targetLanguage: string, outputMode: string): Promise<ProviderProbeResult>;
  /** Null while signed out. */
  savedConnections(): SavedConnections | null;
  credentialStatus(provider: ProviderId): Promise<CredentialStatus>;
  connectionCredentialStatus(connection: ApiConnection): Promise<CredentialStatus>;
  credentialStatuses(): Promise<CredentialStatuses>;
  publicProviderCatalog(): PublicProviderCatalog;
  supportsAudioOutput(provider: ProviderId, language: unknown): boolean;
  supportsQwenIndependentTts(language: unknown): boolean;
  createProviderFailoverAuthorization(): FailoverAuthorizationPort;
}

export interface DesktopPort {
  readonly power: Power;
  readonly files: FileDialogs;
  isQuitting(): boolean;
  quit(): void;
}

/** The collector is created with the log, long before session control, and is fed only through the log. */
export interface MetricsPort {
  getCurrent(): SessionMetricsSnapshot | null;
  getRecent(): SessionMetricsSnapshot | null;
  get(scope: MetricsScope): SessionMetricsSnapshot | null;
  persistenceHealth(): { readonly ok: boolean };
  flush(): Promise<void>;
}

export interface LoggerPort {
  /** The operations log that is being written. */
  readonly file: string;
  /** Returns whether the session metrics applied the record. */
  writeWithMetricsAcceptance(type: string, detail: unknown): boolean;
  /** Always false in a packaged build. */
  writeLocalAnalysisTranscript(detail: unknown): boolean;
  health(): LoggingHealth;
  flush(): Promise<void>;
}

/** What a support report says about this installation and this run. */
export interface Installation {
  readonly appName: string;
  readonly version: string;
  readonly packaged: boolean;
  readonly platform: string;
  readonly previousRunUnclean: boolean;
  readonly capabilityBoundary: object;
}

export interface SessionControlPorts {
  readonly runtime: RuntimeSession;
  readonly runtimeStopCoordinator: RuntimeStopCoordinator;
  readonly settings: SettingsPort;
  readonly membership: MembershipPort;
  readonly platformRoute: PlatformRoutePort;
  readonly providers: ProviderPort;
  readonly memory: MemoryPort;
  readonly products: ProductPort;
  readonly business: BusinessPort;
  readonly publicChat: PublicChatPort;
  /** Null unless this run is a blind test. */
  readonly blindTest: BlindTestPort | null;
  readonly metrics: MetricsPort;
  readonly logger: LoggerPort;
  readonly installation: Installation;
  readonly isSourceWitnessRun: boolean;
  readonly desktop: DesktopPort;
  readonly log: Log;
  readonly push: PushEvent;
  readonly timers: Timers;
  /** Does not jump when the computer's clock is set. */
  now(): number;
}

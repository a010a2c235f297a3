// The host's services. Each is created once, in this order, and lives until the shutdown even when the account changes.
import type { BusinessAssistant } from '../business/assistant/business-assistant.ts';
import type { MarketComplianceRuleStore } from '../business/market-rules/market-compliance-rules.ts';
import type { MembershipClient } from '../membership/membership-client.ts';
import type { DirectTransport } from '../membership/platform-route/direct-transport.ts';
import type { PlatformSessions } from '../membership/platform-route/platform-sessions.ts';
import type { TranslationHistoryStore } from '../memory/history/translation-history-store.ts';
import type { ContextMemory } from '../memory/live-context/control/context-memory-control.ts';
import type { ContextMemoryRequests } from '../memory/live-context/control/context-memory-requests.ts';
import type { MaterialRequests } from '../memory/materials/material-requests.ts';
import type { TranslationMaterials } from '../memory/materials/material-term-import.ts';
import type { MemoryStore } from '../memory/terms/memory-store.ts';
import type { ImportRoad } from '../product-knowledge/import/import-road.ts';
import type { PublishProductKnowledge } from '../product-knowledge/maintenance/publishing.ts';
import type { ProductKnowledgeStore } from '../product-knowledge/store/product-knowledge.ts';
import type { ApiConnectionStore } from '../providers/access/api-connection-store.ts';
import type { CredentialVault } from '../providers/access/credential-vault.ts';
import type { ProviderGateway } from '../providers/gateway/provider-gateway.ts';
import type { PublicChatService } from '../public-chat/service/vodivezi-public-chat.ts';
import type { LiveAcceptanceStore } from '../qa/acceptance/live-acceptance.ts';
import type { BlindTestHost } from '../qa/blind-test/blind-test-host.ts';
import type { SessionMetricsCollector } from '../session-control/metrics/session-metrics.ts';
import type { SessionControl } from '../session-control/session-control.ts';
import type { GatewayConnection } from '../shared/providers/provider-types.ts';
import type { SourceWitnessRuntimeTag } from '../shared/session-control/metrics/metrics-snapshot.ts';
import type { EndpointConsents } from './endpoint-consent/endpoint-consent-wiring.ts';
import type { Logger } from './logging/host-logger.ts';
import type { OperationalWarnings } from './logging/operational-warnings.ts';
import type { PresenterProfileStore } from './settings/presenter-profile-store.ts';
import type { SettingsService } from './settings/settings-service.ts';
import type { UpdateChecker } from './updates/update-check.ts';
import type { MainWindowControl } from './windows/main-window.ts';
import type { OverlayControl } from './windows/overlay-window.ts';
import type { RiskReminder } from './windows/risk-reminder.ts';

/**
 * Comes first, so the groups created later can be handed a logger and a metrics collector that
 * already exist. The fields are readonly: a holder can call a service but the type does not let it
 * put another in its place.
 */
export interface Logging {
  readonly operationalWarnings: OperationalWarnings;
  /** Null in every ordinary run. */
  readonly sourceWitnessRuntimeTag: SourceWitnessRuntimeTag | null;
  readonly sessionMetrics: SessionMetricsCollector;
  readonly logger: Logger;
}

/**
 * Second in the order, before the stores and the providers, so that both can be built with the
 * settings and the endpoint consents at hand.
 */
export interface PersistentState {
  readonly endpointConsents: EndpointConsents;
  readonly settings: SettingsService;
  /**
   * A plain boolean among services. It is fixed when the group is built and does not follow
   * anything that happens later in the run.
   */
  readonly previousRunUnclean: boolean;
  readonly updateChecker: UpdateChecker;
}

/**
 * Code that needs just these five can ask for this type. TypeScript compares by structure, so the
 * complete HostServices is accepted there as well.
 */
export interface Memory {
  readonly contextMemory: ContextMemory;
  readonly contextMemoryRequests: ContextMemoryRequests;
  readonly memoryStore: MemoryStore;
  readonly translationMaterials: TranslationMaterials;
  readonly materialRequests: MaterialRequests;
}

/**
 * Stores takes these keys in flat, beside those of Memory. The two may not use one name for
 * different types, or the extends clause there stops compiling.
 */
export interface Products {
  readonly productKnowledgeStore: ProductKnowledgeStore;
  readonly publishProductKnowledge: PublishProductKnowledge;
  readonly productImport: ImportRoad;
}

/**
 * Whoever builds the stores has to deliver twelve fields together: five from Memory, three from
 * Products and the four declared here.
 */
export interface Stores extends Memory, Products {
  readonly presenterProfileStore: PresenterProfileStore;
  readonly marketComplianceStore: MarketComplianceRuleStore;
  readonly liveAcceptanceStore: LiveAcceptanceStore;
  readonly businessAssistant: BusinessAssistant;
}

/**
 * A group of its own although it has a single field, which gives the client its place in the
 * order: after the stores and before the provider services.
 */
export interface MembershipRuntime {
  readonly membershipClient: MembershipClient;
}

/**
 * The translation history store belongs to this group and not to Memory, so code typed with Stores
 * alone cannot reach it. The transport and the platform sessions follow the membership client in
 * the order and can be given it on creation.
 */
export interface ProviderRuntime {
  readonly translationHistoryStore: TranslationHistoryStore;
  readonly credentialVault: CredentialVault;
  readonly apiConnectionStore: ApiConnectionStore;
  readonly directTransport: DirectTransport;
  readonly platformSessions: PlatformSessions;
  readonly providerGateway: ProviderGateway;
  readonly directGatewayConnection: GatewayConnection;
}

export interface PublicChat {
  readonly publicChatService: PublicChatService;
}

/**
 * The key is part of the type even when there is no host for the test, so a caller compares the
 * value with null and does not ask whether the field exists.
 */
export interface BlindTest {
  /** Null in every ordinary run. */
  readonly blindTest: BlindTestHost | null;
}

/**
 * Follows the provider, chat and blind test groups, so the session control can be built on them.
 * None of those can receive it at its own creation.
 */
export interface SessionServices {
  readonly sessionControl: SessionControl;
}

/**
 * Last in the order, when the services a window may ask for exist. A service from an earlier group
 * that has to reach a window needs a callback or a later hand-over, since the window is not there
 * yet when that service is created.
 */
export interface WindowControls {
  readonly mainWindow: MainWindowControl;
  readonly overlay: OverlayControl;
  readonly riskReminder: RiskReminder;
}

/**
 * The nine groups merge into one flat object, so a consumer can declare a single group, or a Pick
 * of it, and still be passed the whole. Keep the keys unique across the groups: unlike an extends
 * clause, an intersection reports no conflict here, and a key with two incompatible types would
 * become a field that nobody can fill properly.
 */
export type HostServices = Logging &
  PersistentState &
  Stores &
  MembershipRuntime &
  ProviderRuntime &
  PublicChat &
  BlindTest &
  SessionServices &
  WindowControls;

// The start-up record: everything the main page needs to draw its panels. Its only secret is the gateway's token.
import type { BusinessAssistantDashboard } from '../business/assistant-dashboard.ts';
import type { MarketComplianceSnapshot } from '../business/market-rules.ts';
import type { JsonRecovery } from '../host/json-recovery.ts';
import type { LoggingHealth, OperationalWarning } from '../host/operations.ts';
import type { PresenterProfileSnapshot, Settings, StyleCatalog } from '../host/settings.ts';
import type { MembershipSnapshot } from '../membership/membership-types.ts';
import type { ContextMemoryConfigurationRecord } from '../memory/context-memory.ts';
import type { MemorySnapshot } from '../memory/memory-types.ts';
import type { ProductKnowledgeSnapshotRecord } from '../product-knowledge/product-maintenance.ts';
import type {
  ApiConnectionSnapshot,
  CredentialStatuses,
  DirectStatuses,
  GatewayConnection,
  NativeVoice,
  PublicProviderCatalog,
} from '../providers/provider-types.ts';
import type { PublicChatConfiguration } from '../public-chat/public-chat-settings.ts';
import type { PublicChatStatus } from '../public-chat/public-chat-status.ts';
import type { CandidateSoakRendererRequest } from '../qa/candidate-soak.ts';
import type { CuePlannerSmokeRequest } from '../qa/cue-planner-smoke.ts';
import type { LiveAcceptanceSnapshot } from '../qa/live-acceptance.ts';

export interface BootstrapReply {
  readonly appName: string;
  readonly supportModeAllowed: boolean;
  readonly productMode: string;
  readonly styleCatalog: StyleCatalog;
  readonly publicChatLanguages: readonly { readonly code: string; readonly label: string }[];
  readonly nativeVoices: readonly NativeVoice[];
  readonly version: string;
  readonly platform: string;
  readonly settings: Settings;
  readonly settingsRecovery: JsonRecovery;
  readonly previousRunUnclean: boolean;
  readonly logPath: string;
  readonly loggingHealth: LoggingHealth;
  readonly operationalWarnings: readonly OperationalWarning[];
  readonly packaged: boolean;
  readonly blindTestRequired: boolean;
  readonly providerCatalog: PublicProviderCatalog;
  readonly membership: MembershipSnapshot;
  readonly apiConnections: ApiConnectionSnapshot;
  readonly credentialStatuses: CredentialStatuses;
  readonly directStatuses: DirectStatuses;
  readonly directGateway: GatewayConnection;
  readonly memory: MemorySnapshot;
  readonly contextMemory: ContextMemoryConfigurationRecord;
  readonly presenterProfiles: PresenterProfileSnapshot;
  readonly productKnowledge: ProductKnowledgeSnapshotRecord;
  readonly marketCompliance: MarketComplianceSnapshot;
  readonly publicChatConfiguration: PublicChatConfiguration;
  readonly publicChatStatus: PublicChatStatus;
  readonly businessAssistant: BusinessAssistantDashboard;
  readonly liveAcceptance: LiveAcceptanceSnapshot;
  readonly capabilityBoundary: Readonly<Record<string, boolean | string | number>>;
  readonly controlledCuePlannerSmoke: CuePlannerSmokeRequest | null;
  readonly controlledCandidateSoak: CandidateSoakRendererRequest | null;
}

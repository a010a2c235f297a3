// What a page passes to each request member of the bridge, and what it gets back.
import type { Rectangle } from '../geometry.ts';
import type { OverlayReply, OverlayUpdateRequest } from '../host/overlay.ts';
import type {
  PresenterProfileApplied,
  PresenterProfileChoice,
  PresenterProfileRemoved,
  PresenterProfileRequest,
  PresenterProfileSaved,
  PresenterProfileSnapshot,
  Settings,
} from '../host/settings.ts';
import type { UpdateStatus } from '../host/updates.ts';
import type { Ticket } from '../membership/membership-types.ts';
import type { EndpointConsentReply, EndpointConsentRequest } from '../providers/provider-types.ts';
import type { BootstrapReply } from './bootstrap.ts';
import type { MembershipCalls } from './bridge-membership-calls.ts';

/** `unknown` stands where the feature that owns a value has not given it a type yet. */
export interface BridgeCalls extends MembershipCalls {
  // Application, updates and diagnostics
  getBootstrap(): BootstrapReply;
  getUpdateStatus(): UpdateStatus | null;
  checkForUpdates(): UpdateStatus;
  openUpdateDownload(): { opened: true };
  installVirtualAudio(): { status: 'unavailable'; message: string };
  submitPackagedCuePlannerSmoke(result: unknown): unknown;
  submitPackagedCandidateSoak(result: unknown): unknown;
  exportLogs(): unknown;
  exportSupportReport(): unknown;
  submitSupportReport(): Ticket;

  // Settings, presenter profiles, voices and custom endpoints
  saveSettings(settings: Settings): Settings;
  getPresenterProfiles(): PresenterProfileSnapshot;
  savePresenterProfile(request: PresenterProfileRequest): PresenterProfileSaved;
  applyPresenterProfile(request: PresenterProfileChoice): PresenterProfileApplied;
  removePresenterProfile(request: PresenterProfileChoice): PresenterProfileRemoved;
  requestAdvancedEndpointConsent(request: EndpointConsentRequest): EndpointConsentReply;
  nativeVoiceSample(voice: string): Uint8Array;

  // Overlay window and host-only reminders
  showOverlay(): { visible: boolean };
  hideOverlay(): { visible: boolean };
  setOverlayClickThrough(enabled: boolean): { enabled: boolean };
  setOverlayInteractiveBounds(bounds: Rectangle | null): { accepted: boolean };
  updateOverlay(request: OverlayUpdateRequest): OverlayReply;
  confirmOverlayRendered(requestId: number): { accepted: boolean };
  speechRiskReminder(text: string): { shown: boolean };
  noSpeechReminder(): { shown: boolean };

  // Translation history
  listTranslationHistory(): unknown;
  getTranslationHistory(id: unknown, pageIndex?: number): unknown;
  removeTranslationHistory(id: unknown): unknown;
  exportTranslationHistory(id: unknown): unknown;
  appendTranslationHistory(request: unknown): unknown;

  // Live session control, probes and metrics
  probeConnection(request: unknown): unknown;
  probeProxy(proxyBaseUrl: unknown): unknown;
  startRuntime(metadata: unknown): unknown;
  stopRuntime(reason: unknown): unknown;
  completeSourceWitnessStop(): unknown;
  recordEvent(type: unknown, detail: unknown): unknown;
  getSessionMetrics(scope?: 'current' | 'recent'): unknown;
  exportSessionMetrics(scope?: 'current' | 'recent'): unknown;
  freezeBlindTestSegment(request: unknown): unknown;

  // Term memory and translation materials
  getMemory(): unknown;
  acknowledgeMemoryRecovery(request: unknown): unknown;
  upsertMemory(entry: unknown): unknown;
  setMemoryEntryEnabled(id: unknown, enabled: unknown): unknown;
  setMemoryEnabled(enabled: unknown): unknown;
  removeMemory(id: unknown): unknown;
  clearMemory(): unknown;
  getMemorySessionContext(request: unknown): unknown;
  recallMemoryForSentence(request: unknown): unknown;
  updateMemoryWorkingContext(request: unknown): unknown;
  addSessionCorrection(request: unknown): unknown;
  getMemoryUsage(request: unknown): unknown;
  createMemoryCandidate(candidate: unknown): unknown;
  resolveMemoryCandidate(id: unknown, decision: unknown, options: unknown): unknown;
  getMemoryVersions(id: unknown): unknown;
  rollbackMemory(id: unknown, version: unknown): unknown;
  exportMemory(): unknown;
  importMemory(): unknown;
  getTranslationMaterials(request: unknown): unknown;
  addTranslationMaterial(request: unknown): unknown;
  cancelTranslationMaterial(): unknown;
  removeTranslationMaterial(request: unknown): unknown;

  // Live-context memory
  getContextMemoryConfiguration(): unknown;
  saveContextMemoryConnection(request: unknown): unknown;
  removeContextMemoryConnection(): unknown;
  setContextMemoryEnabled(enabled: unknown): unknown;
  testContextMemoryConnection(): unknown;

  // Product knowledge
  getProductKnowledge(): unknown;
  getProductKnowledgeVersions(id: unknown): unknown;
  preflightProductKnowledgeImport(request: unknown): unknown;
  reviewProductKnowledgeImport(request: unknown): unknown;
  cancelProductKnowledgeImport(request: unknown): unknown;
  getProductImportRuntimeStatus(): unknown;
  setupProductImportRuntime(): unknown;
  commitProductKnowledgeImport(request: unknown): unknown;
  writeProductKnowledgeCsvTemplate(): unknown;
  exportProductKnowledge(): unknown;
  approveProductKnowledge(request: unknown): unknown;
  disableProductKnowledge(request: unknown): unknown;
  rollbackProductKnowledge(request: unknown): unknown;
  rollbackProductKnowledgeImport(request: unknown): unknown;
  setCurrentProduct(id: unknown): unknown;
  clearCurrentProduct(): unknown;

  // Market rules and business assistant
  getMarketCompliance(): unknown;
  preflightMarketComplianceImport(): unknown;
  commitMarketComplianceImport(request: unknown): unknown;
  setMarketComplianceRuleStatus(request: unknown): unknown;
  rollbackMarketComplianceImport(request: unknown): unknown;
  exportMarketCompliance(): unknown;
  getBusinessAssistantDashboard(request: unknown): unknown;
  analyzeBusinessTranslation(request: unknown): unknown;

  // Public chat
  getPublicChatConfiguration(): unknown;
  getPublicChatStatus(): unknown;
  probePublicChat(): unknown;
  setPublicChatPaused(paused: unknown): unknown;
  preparePublicChatReply(request: unknown): unknown;
  sendPreparedPublicChatReply(request: unknown): unknown;

  // Live acceptance and A/B observation
  getLiveAcceptance(options: unknown): unknown;
  chooseLiveAcceptanceEvidence(): unknown;
  updateLiveAcceptanceCheckpoint(request: unknown): unknown;
  exportLiveAcceptance(options: unknown): unknown;
  writeAbExperimentTemplate(): unknown;
  analyzeAbExperiment(): unknown;
}

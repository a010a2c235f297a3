// Joins the operator's tools and the blind test to the host's services.
import { marketComplianceSnapshot } from '../../business/market-rules/snapshot.ts';
import { productKnowledgeSnapshot } from '../../product-knowledge/maintenance/publishing.ts';
import { createAbHandlers } from '../../qa/ab/handlers.ts';
import { createAcceptanceHandlers } from '../../qa/acceptance/handlers.ts';
import { createBlindTestHost } from '../../qa/blind-test/blind-test-host.ts';
import type { BlindTestCommitments } from '../../qa/blind-test/commitments.ts';
import type { HostState } from '../host-state.ts';
import type { BlindTest, HostServices, Logging, ProviderRuntime, PublicChat, Stores } from '../services.ts';
import { sanitizeSettings } from '../settings/settings-record.ts';
import { applyPresenterStyleSettings } from '../settings/style-policy.ts';
import { createFileDialogs } from '../windows/file-dialogs.ts';

/**
 * The result holds null when the commitments are not enabled, so users of the service have to
 * allow for its absence, as qaRequests does.
 */
export function initializeBlindTest(
  { platform, runtime, log }: HostState,
  services: Logging & Stores & ProviderRuntime & PublicChat,
  commitments: BlindTestCommitments,
): BlindTest {
  if (!commitments.enabled) return { blindTest: null };
  const blindTest = createBlindTestHost({
    commitments,
    lifecycle: platform.lifecycle,
    // The order matters: the style rules get a record that has already been sanitized, not the raw
    // input.
    completeSettings: (raw) => applyPresenterStyleSettings(sanitizeSettings(raw)),
    log,
    liveSession: runtime.snapshot,
    credentialStatuses: services.credentialVault.statuses,
    // Both snapshots are taken when the blind test asks for them, so they show the stores at that
    // moment and not at start-up.
    productSnapshot: () => productKnowledgeSnapshot(services.productKnowledgeStore),
    marketSnapshot: () => marketComplianceSnapshot(services.marketComplianceStore),
    publicChatStatus: services.publicChatService.snapshot,
    metrics: services.sessionMetrics,
  });
  return { blindTest };
}

/**
 * Merges the handlers into one flat object. A name that occurs twice would silently keep the later
 * handler, so new ones need names of their own.
 */
export function qaRequests(host: HostState, { liveAcceptanceStore, blindTest }: HostServices) {
  // Both sets of handlers share these dialogs and this log; the acceptance handlers get their
  // store on top.
  const ports = { dialogs: createFileDialogs(host), log: host.log };
  return {
    ...createAcceptanceHandlers({ ...ports, store: liveAcceptanceStore }),
    ...createAbHandlers(ports),
    // Every start asks for the freeze, also when no blind test runs.
    freezeBlindTestSegment: blindTest?.freezeBlindTestSegment ?? (() => ({ enabled: false }) as const),
  };
}

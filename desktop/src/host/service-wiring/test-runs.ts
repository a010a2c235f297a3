// Fills the ports of the release tests' runs with the host's own services. An ordinary start never calls this.
import { businessAssistantDashboard } from '../../business/assistant/dashboard.ts';
import { marketComplianceSnapshot } from '../../business/market-rules/snapshot.ts';
import type { PageWindow } from '../../platform/platform.ts';
import { productKnowledgeSnapshot } from '../../product-knowledge/maintenance/publishing.ts';
import { isObservedQwenProviderEvent } from '../../providers/gateway/provider-evidence.ts';
import type { TestRunPorts } from '../../qa/modes/test-modes.ts';
import { orchestrateRuntimeStartBoundary } from '../../session-control/lifecycle/start/runtime-start-boundary.ts';
import { readRecentLogRecords } from '../../session-control/reports/log-tail.ts';
import { appName, productMode } from '../about-application.ts';
import { agreementTexts, ensureStartupPrivacy } from '../agreement/startup-privacy.ts';
import type { HostState } from '../host-state.ts';
import { addToRunState, runStartedAt } from '../run-state.ts';
import type { HostServices } from '../services.ts';
import { validateProxyBaseUrl } from '../settings/proxy-address.ts';
import { pageFiles } from '../windows/page-files.ts';
import { waitForLoad } from '../windows/secure-window.ts';
import { businessAnalysis, dashboardPorts } from './business.ts';

/**
 * Needs the complete services, windows included. Much is passed on as it is; the functions written
 * out here fix an argument or combine calls, so that a test run needs no knowledge of the host.
 */
export function testRunPorts(host: HostState, services: HostServices): TestRunPorts {
  const { platform, log, timers, appDataPath } = host;
  const { sessionControl, logger } = services;
  return {
    lifecycle: platform.lifecycle,
    log,
    timers,
    application: { appName, productMode },
    // This and addToRunState are bound to the application's data folder, so both work on the same
    // run state.
    runStartedAt: () => runStartedAt(appDataPath()),
    addToRunState: (fields) => addToRunState(appDataPath(), fields),

    mainWindow: services.mainWindow.window,
    overlayWindow: services.overlay.window,
    waitForLoad,
    productUiScript: pageFiles(platform.lifecycle).productUiScript,
    updateOverlay: (subtitle) => services.overlay.updateOverlay(subtitle, { topFrame: true }),
    // Returns two promises without waiting for either: the test needs the window while the
    // decision is still open, as it may have to answer in that window first.
    openAgreement(receiptPath) {
      const created = Promise.withResolvers<PageWindow>();
      const documentsPath = agreementTexts(platform.lifecycle);
      // May be called with null, which is ignored. The first real window settles the promise and
      // later ones change nothing. If none is ever set, `window` stays pending, so a test should
      // not wait for it without a limit.
      const setWindow = (window: PageWindow | null) => window && created.resolve(window);
      const decision = ensureStartupPrivacy({ platform, receiptPath, documentsPath, setWindow, hidden: true });
      return { window: created.promise, decision };
    },

    settings: services.settings,
    profiles: services.presenterProfileStore,
    termMemory: services.memoryStore,
    // Uses the same fixed argument as the acceptance snapshot in storeSnapshots, so the two agree.
    // Here the summary alone is returned, there the whole result.
    acceptanceSummary: () => services.liveAcceptanceStore.summarize({ tiktokAccountAvailable: false }).summary,
    assistant: {
      ...services.businessAssistant,
      // The ports are put together anew for each dashboard, from the same services that the
      // assistant's other members come from.
      dashboard: (market) => businessAssistantDashboard(dashboardPorts(services), market),
      analyze: businessAnalysis(host, services).buildBusinessTranslationAnalysis,
    },
    runtime: host.runtime,
    metrics: services.sessionMetrics,
    logger,

    // Reads the five sources in one go with no await between them, so they describe the same
    // moment. Each call reads afresh.
    storeSnapshots: () => ({
      settings: services.settings.current(),
      memorySnapshot: services.memoryStore.getSnapshot(),
      productSnapshot: productKnowledgeSnapshot(services.productKnowledgeStore),
      marketSnapshot: marketComplianceSnapshot(services.marketComplianceStore),
      acceptanceSnapshot: services.liveAcceptanceStore.summarize({ tiktokAccountAvailable: false }),
    }),
    credentialVault: services.credentialVault,
    membership: services.membershipClient,

    validateProxyBaseUrl,
    probeProxy: sessionControl.probeProxy,
    isObservedQwenProviderEvent,
    // The dependencies are fetched for each request, so a test sees the state of session control
    // at the time it asks.
    askStartBoundary: (request) =>
      orchestrateRuntimeStartBoundary(request, sessionControl.runtimeStartBoundaryDependencies()),
    // Places each given text in a store: the key in the vault under two providers, the cookie
    // beside the second, and the path, transcript and translation in settings fields. The vault
    // comes first, so if a save there fails the settings stay untouched.
    async storeCanaries({ apiKey, cookie, transcript, translation, absolutePath }) {
      // The vault takes keys only for an account, and nobody is signed in.
      const membershipClient = { ...services.membershipClient, accountScope: () => 'security-gate' };
      // Has to happen before the first save. The client is copied with only its account scope
      // replaced, so the original object keeps its own; the copy stays among the host's services
      // after this method has ended.
      Object.assign(host.services, { membershipClient });
      await services.credentialVault.save('qwen', { apiKey });
      await services.credentialVault.save('vodivezi', {
        apiKey,
        sessionCookie: `sessionid=${cookie}; tt-target-idc=canary`,
      });
      const settings = services.settings.current();
      // Saves a full record built from the current one. Public chat and its answers are spread
      // level by level, so only `order` changes and the other answers survive. The `!` marks
      // satisfy the type check alone: the caller has to supply these values.
      services.settings.saveSettings({
        ...settings,
        microphoneId: absolutePath!,
        // Only Qwen's voice takes a style of the seller's own.
        provider: 'qwen',
        presenterStyle: 'custom',
        customStyle: transcript!,
        publicChat: { ...settings.publicChat, answers: { ...settings.publicChat.answers, order: translation! } },
      });
    },
    // Flushes first, because records still waiting in the logger would be absent from the file
    // that is read next.
    recentLogRecords: () => logger.flush().then(() => readRecentLogRecords(logger.file)),
    buildCurrentSupportReport: sessionControl.buildCurrentSupportReport,
  };
}

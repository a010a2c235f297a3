// Opens the data that does not depend on the signed-in account: the log, the settings and the local stores.
import { repairPending } from '../../base/durable-json.ts';
import type { Network } from '../../base/network.ts';
import { createBusinessAssistant } from '../../business/assistant/business-assistant.ts';
import { createLiveAcceptanceStore } from '../../qa/acceptance/live-acceptance.ts';
import { createSessionMetricsCollector } from '../../session-control/metrics/session-metrics.ts';
import { resolveSourceWitnessMetricsPath } from '../../session-control/metrics/source-witness-metrics-path.ts';
import {
  resolveSourceWitnessRuntimeTag,
  SOURCE_WITNESS_METRICS_PATH_ENV,
  SOURCE_WITNESS_RUN_ID_ENV,
  sourceWitnessLifecycleDetail,
} from '../../session-control/metrics/source-witness.ts';
import { LOG_WRITE_FAILURES } from '../../shared/host/operations.ts';
import { steadyNow } from '../../shared/timers.ts';
import { createEndpointConsents } from '../endpoint-consent/endpoint-consent-wiring.ts';
import type { HostState } from '../host-state.ts';
import { createLogger } from '../logging/host-logger.ts';
import { createOperationalWarnings } from '../logging/operational-warnings.ts';
import { markRunStarted } from '../run-state.ts';
import type { Logging, PersistentState, Stores } from '../services.ts';
import { createPresenterProfileStore } from '../settings/presenter-profile-store.ts';
import { createSettingsService, type SettingsService } from '../settings/settings-service.ts';
import { PROFILES_FILE, reportDamage, reportLastingDamage } from '../stored-files.ts';
import { createUpdateChecker } from '../updates/update-check.ts';
import { initializeMarketComplianceStore } from './business.ts';
import { initializeMemory } from './memory.ts';
import { initializeLocalRecognition, initializeProductKnowledgeStore } from './products.ts';

/**
 * The pause between two tries to read a settings file that could not be read at the start.
 */
const LOCKED_SETTINGS_INTERVAL_MS = 2000;

/** Throws, and so ends the start-up, when a source-witness run names a metrics file that may not be used. */
export function initializeLogging({ platform, process, timers, push, appDataPath, liveSessionId }: HostState): Logging {
  const { packaged } = platform.lifecycle;
  // Comes first because both the metrics and the logger below report their own failures through
  // it.
  const operationalWarnings = createOperationalWarnings({
    push: (warning) => push('onOperationalWarning', warning),
    pushWithdrawn: (warning) => push('onOperationalWarningWithdrawn', warning),
  });
  const warn = operationalWarnings.publishOperationalWarning;
  // Null here means an ordinary run; session control later tells a source-witness run by that. The
  // tag is needed by the metrics path and by the logger, so it is resolved before either.
  const sourceWitnessRuntimeTag = resolveSourceWitnessRuntimeTag({
    runId: process.env[SOURCE_WITNESS_RUN_ID_ENV],
    appIsPackaged: packaged,
  });
  // Has to exist before the logger, which passes what it records on to sessionMetrics.record. Its
  // own failures therefore go to the warnings and not to the log.
  const sessionMetrics = createSessionMetricsCollector({
    filePath: resolveSourceWitnessMetricsPath({
      defaultPath: appDataPath('session-metrics-latest.json'),
      sourceWitnessRuntimeTag,
      environment: process.env,
      environmentVariable: SOURCE_WITNESS_METRICS_PATH_ENV,
    }),
    // The phase is part of the code, so failures in different phases count as different warnings.
    // The fixed text stands in when the error brings no message.
    onPersistenceError: ({ phase, message }) =>
      warn({ code: `session-metrics-${phase}`, message: message || '本场脱敏指标快照无法保存' }),
    timers,
  });
  const logger = createLogger({
    userData: appDataPath(),
    packaged,
    liveSessionId,
    stampDetail: (type, detail) => sourceWitnessLifecycleDetail(type, detail, sourceWitnessRuntimeTag),
    recordMetrics: sessionMetrics.record,
    onWarning: warn,
    // Withdraws each code in the list, whichever of them had been shown, since recovery does not
    // say which failure is over.
    onRecovered: () => LOG_WRITE_FAILURES.forEach(operationalWarnings.withdraw),
  });
  return { operationalWarnings, sourceWitnessRuntimeTag, sessionMetrics, logger };
}

/** Not during a session, which runs on the settings that it started with. */
function rereadLockedSettings(host: HostState, settings: SettingsService): void {
  // With no repair pending there is neither a warning nor a timer.
  if (!repairPending(settings.recovery())) return;
  // The code has to match the one withdrawn below, or the warning would stay after the file has
  // been read.
  reportDamage(host, 'settings-locked');
  const timer = host.timers.setRepeatingTimer(() => {
    // The session check comes first, so during a session catchUp is not even tried. A tick that is
    // skipped or fails leaves the timer running, and the tries go on without limit until one
    // succeeds.
    if (host.isLive() || !settings.catchUp()) return;
    host.timers.clearTimer(timer);
    host.services.operationalWarnings?.withdraw('settings-locked');
  }, LOCKED_SETTINGS_INTERVAL_MS);
}

/**
 * Much of what the callbacks here use is built later, partly from this very result. They therefore
 * look up the windows and services when they run.
 */
export function loadPersistentState(host: HostState): PersistentState {
  const { platform, services, log, push, appDataPath } = host;
  const { version } = platform.lifecycle;
  const endpointConsents = createEndpointConsents({
    filePath: appDataPath('provider-endpoint-consents.json'),
    getScope: host.accountScope,
    // The main window is fetched when the question is asked, because none exists yet while this
    // function runs. Placed after the spread, it also overrides an `over` in the question itself.
    ask: (question) => platform.dialogs.ask({ ...question, over: host.mainWindow() }),
    log,
  });
  const settings = createSettingsService({
    folder: appDataPath(),
    consents: endpointConsents,
    defaultProxyUrl: host.process.env.MORVIK_PROXY_URL,
    log,
    onUpgradeFailed: (reason) => reportLastingDamage(host, 'model-outdated', [reason]),
    // Without a public chat service yet there is no preflight to cancel, and the call is skipped.
    // The overlay below is treated in the same way.
    cancelPreflight: () => services.publicChatService?.cancelPreflight(),
    onChanged(record) {
      services.overlay?.applyOverlayMousePolicy();
      push('onSettingsChanged', record);
    },
  });
  // Needs the finished settings service, whose recovery state tells whether anything must be read
  // again.
  rereadLockedSettings(host, settings);
  // Marks this run as started and learns how the last one ended. The answer is kept in the result,
  // because session control passes it on as part of the installation's details.
  const { previousRunUnclean } = markRunStarted(appDataPath(), version);
  const updateChecker = createUpdateChecker({
    currentVersion: version,
    getLastCheckedAt: () => settings.current().updateLastCheckedAt,
    setLastCheckedAt: settings.setLastCheckedAt,
    onStatus: (status) => push('onUpdateStatus', status),
    log,
    timers: host.timers,
  });
  return { endpointConsents, settings, previousRunUnclean, updateChecker };
}

/**
 * Takes the persistent state as an argument, so loadPersistentState has to run first.
 */
export function initializeStores(host: HostState, state: PersistentState, network: Network): Stores {
  const { appDataPath } = host;
  // Made once and handed to both the memory and the product knowledge, so that they share the same
  // recognition.
  const recognition = initializeLocalRecognition(host);
  // The assistant counts by steadyNow and not by the wall clock. Otherwise setting the computer
  // eight hours ahead would push a comment that has just arrived out of its counting window.
  return {
    ...initializeMemory(host, state, network, recognition),
    presenterProfileStore: createPresenterProfileStore({ filePath: appDataPath(PROFILES_FILE) }),
    ...initializeProductKnowledgeStore(host, recognition),
    marketComplianceStore: initializeMarketComplianceStore(host),
    liveAcceptanceStore: createLiveAcceptanceStore({ filePath: appDataPath('live-acceptance-v1.json') }),
    businessAssistant: createBusinessAssistant({ now: steadyNow }),
  };
}

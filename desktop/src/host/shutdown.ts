// The shutdown: the live session ends first, then the outside connections, then the stores, and the log last.
import type { TestModes } from '../qa/modes/test-modes.ts';
import { waitAtMost } from '../shared/async.ts';
import { errorMessage } from '../shared/errors.ts';
import type { HostState } from './host-state.ts';
import { keepPageStorage } from './page-storage.ts';
import { markRunEnded } from './run-state.ts';
import { presentFiles } from './stored-files.ts';

const GATEWAY_CLOSE_LIMIT_MS = 3000;
const REASON = 'app_quit';

async function endLiveSession({ runtime, services, log }: HostState): Promise<void> {
  const { directTransport, platformSessions, membershipClient, translationHistoryStore } = services;
  const ended = runtime.stop(REASON);
  if (ended) log('runtime.stopped', { ...ended });
  // Neither call throws.
  if (!directTransport?.publicView()) await membershipClient?.endTranslation(REASON);
  // Asking a silent service again would hold up the quit for a second time-out.
  else if (!services.sessionControl?.awaitedStopWasUnconfirmed()) await platformSessions?.stopPlatformSession();
  if (ended) await translationHistoryStore?.end(ended.id, REASON);
}

async function closeGateway({ services, timers }: HostState): Promise<void> {
  await waitAtMost(services.providerGateway?.close(), GATEWAY_CLOSE_LIMIT_MS, timers);
}

/** In this order. A start that failed or was cut short has created only some of the services. */
const steps: Record<string, (host: HostState, modes: TestModes) => unknown> = {
  platformStart: ({ services }) => services.platformSessions?.cancelPlatformStart(),
  workUnderWay: ({ services }) => services.sessionControl?.finishWorkUnderWay(),
  contextMemory: ({ services }) => services.contextMemory?.stopContextMemory('disabled'),
  testRun: (_host, modes) => modes.endRun(),
  publicChat: ({ services }) => services.publicChatService?.stop(REASON),
  liveSession: endLiveSession,
  powerBlocker: ({ services }) => services.sessionControl?.releasePowerBlock(),
  gateway: closeGateway,
  termMemory: ({ services }) => services.memoryStore?.close(),
  productImport: ({ services }) => services.productImport?.cancel(),
  translationMaterials: ({ services }) => services.translationMaterials?.clear(),
  productKnowledge: ({ services }) => services.productKnowledgeStore?.close(),
  businessAssistant: ({ services }) => services.businessAssistant?.reset(),
  pageStorage: ({ appDataPath }) => keepPageStorage(appDataPath()),
  runState: ({ platform, appDataPath }, modes) =>
    markRunEnded(appDataPath(), platform.lifecycle.version, {
      ...modes.runStateFields(),
      files: presentFiles(appDataPath()),
    }),
  sessionMetrics: ({ services }) => services.sessionMetrics?.close(),
  logger: ({ services }) => services.logger?.close(),
};

/** Never throws. A failing step is logged, and the remaining steps and the quit still happen. */
export async function finalizeShutdown(host: HostState, modes: TestModes): Promise<void> {
  if (!host.businessInitialized) return;
  for (const [step, run] of Object.entries(steps)) {
    try {
      await run(host, modes);
    } catch (error) {
      host.log('app.shutdown_step_failed', { step, message: errorMessage(error) });
    }
  }
}

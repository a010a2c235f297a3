// The start of a live session, phase by phase. It undoes only its own lease or platform session; after any failure the
// main window sends a stop, which undoes the rest.
import type { RequestSender } from '../../../shared/bridge/bridge-sides.ts';
import { errorCode } from '../../../shared/errors.ts';
import { Generation, type Mark } from '../../../shared/generation.ts';
import type { RuntimeSessionRecord } from '../../../shared/session-control/runtime-session.ts';
import type { RuntimeStartResult } from '../../../shared/session-control/start-and-stop.ts';
import type { SessionControlPorts } from '../../ports.ts';
import type { PowerBlock } from '../power-block.ts';
import * as services from '../session-services.ts';
import type { Takeover } from '../takeover.ts';
import { checkAccount, clearTheWay } from './admission.ts';
import { externalCallPlanOf } from './call-plan.ts';
import { acquireEntitlement, type Entitlement } from './entitlement.ts';
import { PLATFORM_START_CANCELLED } from './platform-start.ts';
import { planStart, type AdmittedStart, type StartPlan } from './start-plan.ts';
import type { StartRequest } from './start-request.ts';

export interface StarterParts {
  readonly takeover: Takeover;
  readonly powerBlock: PowerBlock;
  stop(reason: string): Promise<unknown>;
}

interface RequestedStart extends AdmittedStart {
  /** Stale once the page that sent the request is gone. */
  readonly page: Mark;
  /** The session that was open at the request. The window has forgotten it, or it would not ask for another. */
  readonly leftoverId: string | undefined;
}

export function createSessionStarter(ports: SessionControlPorts, { takeover, powerBlock, stop }: StarterParts) {
  const { runtime, desktop, log } = ports;
  /** The starts that have been admitted and have not ended. */
  const admittedStarts = new Set<Promise<unknown>>();
  const pages = new Generation();
  let abandonedStarts: Promise<unknown> = Promise.resolve();

  function giveUpIfUnwanted(page: Mark): void {
    if (desktop.isQuitting() || !page.isCurrent()) throw new Error(PLATFORM_START_CANCELLED);
  }

  function openRecord({ request, boundary }: StartPlan, { translationTuning }: Entitlement): RuntimeSessionRecord {
    if (ports.blindTest && translationTuning)
      throw new Error('后台测试调参不能用于当前正式盲测；请先在后台关闭测试调参后重新开始');
    return runtime.start({
      ...request,
      proxyKind: boundary.connectionMode === 'proxy' ? boundary.proxy.kind : 'unset',
    });
  }

  /** Runs in the same turn as `openRecord`, so that no stop finds a session that is only half started. */
  function startServices(record: RuntimeSessionRecord, plan: StartPlan): void {
    const { request, boundary, takesOverFrom } = plan;
    if (takesOverFrom) takeover.handOver(takesOverFrom, record, request.memoryScope);
    else {
      services.resetBusinessAssistant(ports);
      services.beginWorkingMemory(ports, record, request.memoryScope);
    }
    void services.activateLiveContext(ports, record.id, takesOverFrom !== null);
    services.beginBlindTestSession(ports, record, request, boundary.connectionMode);
    powerBlock.hold();
    log('runtime.started', { ...record });
    log('runtime.external_call_plan', externalCallPlanOf(record, ports.settings.current().publicChat.enabled));
  }

  async function completeStart(
    record: RuntimeSessionRecord,
    { request, aiOpeningText }: StartPlan,
    { translationTuning, hosted }: Entitlement,
  ): Promise<RuntimeStartResult> {
    await ports.metrics.flush();
    // A stop may have run meanwhile. Nothing would ever end a chat or a history that began after it.
    const stillOpen = runtime.snapshot()?.id === record.id;
    if (stillOpen) services.connectPublicChat(ports);
    const applied = translationTuning !== null;
    log('runtime.translation_tuning_snapshot', { ...translationTuning, applied, sessionId: record.id });
    const historyAvailable = stillOpen && (await services.beginHistory(ports, record, request));
    const publicChat = ports.publicChat.snapshot();
    return { ...record, historyAvailable, translationTuning, aiOpeningText, publicChat, ...(hosted && { hosted }) };
  }

  async function runAdmitted({ page, leftoverId, ...start }: RequestedStart): Promise<RuntimeStartResult> {
    const platformGeneration = ports.platformRoute.hostedStartGeneration();
    await ports.runtimeStopCoordinator.waitForStop();
    giveUpIfUnwanted(page);
    // They would share their lease with this start, and then end it.
    await abandonedStarts;
    const plan = await planStart(ports, takeover, start);
    if (leftoverId && runtime.snapshot()?.id === leftoverId) await stop('replaced_by_start');
    giveUpIfUnwanted(page);
    const entitlement = await acquireEntitlement(ports, plan, platformGeneration);
    let record: RuntimeSessionRecord;
    try {
      giveUpIfUnwanted(page);
      record = openRecord(plan, entitlement);
    } catch (error) {
      await entitlement.abandon(desktop.isQuitting() ? 'app_quit' : 'runtime_start_failed');
      throw error;
    }
    startServices(record, plan);
    return completeStart(record, plan, entitlement);
  }

  async function admitAndRun(request: StartRequest, sender: RequestSender): Promise<RuntimeStartResult> {
    const page = pages.mark();
    const leftoverId = admittedStarts.size === 0 ? runtime.snapshot()?.id : undefined;
    const consents = await checkAccount(ports, request);
    giveUpIfUnwanted(page);
    clearTheWay(ports);
    const running = runAdmitted({ ...consents, request, sender, page, leftoverId }).finally(() =>
      admittedStarts.delete(running),
    );
    admittedStarts.add(running);
    return running;
  }

  async function start(request: StartRequest, sender: RequestSender): Promise<RuntimeStartResult> {
    try {
      return await admitAndRun(request, sender);
    } catch (error) {
      // No session's record tells support of it.
      log('runtime.start_failed', { code: errorCode(error) });
      throw error;
    }
  }

  /** For starts whose page is gone: none of them opens a session any more. Resolves when all have ended. */
  async function abandonStarts(): Promise<void> {
    pages.advance();
    abandonedStarts = Promise.allSettled(admittedStarts);
    await abandonedStarts;
  }

  return Object.freeze({
    start,
    abandonStarts,
    underWay: (): readonly Promise<unknown>[] => [...admittedStarts],
  });
}

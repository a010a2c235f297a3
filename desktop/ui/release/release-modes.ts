// The two release tests that run in the main page. Each does nothing unless the start-up record asks for it.
import type { BootstrapReply } from '../../src/shared/bridge/bootstrap.ts';
import type { HostBridge } from '../../src/shared/bridge/bridge-sides.ts';
import { runPackagedCuePlannerSmoke } from './cue-planner-smoke.ts';
import { runCandidateSpeechQueueSoak } from './speech-queue-soak.ts';

export function createReleaseModes(
  host: Pick<HostBridge, 'submitPackagedCandidateSoak' | 'submitPackagedCuePlannerSmoke'>,
) {
  return {
    /** Returns whether it ran: the window then does nothing else. */
    async runCandidateSoak({ controlledCandidateSoak: request }: Pick<BootstrapReply, 'controlledCandidateSoak'>) {
      if (!request) return false;
      const evidence = await runCandidateSpeechQueueSoak(request).catch(async (error: unknown) => {
        // The host refuses an empty record and ends the run; otherwise it would wait behind a hidden window.
        await Promise.allSettled([host.submitPackagedCandidateSoak({})]);
        throw error;
      });
      const { runId, outcome } = await host.submitPackagedCandidateSoak(evidence);
      if (runId !== request.runId || outcome !== evidence.outcome)
        throw new Error('候选长稳 renderer 证据没有被候选主进程接受');
      return true;
    },

    async runCuePlannerSmoke({
      controlledCuePlannerSmoke: request,
    }: Pick<BootstrapReply, 'controlledCuePlannerSmoke'>) {
      if (!request) return;
      const { runId, outcome } = await host.submitPackagedCuePlannerSmoke(runPackagedCuePlannerSmoke(request));
      if (runId !== request.runId || outcome !== 'passed') throw new Error('包内短字幕规划烟测证据没有被候选程序接受');
    },
  };
}

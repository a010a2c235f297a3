// The host's side of every ending: a stop, a cancelled start and a failed one. None of these fails.
import type { CorrectionReview } from '../../../src/shared/memory/session-memory-types.ts';
import type { ControlContext } from './control-ports.ts';

const NO_REVIEW: CorrectionReview = { saved: 0, highRiskSkipped: 0, waiting: 0, failed: 0 };

export interface HostStop {
  /** The host has ended its side of the session. */
  readonly confirmed: boolean;
  readonly correctionReview: CorrectionReview;
}

export async function stopHostSession({ host, state }: ControlContext, reason: string): Promise<HostStop> {
  const { lastSession } = state;
  try {
    const reply = await host.stopRuntime(reason);
    lastSession.noteHostedStopState(reply);
    lastSession.noteHostStop(true);
    return { confirmed: true, correctionReview: reply?.correctionReview ?? NO_REVIEW };
  } catch {
    // The window must come to rest whatever the host says. The host has logged its own failure.
    lastSession.noteHostStop(false);
    return { confirmed: false, correctionReview: NO_REVIEW };
  }
}

/** The host has saved the session's corrections among the memory's candidates. */
export async function refreshMemory({ host, panels }: ControlContext): Promise<void> {
  try {
    panels.applyMemorySnapshot(await host.getMemory());
  } catch {
    // The panels keep their last snapshot until the next change.
  }
}

/** The end of a session may have changed the current product. */
export async function refreshProductKnowledge({ host, panels }: ControlContext): Promise<void> {
  try {
    panels.applyProductKnowledge(await host.getProductKnowledge());
  } catch {
    // The panels keep their last snapshot until the host's next event.
  }
}

export async function acknowledgeSourceWitnessStop(ctx: ControlContext, confirmed: boolean): Promise<void> {
  if (!confirmed) return;
  await ctx.host.completeSourceWitnessStop().catch(() => ctx.events().record('runtime.source_witness_stop_ack_failed'));
}

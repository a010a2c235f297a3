// The host's side of every ending: a stop, a cancelled start and a failed one. None of these fails.
import type { ControlContext } from './control-ports.ts';

/** Returns whether the host confirmed the stop. */
export async function stopHostSession({ host, state }: ControlContext, reason: string): Promise<boolean> {
  const { lastSession } = state;
  try {
    lastSession.noteHostedStopState(await host.stopRuntime(reason));
    lastSession.noteHostStop(true);
  } catch {
    // The window must come to rest whatever the host says. The host has logged its own failure.
    lastSession.noteHostStop(false);
  }
  return !lastSession.hostStopUnconfirmed;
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

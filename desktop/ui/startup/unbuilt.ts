// Stand-ins for the parts of the main window that are not built yet. Whoever builds one strikes it from here.
import type { BootstrapReply } from '../../src/shared/bridge/bootstrap.ts';

/** Each runs its mode if the start-up record asks for it, and fails unless the host accepts the evidence. */
export interface ReleaseModes {
  /** Returns whether it ran: the window then does nothing else. */
  runCandidateSoak(reply: BootstrapReply): Promise<boolean>;
  runCuePlannerSmoke(reply: BootstrapReply): Promise<void>;
}

/** The host asks for neither mode yet. */
export function unbuiltReleaseModes(): ReleaseModes {
  return { runCandidateSoak: () => Promise.resolve(false), runCuePlannerSmoke: () => Promise.resolve() };
}

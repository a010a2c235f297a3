// Ends a connection that another has replaced. Qwen answers the finish but never closes, so the page does.
import { waitAtMost } from '../../../src/shared/async.ts';
import { asRecord } from '../../../src/shared/values.ts';
import { decodeFrame } from '../provider-events/frame-fields.ts';
import type { SessionContext } from '../session-context.ts';
import type { TranslationSocket } from './translation-socket.ts';

const FINISH_WAIT_MS = 2500;

/** Returns whether it has answered. A stop does not wait for that: it aborts `signal`. */
export async function finishAndCloseReplacedSocket(
  { events, timers }: SessionContext,
  replaced: TranslationSocket,
  handoffReason: string,
  signal: AbortSignal,
): Promise<boolean> {
  const answer = Promise.withResolvers<boolean>();
  const giveUp = () => answer.resolve(false);
  replaced.socket.addEventListener('message', ({ data }) => {
    if (asRecord(decodeFrame(data)).type === 'session.finished') answer.resolve(true);
  });
  signal.addEventListener('abort', giveUp);
  try {
    replaced.finish();
  } catch {
    giveUp();
  }
  const sessionFinishedAcknowledged = (await waitAtMost(answer.promise, FINISH_WAIT_MS, timers)) ?? false;
  signal.removeEventListener('abort', giveUp);
  void replaced.recordCloseRequested();
  replaced.close();
  events.record('provider.session_handoff_previous_closed', { handoffReason, sessionFinishedAcknowledged });
  return sessionFinishedAcknowledged;
}

// How a platform session's use is told to the service, so that it is charged once whichever answers are lost.
import { pathSegment, read } from '../readers.ts';
import { isAlreadyClosed, isRefusal } from '../service/errors.ts';
import type { Ask } from '../service/http.ts';
import type { FinalUsage, UsageReport } from './contract.ts';
import { acknowledgementOf, type UsageAcknowledgement } from './replies.ts';

export const pathOf = (sessionId: string) => `platform-sessions/${read(pathSegment, sessionId)}`;

export function sendReport(ask: Ask, action: 'heartbeat' | 'stop', report: UsageReport): Promise<UsageAcknowledgement> {
  const { session_id, ...body } = report;
  return ask(`POST ${pathOf(session_id)}/${action}`, acknowledgementOf(report), { body });
}

function nullIfRefused(error: unknown): null {
  if (isRefusal(error) && !isAlreadyClosed(error)) return null;
  throw error;
}

/** The service may accept no gap: then it refuses the final report while it lacks the one before. */
export async function sendFinalUsage(ask: Ask, { final, unanswered }: FinalUsage): Promise<UsageAcknowledgement> {
  if (!unanswered) return sendReport(ask, 'stop', final);
  const acknowledgement = await sendReport(ask, 'stop', final).catch(nullIfRefused);
  if (acknowledgement) return acknowledgement;
  await sendReport(ask, 'heartbeat', unanswered).catch(nullIfRefused);
  // If it refuses both, it never takes the earlier one, so that its number is free.
  const renumbered = { ...final, sequence: unanswered.sequence };
  return (await sendReport(ask, 'stop', final).catch(nullIfRefused)) ?? sendReport(ask, 'stop', renumbered);
}

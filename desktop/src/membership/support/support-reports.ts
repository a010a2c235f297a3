// Sending a problem report so that neither a second click nor a retry after a lost answer makes a second ticket.
import { randomUUID } from 'node:crypto';
import { SingleFlight } from '../../shared/async.ts';
import type { Mark } from '../../shared/generation.ts';
import type { Ticket } from '../../shared/membership/membership-types.ts';
import { failure } from '../service/errors.ts';
import type { Ask } from '../service/http.ts';
import { ticket } from './tickets.ts';

/** A later click is about a later trouble, of which the old report knows nothing. */
const RETRY_WITHIN_MS = 2 * 60_000;

interface Attempt {
  readonly account: Mark;
  readonly startedAt: number;
  readonly clientRequestId: string;
  readonly sending: SingleFlight<Ticket>;
  report?: unknown;
}

interface SupportReportOptions {
  readonly ask: Ask;
  isSignedIn(): boolean;
  markAccount(): Mark;
  now(): number;
}

export function createSupportReports({ ask, isSignedIn, markAccount, now }: SupportReportOptions) {
  let pending: Attempt | null = null;

  const mayRetry = ({ account, sending, startedAt }: Attempt) =>
    account.isCurrent() && (sending.running !== null || now() - startedAt < RETRY_WITHIN_MS);

  async function send(attempt: Attempt, buildReport: () => unknown): Promise<Ticket> {
    attempt.report ??= structuredClone(await buildReport());
    // The report was gathered for one account and must not be filed under the next.
    if (!attempt.account.isCurrent()) throw failure('MEMBERSHIP_REQUEST_STALE');
    const { clientRequestId, report } = attempt;
    const created = await ask('POST support-reports', ticket, { body: { clientRequestId, report } });
    pending = null;
    return created;
  }

  return {
    async submitSupportReport(buildReport: () => unknown): Promise<Ticket> {
      if (!isSignedIn()) throw failure('MEMBERSHIP_SESSION_REQUIRED');
      if (!pending || !mayRetry(pending))
        pending = {
          account: markAccount(),
          startedAt: now(),
          clientRequestId: randomUUID(),
          sending: new SingleFlight(),
        };
      const attempt = pending;
      return attempt.sending.run(() => send(attempt, buildReport));
    },
  };
}

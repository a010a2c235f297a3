// The leases and platform sessions that may be open at the service. The id of each request is on disk before it is sent,
// so that its session can be ended also after a lost answer, a crash, or an end that the service did not hear.
import { SingleFlight } from '../shared/async.ts';
import { errorCode } from '../shared/errors.ts';
import type { Mark } from '../shared/generation.ts';
import { anyRecord, identifier, nullable, text } from '../shared/readers.ts';
import type { OpenRequest } from './account/session-file.ts';
import { reply } from './readers.ts';
import { failure } from './service/errors.ts';
import type { Ask } from './service/http.ts';

/** More can only gather while no start succeeds, and the service closes a silent session by itself. */
const MAX_OPEN_REQUESTS = 8;

const retirement = reply({ sessionId: nullable(identifier), state: text(32) });

/** The service has closed the session by itself. */
export const isAlreadyClosed = (error: unknown) => ['LEASE_NOT_FOUND', 'LEASE_INACTIVE'].includes(errorCode(error));

interface OpenRequestsOptions {
  readonly ask: Ask;
  markAccount(): Mark;
  stored(): readonly OpenRequest[];
  /** Never fails. */
  store(requests: readonly OpenRequest[]): Promise<void>;
}

export interface Ending {
  readonly request: OpenRequest;
  /** False: the service has not confirmed it, and the next start asks again. */
  readonly closed: boolean;
}

export type OpenRequests = ReturnType<typeof createOpenRequests>;

export function createOpenRequests({ ask, markAccount, stored, store }: OpenRequestsOptions) {
  let opening = false;
  const settling = new SingleFlight<readonly Ending[]>();

  const requestOf = (sessionId: string) => stored().find((request) => request.sessionId === sessionId);

  async function forget({ requestId }: OpenRequest): Promise<void> {
    const others = stored().filter((request) => request.requestId !== requestId);
    if (others.length < stored().length) await store(others);
  }

  /** Never fails. */
  async function end(request: OpenRequest, reason = 'unconfirmed'): Promise<Ending> {
    const { kind, requestId, sessionId } = request;
    const answer =
      kind === 'translation' && sessionId
        ? ask(`POST translation-sessions/${sessionId}/end`, anyRecord, { body: { reason } }).then(() => request)
        : ask(`POST ${kind}-sessions/retire`, retirement, { body: { requestId } }).then((retired) =>
            retired.state === 'CLOSED' ? { ...request, sessionId: retired.sessionId ?? sessionId } : null,
          );
    const ended = await answer.catch((error: unknown) => (isAlreadyClosed(error) ? request : null));
    if (ended) await forget(request);
    return { request: ended ?? request, closed: ended !== null };
  }

  /** Ends what earlier requests have left open. The caller makes sure that no session is running. */
  const settle = () => settling.run(() => Promise.all(stored().map((request) => end(request))));

  /** `send` asks for the session. Fails with its failure, or when the account changes meanwhile. */
  async function open<Grant>(
    { kind, requestId }: Pick<OpenRequest, 'kind' | 'requestId'>,
    send: () => Promise<Grant>,
    idOf: (grant: Grant) => string,
  ): Promise<Grant> {
    const account = markAccount();
    const assertAccount = () => {
      if (!account.isCurrent()) throw failure('MEMBERSHIP_REQUEST_STALE');
    };

    if (opening) throw failure('ACTIVE_TASK_CONFLICT');
    opening = true;
    try {
      // Whatever stays open is for the service to judge: it refuses a second session by itself.
      await settle();
      assertAccount();
      await store([...stored(), { kind, requestId, sessionId: null }].slice(-MAX_OPEN_REQUESTS));
      assertAccount();
      const grant = await send();
      assertAccount();
      // An account runs one session at a time, so this one proves that the earlier ones are closed. The start need not
      // wait for this write: the id of the request is enough to end the session.
      void store([{ kind, requestId, sessionId: idOf(grant) }]);
      return grant;
    } finally {
      opening = false;
    }
  }

  return { stored, open, end, settle, forget, requestOf, isOpening: () => opening };
}

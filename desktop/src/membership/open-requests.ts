// The leases and platform sessions that may be open at the service. The id of each request is on disk before it is sent,
// and what a session has used as soon as it ends, so that it can be ended and charged also after a lost answer, a quit or
// a crash. A service may know no "retire": then it closes the session when that has been silent for some minutes.
import { SingleFlight } from '../shared/async.ts';
import type { Mark } from '../shared/generation.ts';
import { anyRecord, oneOf } from '../shared/readers.ts';
import type { OpenRequest } from './account/session-file.ts';
import type { FinalUsage } from './platform-route/contract.ts';
import { sendFinalUsage } from './platform-route/usage-requests.ts';
import { ifAny, reply, serviceId } from './readers.ts';
import { failure, isAlreadyClosed, isDeclined, isRefusal } from './service/errors.ts';
import type { Ask } from './service/http.ts';

/** More can only gather while no start succeeds, and the service closes a silent session by itself. */
const MAX_OPEN_REQUESTS = 8;

const retirement = reply({ sessionId: ifAny(serviceId), state: oneOf(['CLOSED']) });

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

  /** Closes a session without its last use. */
  async function retire(request: OpenRequest): Promise<OpenRequest> {
    const { kind, requestId, sessionId } = request;
    const retired = await ask(`POST ${kind}-sessions/retire`, retirement, { body: { requestId } });
    return { ...request, sessionId: retired.sessionId ?? sessionId };
  }

  async function close(request: OpenRequest, reason: string): Promise<OpenRequest> {
    const { kind, sessionId, usage } = request;
    if (kind === 'translation' && sessionId) {
      const route = `POST translation-sessions/${sessionId}/end` as const;
      await ask(route, anyRecord, { body: { reason } }).catch((error: unknown) => {
        if (isAlreadyClosed(error) || !isRefusal(error)) throw error;
        // The service may take no reason, and the lease left open would bar the next sale.
        return ask(route, anyRecord);
      });
      return request;
    }
    if (!usage) return retire(request);
    try {
      await sendFinalUsage(ask, usage);
      return request;
    } catch (error) {
      if (isAlreadyClosed(error) || !isRefusal(error)) throw error;
      return retire(request);
    }
  }

  /** Never fails. */
  async function end(request: OpenRequest, reason = 'unconfirmed'): Promise<Ending> {
    const ended = await close(request, reason).catch((error: unknown) => (isAlreadyClosed(error) ? request : null));
    if (ended) await forget(request);
    return { request: ended ?? request, closed: ended !== null };
  }

  /** Until the session is forgotten. */
  function keepUsage(usage: FinalUsage): Promise<void> {
    const { session_id } = usage.final;
    return store(stored().map((request) => (request.sessionId === session_id ? { ...request, usage } : request)));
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
      const request = { kind, requestId, sessionId: null };
      await store([...stored(), request].slice(-MAX_OPEN_REQUESTS));
      assertAccount();
      const grant = await send().catch(async (error: unknown) => {
        if (isDeclined(error)) await forget(request);
        throw error;
      });
      assertAccount();
      // An account runs one session at a time, so this one proves that the earlier ones are closed. The start need not
      // wait for this write: the id of the request is enough to end the session.
      void store([{ kind, requestId, sessionId: idOf(grant) }]);
      return grant;
    } finally {
      opening = false;
    }
  }

  return { stored, open, end, settle, forget, keepUsage, requestOf, isOpening: () => opening };
}

// One request to the membership service, and the one place that drops a late response meant for the previous account.
import { boundedRequest, type BoundedReply } from '../../base/bounded-request.ts';
import { SingleFlight, TIMED_OUT, withDeadline } from '../../shared/async.ts';
import { isMachineCode, MAX_MEMBERSHIP_TICKET_ATTACHMENT_BYTES, retryHint } from '../../shared/bridge/bridge-checks.ts';
import { errorCode } from '../../shared/errors.ts';
import type { Mark } from '../../shared/generation.ts';
import type { MembershipErrorCode } from '../../shared/membership/membership-errors.ts';
import type { TicketImage } from '../../shared/membership/membership-types.ts';
import type { Reader } from '../../shared/readers.ts';
import type { Timers } from '../../shared/timers.ts';
import { asRecord, parseJson } from '../../shared/values.ts';
import { read, snakeCase } from '../readers.ts';
import { failure, MembershipClientError } from './errors.ts';

export const REQUEST_TIMEOUT_MS = 10_000;
/** For 5 MB over the 1 Mbit/s that a live stream leaves of many a line. */
export const PICTURE_TIMEOUT_MS = 60_000;
const MAX_JSON_BYTES = 1024 * 1024;

/** The service's error codes that mean the sign-in is no longer valid. */
export const SIGN_IN_REFUSALS = [
  'SESSION_INVALID',
  'SESSION_EXPIRED',
  'SESSION_REVOKED',
  'SESSION_REPLACED',
  'ACCOUNT_FROZEN',
  'ACCOUNT_CANCELLED',
];

export interface RequestOptions {
  /** "member" is the default. "login" sends no token either, but like "member" it must not outlive a change of account. */
  readonly access?: 'member' | 'login' | 'public';
  /** Sent as JSON, with its field names in snake_case. */
  readonly body?: object;
  /** Sent as a header, which a service may ignore. */
  readonly requestId?: string;
  readonly upload?: TicketImage;
  /** The reader gets `{ mediaType, bytes }` in place of parsed JSON. */
  readonly download?: true;
  /** The error code for a timeout. When it is set, the timeout also covers `beforeRequest`. */
  readonly timeoutCode?: MembershipErrorCode;
}

type Route = `${'GET' | 'POST' | 'PATCH'} ${string}`;

export type Ask = <Reply>(route: Route, reader: Reader<Reply>, options?: RequestOptions) => Promise<Reply>;

export interface HttpOptions {
  readonly baseUrl: string;
  readonly fetch: typeof fetch;
  readonly timers: Timers;
  headers(): Record<string, string>;
  token(): string | undefined;
  /** The mark is stale after any sign-in or sign-out. */
  markAccount(): Mark;
  beforeRequest(): Promise<unknown>;
  onReachable(reachable: boolean): void;
  /** Gets the `Date` header of every answer. */
  onDate(date: string | null): void;
  onSignInRefused(code: string): void;
}

interface Answer {
  readonly status: number;
  /** Undefined when it is too long or not JSON. */
  readonly content: unknown;
}

/** What only confirms a request: nothing, an empty list, or a word such as "OK" or null. */
const BARE_CONFIRMATION = /^(?:"?\w{0,10}"?|\[\])\s*$/;

function contentOf({ ok, headers, body }: BoundedReply, { download }: RequestOptions): unknown {
  if (!body) return undefined;
  if (ok && download) return { mediaType: headers.get('content-type'), bytes: new Uint8Array(body) };
  if (body.length > MAX_JSON_BYTES) return undefined;
  const text = body.toString();
  // Enough for a heartbeat. A reader that needs a field still refuses it.
  return ok && BARE_CONFIRMATION.test(text) ? {} : parseJson(text);
}

function payloadOf({ body, upload }: RequestOptions): { type?: string; payload?: RequestInit['body'] } {
  if (upload) return { type: upload.mediaType, payload: new Uint8Array(upload.bytes) };
  if (!body) return {};
  const fields = Object.entries(body).map(([key, value]) => [snakeCase(key), value as unknown]);
  return { type: 'application/json', payload: JSON.stringify(Object.fromEntries(fields)) };
}

/** Converts an unsuccessful response to an error. Only the service's code is read, never its text. */
function refusalOf({ status, content }: Answer): MembershipClientError {
  const { code, retry_after_seconds } = asRecord(asRecord(content).error);
  if (status >= 400 && isMachineCode(code))
    return new MembershipClientError(code, { status, ...retryHint(retry_after_seconds) });
  return new MembershipClientError(status >= 500 ? 'MEMBERSHIP_UNREACHABLE' : 'MEMBERSHIP_RESPONSE_INVALID', {
    status,
  });
}

export function createHttp(options: HttpOptions): Ask {
  const deadline = { timeoutMs: REQUEST_TIMEOUT_MS, timers: options.timers };
  const preparation = new SingleFlight<unknown>();

  async function send(route: Route, token: string | undefined, request: RequestOptions, signal?: AbortSignal) {
    const [method, path] = route.split(' ');
    const { type, payload } = payloadOf(request);
    const headers = {
      ...options.headers(),
      ...(type && { 'content-type': type }),
      ...(request.requestId && { 'idempotency-key': request.requestId }),
      ...(token && { authorization: `Bearer ${token}` }),
    };
    const reply = await boundedRequest(`${options.baseUrl}/api/v1/${path}`, {
      ...deadline,
      ...((request.upload || request.download) && { timeoutMs: PICTURE_TIMEOUT_MS }),
      fetch: options.fetch,
      method,
      headers,
      body: payload,
      signal,
      maxBytes: request.download ? MAX_MEMBERSHIP_TICKET_ATTACHMENT_BYTES : MAX_JSON_BYTES,
    });
    options.onDate(reply.headers.get('date'));
    return { status: reply.status, content: contentOf(reply, request) };
  }

  /** Returns the response, or an error code if there is none. */
  async function exchange(route: Route, token: string | undefined, request: RequestOptions, isStale: () => boolean) {
    async function prepareAndSend(signal?: AbortSignal) {
      await preparation.run(() => options.beforeRequest());
      return isStale() ? 'MEMBERSHIP_REQUEST_STALE' : send(route, token, request, signal);
    }
    try {
      return await (request.timeoutCode ? withDeadline(prepareAndSend, deadline) : prepareAndSend());
    } catch (error) {
      // What the network says names addresses and helps no seller; all of it means "no answer".
      return (errorCode(error) === TIMED_OUT && request.timeoutCode) || 'MEMBERSHIP_UNREACHABLE';
    }
  }

  return async (route, reader, request = {}) => {
    const { access = 'member' } = request;
    if (!options.baseUrl) throw failure('MEMBERSHIP_NOT_CONFIGURED');
    const token = access === 'member' ? options.token() : undefined;
    if (access === 'member' && !token) throw failure('MEMBERSHIP_SESSION_REQUIRED');
    const account = options.markAccount();
    const isStale = () => access !== 'public' && !account.isCurrent();

    const answer: Answer | MembershipErrorCode = await exchange(route, token, request, isStale);
    if (isStale()) throw failure('MEMBERSHIP_REQUEST_STALE');
    if (typeof answer === 'string') {
      options.onReachable(false);
      throw failure(answer);
    }
    if (answer.status < 300) {
      const result = read(reader, answer.content, 'MEMBERSHIP_RESPONSE_INVALID');
      options.onReachable(true);
      return result;
    }
    const refusal = refusalOf(answer);
    // A busy service's gateway answers in its place, with a page of its own. That does not show that the service is back.
    if (refusal.code === 'MEMBERSHIP_RESPONSE_INVALID' && refusal.status === 429)
      throw new MembershipClientError('RATE_LIMITED', { status: 429 });
    if (refusal.code !== 'MEMBERSHIP_RESPONSE_INVALID') options.onReachable(refusal.code !== 'MEMBERSHIP_UNREACHABLE');
    if (token && SIGN_IN_REFUSALS.includes(refusal.code)) options.onSignInRefused(refusal.code);
    throw refusal;
  };
}

// One request to the membership service, and the one place that drops a late response meant for the previous account.
import { isMachineCode, MAX_MEMBERSHIP_TICKET_ATTACHMENT_BYTES, retryHint } from '../../shared/bridge/bridge-checks.ts';
import type { MembershipErrorCode } from '../../shared/membership/membership-errors.ts';
import type { TicketImage } from '../../shared/membership/membership-types.ts';
import type { Reader } from '../../shared/readers.ts';
import type { Timers } from '../../shared/timers.ts';
import { asRecord, parseJson } from '../../shared/values.ts';
import { read, snakeCase } from '../readers.ts';
import { failure, MembershipClientError } from './errors.ts';

export const REQUEST_TIMEOUT_MS = 10_000;
const MAX_JSON_BYTES = 1024 * 1024;

/** The service's error codes that mean the sign-in is no longer valid. */
const SIGN_IN_REFUSALS = [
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
  /** Incremented by every sign-in and sign-out. */
  generation(): number;
  beforeRequest(): Promise<unknown>;
  onReachable(reachable: boolean): void;
  onSignInRefused(code: string): void;
}

interface Answer {
  readonly status: number;
  /** Undefined when it is too long or not JSON. */
  readonly content: unknown;
}

async function bytesOf(response: Response, limit: number): Promise<Buffer | undefined> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.byteLength;
    if (size > limit) return undefined;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

async function contentOf(response: Response, download: boolean): Promise<unknown> {
  const bytes = await bytesOf(response, download ? MAX_MEMBERSHIP_TICKET_ATTACHMENT_BYTES : MAX_JSON_BYTES);
  if (!bytes) return undefined;
  if (!download) return parseJson(bytes.toString());
  return { mediaType: response.headers.get('content-type'), bytes: new Uint8Array(bytes) };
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
  const { timers } = options;
  let preparing: Promise<unknown> | null = null;

  function prepare(): Promise<unknown> {
    return (preparing ??= options.beforeRequest().finally(() => (preparing = null)));
  }

  async function send(route: Route, token: string | undefined, request: RequestOptions, signal: AbortSignal) {
    const [method, path] = route.split(' ');
    const { type, payload } = payloadOf(request);
    const headers = {
      ...options.headers(),
      ...(type && { 'content-type': type }),
      ...(token && { authorization: `Bearer ${token}` }),
    };
    const init = { method, headers, body: payload, signal, redirect: 'manual' } as const;
    const response = await options.fetch(`${options.baseUrl}/api/v1/${path}`, init);
    return { status: response.status, content: await contentOf(response, response.ok && request.download === true) };
  }

  /** Returns the response, or an error code if there is none. */
  async function exchange(route: Route, token: string | undefined, request: RequestOptions, isStale: () => boolean) {
    const limit = new AbortController();
    const timeUp = new Promise((resolve) => limit.signal.addEventListener('abort', resolve));
    const startTime = () => timers.setTimer(() => limit.abort(), REQUEST_TIMEOUT_MS);
    let timer = request.timeoutCode && startTime();
    try {
      await Promise.race([prepare(), timeUp]);
      if (isStale()) return 'MEMBERSHIP_REQUEST_STALE';
      timer ??= startTime();
      return await send(route, token, request, limit.signal);
    } catch {
      // Network errors contain addresses and do not help the seller, so all are reported as "no response".
      return (limit.signal.aborted && request.timeoutCode) || 'MEMBERSHIP_UNREACHABLE';
    } finally {
      timers.clearTimer(timer);
    }
  }

  return async (route, reader, request = {}) => {
    const { access = 'member' } = request;
    if (!options.baseUrl) throw failure('MEMBERSHIP_NOT_CONFIGURED');
    const token = access === 'member' ? options.token() : undefined;
    if (access === 'member' && !token) throw failure('MEMBERSHIP_SESSION_REQUIRED');
    const generation = options.generation();
    const isStale = () => access !== 'public' && generation !== options.generation();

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
    if (refusal.code !== 'MEMBERSHIP_RESPONSE_INVALID') options.onReachable(refusal.code !== 'MEMBERSHIP_UNREACHABLE');
    if (token && SIGN_IN_REFUSALS.includes(refusal.code)) options.onSignInRefused(refusal.code);
    throw refusal;
  };
}

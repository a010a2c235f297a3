// What a route of the stand-in gets, and how it answers or refuses.
import { randomBytes } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import type { PlainRecord } from '../../desktop/src/shared/values.ts';
import { digestOf, TOKEN_PREFIX, type Account, type Login, type MembershipState } from './state.ts';

export interface Call {
  readonly state: MembershipState;
  /** The stand-in's own address. */
  readonly url: string;
  readonly now: number;
  readonly headers: IncomingHttpHeaders;
  /** What stood in the path for each ":id". */
  readonly ids: readonly string[];
  readonly body: PlainRecord;
  readonly bytes: Buffer;
  print(line: string): void;
}

/**
 * A route returns a record, which is sent as JSON, or a `Blob`. Its key is its method and its path below "/api/v1/".
 */
export type Routes = Record<string, (call: Call) => object>;

export class Refusal extends Error {
  readonly status: number;
  readonly retryAfterSeconds: number | undefined;

  constructor(code: string, status = 400, retryAfterSeconds?: number) {
    super(code);
    this.status = status;
    this.retryAfterSeconds = retryAfterSeconds;
  }
}

export function refuse(...refusal: ConstructorParameters<typeof Refusal>): never {
  throw new Refusal(...refusal);
}

export const newId = (kind: string) => `${kind}-${randomBytes(8).toString('hex')}`;
export const newToken = () => TOKEN_PREFIX + randomBytes(24).toString('base64url');
export const isoTime = (ms: number) => new Date(ms).toISOString();

export function loginOf({ state, headers }: Call): Login {
  const digest = digestOf(headers.authorization?.replace(/^Bearer /, '') ?? '');
  const login = state.logins.find(({ tokenDigest }) => tokenDigest === digest) ?? refuse('SESSION_INVALID', 401);
  return login.refusal ? refuse(login.refusal, 401) : login;
}

/** A route that needs the sign-in. */
export function member(route: (account: Account, call: Call) => object): (call: Call) => object {
  return (call) => {
    const { accountId } = loginOf(call);
    return route(call.state.accounts.find(({ id }) => id === accountId) ?? refuse('SESSION_INVALID', 401), call);
  };
}

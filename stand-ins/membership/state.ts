// Everything that the stand-in of the membership service knows, as plain data that a test may read and change.
import { createHash, scryptSync } from 'node:crypto';
import { PROVIDER_HOSTS } from '../../desktop/src/shared/providers/provider-hosts.ts';
import { QWEN38_MODEL } from '../../desktop/src/shared/providers/realtime-events.ts';
import type { PlainRecord } from '../../desktop/src/shared/values.ts';
import { closedShop, type Shop } from './shop.ts';

/**
 * Exists only in the stand-in, not in the real service. The id is fixed, so that saved keys and history stay visible.
 */
export const DEMO_ACCOUNT = { id: 'account-demo', phone: '13800000000', password: 'tingfan123' } as const;
export const VERIFICATION_CODE = '246810';

/** Every token that the stand-in issues begins with this, so that a test can look for leaked ones. */
export const TOKEN_PREFIX = 'stand-in-token-';

export interface Account {
  readonly id: string;
  readonly phone: string;
  email: string | null;
  passwordDigest: string;
  cancelled: boolean;
  membership: { status: string; ends_at: string | null; hosted_allowed: boolean; service_policy: { mode: string } };
  /** The digest of the accepted text, by kind. */
  agreements: Record<string, string>;
  consents: Record<string, { granted_at: string | null; revoked_at: string | null; active: boolean }>;
  preferences: { expiry_sms_enabled: boolean; expiry_email_enabled: boolean };
  walletMicro: number;
}

export interface Login {
  readonly tokenDigest: string;
  readonly accountId: string;
  readonly installId: string;
  /** The code with which its token is refused. */
  refusal: string | null;
}

export interface Challenge {
  readonly id: string;
  readonly target: string;
  readonly purpose: string;
  readonly sentAt: number;
  used: boolean;
}

/** An account runs one at a time: an own-key lease or a platform session. */
export interface Task {
  readonly id: string;
  readonly accountId: string;
  readonly request: PlainRecord;
  /** It finds the task again when the answer was lost. */
  readonly requestId: string;
  active: boolean;
  lastHeardAt: number;
}

export interface Lease extends Task {
  heartbeats: number;
  endReason: string | null;
}

export interface PlatformSession extends Task {
  readonly reports: { sequence: number; usage: Record<string, string>; final: boolean }[];
}

export interface Ticket {
  readonly accountId: string;
  readonly clientRequestId?: string;
  readonly report?: unknown;
  /** Base64, by attachment id. */
  readonly images: Record<string, string>;
  readonly view: {
    readonly id: string;
    readonly ticket_no: string;
    readonly category: string;
    status: 'OPEN' | 'CLOSED';
    readonly created_at: string;
    readonly related_order_id: unknown;
    readonly messages: { author: string; body: string; at: string }[];
    readonly attachments: { id: string; media_type: string; bytes: number }[];
  };
}

export type RequestFault =
  /** The request is refused and has no effect. */
  | { readonly code: string; readonly status?: number; readonly retryAfterSeconds?: number }
  /** The request never arrives: it has no effect, and its connection is dropped once the promise has settled. */
  | { readonly lostUntil: Promise<unknown> }
  /** The request takes effect; the response is sent once the promise has settled. */
  | { readonly until: Promise<unknown> }
  /** The request takes effect; the connection is dropped instead of responding. */
  | { readonly drop: true }
  /** The request takes effect; this text is sent instead of the response. */
  | { readonly raw: string; readonly status?: number };

export interface StoredState {
  readonly accounts: Account[];
  readonly logins: Login[];
  readonly challenges: Challenge[];
  readonly leases: Lease[];
  readonly platformSessions: PlatformSession[];
  readonly tickets: Ticket[];
  readonly shop: Shop;
  /** Goes out with every lease. */
  translationTuning: PlainRecord | null;
  /** Whether it can end a session by the id of its request. The real service may not. */
  knowsRetire: boolean;
  readonly platform: {
    available: boolean;
    fundingSource: string;
    endpoint: string;
    pins: string[];
    intervalSeconds?: number;
  };
}

export interface MembershipState extends StoredState {
  /** The fault to inject into the next request, by route as the tables write it: "POST tickets/:id/close". */
  readonly next: Record<string, RequestFault>;
  /** The route of each request, in the order of arrival. */
  readonly requests: string[];
}

export const digestOf = (text: string) => createHash('sha256').update(text).digest('hex');

export const passwordDigestOf = (accountId: string, password: string) =>
  scryptSync(password, accountId, 32, { cost: 1024 }).toString('hex');

export function newAccount({ id, phone, password }: { id: string; phone: string; password: string }): Account {
  return {
    id,
    phone,
    email: null,
    passwordDigest: passwordDigestOf(id, password),
    cancelled: false,
    membership: { status: 'ACTIVE', ends_at: null, hosted_allowed: true, service_policy: { mode: 'PUBLIC_BETA' } },
    agreements: {},
    consents: {},
    preferences: { expiry_sms_enabled: true, expiry_email_enabled: false },
    walletMicro: 0,
  };
}

export function freshState(): StoredState {
  return {
    accounts: [newAccount(DEMO_ACCOUNT)],
    logins: [],
    challenges: [],
    leases: [],
    platformSessions: [],
    tickets: [],
    shop: closedShop(),
    translationTuning: null,
    knowsRetire: true,
    platform: {
      available: true,
      fundingSource: 'COMPANY_BETA',
      endpoint: `wss://${PROVIDER_HOSTS.dashscopeMainland}/api-ws/v1/realtime?model=${QWEN38_MODEL}`,
      // Matches no key: until the provider's pin is given, every dial fails before a token is sent.
      pins: [Buffer.alloc(32).toString('base64')],
    },
  };
}

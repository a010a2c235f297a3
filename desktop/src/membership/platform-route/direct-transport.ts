// The platform route through the loopback gateway: the page gets a local address, the provider token stays in the host.
import { randomBytes } from 'node:crypto';
import type { WebSocketServer } from 'ws';
import type { OfferedUpgrade } from '../../base/offered-upgrade.ts';
import { SingleFlight } from '../../shared/async.ts';
import { codedError } from '../../shared/errors.ts';
import { markValue, type Mark } from '../../shared/generation.ts';
import { isLoopbackHostname } from '../../shared/loopback.ts';
import type { PlatformConnectionView, PlatformSettlement } from '../../shared/membership/membership-platform-types.ts';
import type { GatewayConnection } from '../../shared/providers/provider-types.ts';
import { systemTimers } from '../../shared/timers.ts';
import { failure } from '../service/errors.ts';
import { createBoundSession, type BoundSession, type BoundSessionOptions } from './bound-session.ts';
import { hostedTranslationOutputMode, ReportGivenUpError, type DirectSession } from './contract.ts';
import { refuseUpgrade } from './refuse-upgrade.ts';

type Replaceable = 'now' | 'timers';

export interface DirectTransportOptions
  extends Omit<BoundSessionOptions, Replaceable>, Partial<Pick<BoundSessionOptions, Replaceable>> {
  getAccount(): string;
}

/**
 * The one session the transport holds, from `bind` until its settlement is acknowledged or given
 * up, or until `close` finds that the account has changed.
 */
interface Binding {
  readonly account: Mark;
  /** Identifies the session in the address of the page's socket. */
  readonly alias: string;
  /**
   * The state is left out because `viewOf` works it out from `isAlive` on each read, so a stored
   * copy could go stale.
   */
  readonly view: Omit<PlatformConnectionView, 'state'>;
  readonly session: BoundSession;
  /**
   * Overlapping stops go through this one object, so they share a settlement instead of each
   * starting its own.
   */
  readonly stopping: SingleFlight<PlatformSettlement>;
}

function localAddress({ baseUrl, gatewayToken }: GatewayConnection, alias: string): string {
  const gateway = URL.parse(baseUrl);
  if (gateway?.protocol !== 'http:' || !isLoopbackHostname(gateway.hostname))
    throw codedError('DIRECT_LOCAL_GATEWAY_INVALID');
  const query = new URLSearchParams({ gateway_token: gatewayToken, direct_session: alias });
  return `ws://${gateway.host}/api/realtime/qwen?${query.toString()}`;
}

const viewOf = ({ view, session }: Binding): PlatformConnectionView => ({
  ...view,
  state: session.isAlive() ? 'ACTIVE' : 'RECONCILING',
});

export type DirectTransport = ReturnType<typeof createDirectTransport>;

export function createDirectTransport({ getAccount, ...options }: DirectTransportOptions) {
  const sessionOptions = { now: () => performance.now(), timers: systemTimers, ...options };
  // A session that has been closed but not settled stays here, so `bind` refuses a new one until
  // the old one is settled or dropped.
  let bound: Binding | null = null;

  function bind(grant: DirectSession, gateway: GatewayConnection): PlatformConnectionView {
    if (bound) throw failure('ACTIVE_TASK_CONFLICT');
    // 24 random bytes give 32 base64url characters without padding, which need no escaping in the
    // query.
    const alias = randomBytes(24).toString('base64url');
    // Built before `bound` is set: a bad gateway address or contradictory output modes throw here
    // and leave the transport free for another `bind`.
    const view = {
      id: grant.session_id,
      sessionId: grant.session_id,
      transport: 'direct',
      urls: { translation: localAddress(gateway, alias) },
      translationOutputMode: hostedTranslationOutputMode(grant),
      voiceClone: false,
      nativeAudioWithOpeningTts: false,
    } as const;
    bound = {
      account: markValue(getAccount),
      alias,
      view,
      session: createBoundSession(grant, sessionOptions),
      stopping: new SingleFlight(),
    };
    // Must come after `createBoundSession`, which is given this same object and would otherwise
    // find the token already overwritten.
    grant.token = '';
    return viewOf(bound);
  }

  /** False: the socket is not meant for this route. */
  function upgrade(offer: OfferedUpgrade, server: WebSocketServer): boolean {
    // `getAll` makes a repeated parameter visible, so a socket that names two sessions is refused
    // rather than matched by its first value. Once the parameter is present the result is true
    // even for a refusal, because the socket has then been answered and no other route may touch
    // it.
    const aliases = offer.url.searchParams.getAll('direct_session');
    if (aliases.length === 0) return false;
    const isTranslation = offer.provider === 'qwen' && offer.component === 'translation';
    if (bound?.session.isAlive() && isTranslation && aliases.length === 1 && aliases[0] === bound.alias)
      server.handleUpgrade(offer.request, offer.socket, offer.head, bound.session.attach);
    else refuseUpgrade(offer);
    return true;
  }

  function close(): void {
    bound?.session.close();
    // The session cannot be settled without its account's sign-in. The service closes a session that sends no reports.
    if (!bound?.account.isCurrent()) bound = null;
  }

  // `bound` can change during the wait: `close` may drop this binding and `bind` may set another.
  // The comparison keeps a late answer from clearing the newer session.
  async function settle(binding: Binding): Promise<PlatformSettlement> {
    const outcome = { id: binding.view.id, transport: 'direct' } as const;
    try {
      const acknowledgement = await binding.session.settle();
      if (bound === binding) bound = null;
      return { ...acknowledgement, ...outcome, state: 'CLOSED' };
    } catch (error) {
      // The state reports the failure. Unless the report is given up, the session stays bound, and a later stop sends the
      // same report again.
      if (error instanceof ReportGivenUpError && bound === binding) bound = null;
      return { ...outcome, state: 'RECONCILING' };
    }
  }

  /** Null when no session is bound. Never fails. */
  async function stop(): Promise<PlatformSettlement | null> {
    // Closing comes first because it may drop the binding of an earlier account, in which case
    // there is nothing to settle and the result is null.
    close();
    const binding = bound;
    return binding && binding.stopping.run(() => settle(binding));
  }

  return Object.freeze({
    bind,
    upgrade,
    stop,
    close,
    publicView: () => bound && viewOf(bound),
    // Resolves to undefined when no session is bound.
    heartbeatNow: async () => bound?.session.report(),
  });
}

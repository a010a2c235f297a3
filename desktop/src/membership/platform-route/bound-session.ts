// One granted platform session while it is bound to the gateway: its token, its sockets and its usage reports.
import type { WebSocket } from 'ws';
import type { Log } from '../../base/log.ts';
import type { Dial } from '../../base/network.ts';
import { errorCode } from '../../shared/errors.ts';
import {
  isCompanyFunded,
  type DirectWalletStatus,
  type HostedEvent,
} from '../../shared/membership/membership-platform-types.ts';
import { sleep, type Timers } from '../../shared/timers.ts';
import { endsPlatformSale, OFFLINE_GRACE_MS } from '../lease.ts';
import { endpoint, type DirectSession } from './contract.ts';
import { openDirectConnection, type CreateRelay, type DirectConnection } from './direct-connection.ts';
import { pinned } from './pinned-dial.ts';
import { createUsageMeter, type UsageRequests } from './usage.ts';

export const DIAL_SPACING_MS = 500;

export interface BoundSessionOptions extends UsageRequests {
  credential(request: { readonly session_id: string }): Promise<{ readonly token: string }>;
  /**
   * Comes before the sockets are closed, and not at all when `close` is called from outside.
   */
  onTerminal(event: HostedEvent): void;
  onProgress(event: HostedEvent): void;
  onWallet(status: DirectWalletStatus): void;
  readonly logger: Log;
  readonly createQwenRelay: CreateRelay;
  readonly dial: Dial;
  readonly timers: Timers;
  now(): number;
}

export type BoundSession = ReturnType<typeof createBoundSession>;

/**
 * The token is split off so that `grant` does not carry it, and so that the first `attach` and
 * `close` can blank the one variable that holds it.
 */
export function createBoundSession({ token: firstToken, ...grant }: DirectSession, options: BoundSessionOptions) {
  const { timers, now } = options;
  const { session_id: sessionId } = grant;
  const relay = {
    config: { realtimeModel: grant.model, realtimeWsUrl: endpoint(grant.endpoint) },
    createWebSocket: pinned(options.dial, grant.public_key_pins),
    // The relay's other details could quote what the provider said to the platform's token.
    logger: ((type, { outcome, attempt } = {}) => options.logger(type, { outcome, attempt })) satisfies Log,
  };
  const meter = createUsageMeter(sessionId, options);
  const connections = new Set<DirectConnection>();
  const intervalMs = grant.interval_seconds * 1000;
  const reports = timers.setRepeatingTimer(reportWhenDue, intervalMs);
  let alive = true;
  /** They measure the grace, because a clock also counts the time for which the computer slept. */
  let unansweredReports = 0;
  let nextDialAt = -Infinity;

  const progress = (code: string) => options.onProgress({ sessionId, state: 'ACTIVE', code, transport: 'direct' });

  // A report may still be waiting for its answer. Once `alive` is false, that answer brings
  // neither a wallet notice nor a second end.
  function close(code = 1000, reason = 'DIRECT_STOPPED'): void {
    alive = false;
    firstToken = '';
    timers.clearTimer(reports);
    for (const connection of connections) connection.close(code, reason);
    connections.clear();
  }

  function terminate(code: string): void {
    if (!alive) return;
    // First the notice: a window that sees its socket close without one starts to reconnect.
    options.onTerminal({ sessionId, state: 'RECONCILING', code, transport: 'direct' });
    close(1011, code);
  }

  // Counts before it sends, so the report on its way is included. With an interval of 30 seconds,
  // the failure of a fourth report in a row sets 4 * 30 000 = 120 000 ms against the grace. A
  // report asked for from outside is not counted, but its success resets the count too.
  function reportWhenDue(): void {
    unansweredReports++;
    void report();
  }

  async function report(): Promise<void> {
    if (!alive) return;
    try {
      const { wallet } = await meter.report();
      unansweredReports = 0;
      // The session may have closed while the report was out, and a company-funded one gets no
      // wallet notice.
      if (alive && wallet && !isCompanyFunded(grant.funding_source)) options.onWallet(wallet);
    } catch (error) {
      if (endsPlatformSale(error)) terminate(errorCode(error));
      // Not with the code of the error: that may be any, and would tell the seller that the translation had failed.
      else if (unansweredReports * intervalMs >= OFFLINE_GRACE_MS) terminate('MEMBERSHIP_UNREACHABLE');
    }
  }

  // A failure ends the session only if it ends the sale. It is thrown on in either case, so that
  // no dial goes out without a token.
  async function freshToken(): Promise<string> {
    progress('DIRECT_RETRYING');
    try {
      return (await options.credential({ session_id: sessionId })).token;
    } catch (error) {
      if (endsPlatformSale(error)) terminate(errorCode(error));
      throw error;
    }
  }

  // Books the turn before it waits, so that callers who come together queue up: three first calls
  // at 1000 wait 0, 500 and 1000 ms and leave `nextDialAt` at 2500. Booked after the sleep, the
  // second and third would go out together.
  async function waitForDialTurn(): Promise<void> {
    const waitMs = Math.max(0, nextDialAt - now());
    nextDialAt = now() + waitMs + DIAL_SPACING_MS;
    if (waitMs > 0) await sleep(waitMs, timers);
  }

  // Each connection gets its own counter from the shared meter. Usage that cannot be counted ends
  // the whole session, not just its connection.
  function meterConnection(): (usage: unknown) => void {
    const count = meter.connectionCounter();
    return (usage) => {
      try {
        count(usage);
      } catch (error) {
        terminate(errorCode(error));
        throw error;
      }
    };
  }

  function attach(page: WebSocket): void {
    // Only the first page gets the granted token. A later one finds it empty, asks for its own and
    // is reported as a retry.
    const unusedToken = firstToken;
    firstToken = '';
    const connection = openDirectConnection(page, {
      timers,
      relay,
      createQwenRelay: options.createQwenRelay,
      async token() {
        const token = unusedToken || (await freshToken());
        // After the token: a turn booked before a slow credential request would be long past at
        // the dial, and two dials could fall together.
        await waitForDialTurn();
        return token;
      },
      onReady: () => progress(unusedToken ? 'DIRECT_READY' : 'DIRECT_RETRY_READY'),
      onUsage: meterConnection(),
    });
    connections.add(connection);
    page.on('close', () => connections.delete(connection));
  }

  return { isAlive: () => alive, attach, report, close, settle: meter.settle };
}

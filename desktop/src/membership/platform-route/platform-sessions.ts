// The host's state of the platform route: the confirmed quote, and the events that cancel it and any start in progress.
import { randomUUID } from 'node:crypto';
import type { WebSocketServer } from 'ws';
import { backgroundTimers } from '../../base/background-timers.ts';
import type { Log } from '../../base/log.ts';
import type { OfferedUpgrade } from '../../base/offered-upgrade.ts';
import type { RequestOf } from '../../shared/bridge/bridge-sides.ts';
import { errorCode } from '../../shared/errors.ts';
import { markValue } from '../../shared/generation.ts';
import type {
  ConfirmedQuote,
  HostedEvent,
  PlatformQuote,
  PlatformSettlement,
} from '../../shared/membership/membership-platform-types.ts';
import type { MembershipEvent } from '../../shared/membership/membership-types.ts';
import { steadyNow, type Timer, type Timers } from '../../shared/timers.ts';
import { confirm, type DialogOptions } from '../dialogs.ts';
import type { MembershipClient } from '../membership-client.ts';
import { failure } from '../service/errors.ts';
import type { DirectTransport } from './direct-transport.ts';
import type { HostedTransport } from './hosted-transport.ts';
import { priceOfRoute, priceTexts, quoteOf, type QuoteSettings } from './quote.ts';

export interface PlatformSessionsOptions extends DialogOptions {
  readonly client: Pick<MembershipClient, 'accountScope' | 'getHostedCatalog' | 'settlePendingPlatformRequest'>;
  readonly directTransport: DirectTransport;
  readonly hostedTransport: HostedTransport;
  settings(): QuoteSettings;
  /** The service has confirmed a stop of which the window only knows that it was not confirmed. */
  onSettled(event: HostedEvent): void;
  readonly log: Log;
  readonly now?: () => number;
  readonly timers?: Timers;
}

/** How soon the service is asked again about a stop that it has not confirmed. */
export const SETTLE_AGAIN_MS = 15_000;

/** Whether this event must end all work that was started for the member before it. */
export function endsAccountWork({ kind, state }: MembershipEvent): boolean {
  return kind === 'logged-in' || !state.authenticated || kind === 'finish-current-sentence-and-stop';
}

export type PlatformSessions = ReturnType<typeof createPlatformSessions>;

export function createPlatformSessions(options: PlatformSessionsOptions) {
  const {
    client,
    directTransport,
    hostedTransport,
    settings,
    log,
    now = steadyNow,
    timers = backgroundTimers,
  } = options;
  let confirmed: ConfirmedQuote | null = null;
  let hostedQuoteBusy = false;
  let startGeneration = 0;
  let settlingAgain: Timer | null = null;

  async function askForQuote(routeId: unknown): Promise<PlatformQuote | null> {
    if (settings().apiSource !== 'platform' || settings().outputMode === 'original')
      throw new Error('请先选择平台接口及翻译输出方式');
    const account = markValue(client.accountScope);
    const generation = startGeneration;
    const catalog = await client.getHostedCatalog();
    // The service can take seconds, and whoever has cancelled the start meanwhile must not be asked to begin it.
    if (generation !== startGeneration) return null;
    const price = priceOfRoute(catalog, routeId);
    const texts = priceTexts(price, catalog.funding_source);
    if (!(await confirm(options, { title: '确认使用平台服务', ...texts, verb: '开始同传' }))) return null;
    if (!account.isCurrent()) throw failure('MEMBERSHIP_REQUEST_STALE');
    confirmed = {
      account: client.accountScope(),
      quote: quoteOf(catalog, price, settings(), now()),
      requestId: randomUUID(),
    };
    return confirmed.quote;
  }

  /** Null when the member cancels. */
  async function confirmPlatformQuote(request: RequestOf<'confirmHostedQuote'>): Promise<PlatformQuote | null> {
    if (hostedQuoteBusy) throw new Error('请先完成当前操作或停止翻译');
    hostedQuoteBusy = true;
    try {
      return await askForQuote(request?.routeId);
    } catch (error) {
      log('runtime.start_failed', { code: errorCode(error) });
      throw error;
    } finally {
      hostedQuoteBusy = false;
    }
  }

  /** Called on every stop request and at shutdown. Discards the confirmed quote and cancels a start in progress. */
  function cancelPlatformStart(): void {
    startGeneration++;
    confirmed = null;
  }

  /** Null when the transport holds no session. Never fails, and repeats an unconfirmed stop until it is confirmed. */
  async function stopPlatformSession(): Promise<PlatformSettlement | null> {
    const settlement = await directTransport.stop();
    if (settlement?.state === 'RECONCILING') {
      timers.clearTimer(settlingAgain);
      settlingAgain = timers.setTimer(() => void settleAgain(settlement.id), SETTLE_AGAIN_MS);
    }
    return settlement;
  }

  async function settleAgain(sessionId: string): Promise<void> {
    await getHostedStatus();
    // It is given up when its final report is refused for good, or when the service must have closed it by itself. No answer
    // will ever confirm such a stop, and the window must not wait longer.
    if (directTransport.publicView()?.id === sessionId) return;
    timers.clearTimer(settlingAgain);
    options.onSettled({ sessionId, state: 'CLOSED', code: 'HOSTED_STOPPED', transport: 'direct' });
  }

  async function getHostedStatus() {
    const view = directTransport.publicView();
    // No platform session can start until the stop is confirmed.
    if (view?.state === 'RECONCILING') return stopPlatformSession();
    return view ?? client.settlePendingPlatformRequest();
  }

  return Object.freeze({
    confirmPlatformQuote,
    confirmedHostedQuote: () => confirmed,
    /** Called by the start that has used the quote. */
    clearConfirmedQuote: () => void (confirmed = null),
    /** A start captures it before its waits and gives up when it has changed. */
    hostedStartGeneration: () => startGeneration,
    cancelPlatformStart,
    stopPlatformSession,
    getHostedStatus,

    /** The gateway's `hostedUpgrade`. */
    upgrade: (offer: OfferedUpgrade, server: WebSocketServer) =>
      directTransport.upgrade(offer, server) || hostedTransport.upgrade(offer),

    /** Call this first for each event of the membership client. */
    onMembershipEvent(event: MembershipEvent): void {
      if (!endsAccountWork(event)) return;
      cancelPlatformStart();
      directTransport.close();
      hostedTransport.close();
    },
  });
}

// One page socket of a platform session: it gets a token, dials the provider, and watches every frame that comes back.
import type { WebSocket } from 'ws';
import type { Log } from '../../base/log.ts';
import type { Dial } from '../../base/network.ts';
import { codedError } from '../../shared/errors.ts';
import type { Timers } from '../../shared/timers.ts';
import { asRecord, isOneOf } from '../../shared/values.ts';
import { endpoint } from './contract.ts';

export const READY_WITHIN_MS = 20_000;
/** Such a response may state no usage. The running total of the next one includes whatever it has cost. */
const BROKEN_OFF = ['failed', 'incomplete', 'cancelled'];

/** What the platform route sets of the options of the providers' Qwen relay. */
export interface DirectRelayOptions {
  readonly kind: 'translation';
  readonly config: { readonly realtimeModel: string; readonly realtimeWsUrl: string };
  readonly credentials: { readonly apiKey: string };
  readonly logger: Log;
  readonly directCredentialBoundary: true;
  readonly endpoint: typeof endpoint;
  readonly disableOpeningRetry: true;
  readonly createWebSocket: Dial;
  onProviderFrame(frame: unknown): void;
}

export type CreateRelay = (page: WebSocket, options: DirectRelayOptions) => WebSocket | undefined;

export interface DirectConnectionOptions {
  readonly timers: Timers;
  readonly createQwenRelay: CreateRelay;
  readonly relay: Pick<DirectRelayOptions, 'config' | 'logger' | 'createWebSocket'>;
  /** Resolves when it is this socket's turn to dial. */
  token(): Promise<string>;
  onReady(): void;
  /** May throw, which ends the relay. */
  onUsage(usage: unknown): void;
}

export interface DirectConnection {
  close(code: number, reason: string): void;
}

export function openDirectConnection(page: WebSocket, options: DirectConnectionOptions): DirectConnection {
  const { timers } = options;
  let provider: WebSocket | undefined;
  let ready = false;

  const deadline = timers.setTimer(
    () => fail('DIRECT_CONNECTION_TIMEOUT', '翻译连接超时，请重新连接'),
    READY_WITHIN_MS,
  );

  function close(code: number, reason: string): void {
    timers.clearTimer(deadline);
    page.close(code, reason);
    page.resume();
    // Close now instead of waiting for the page to close: until then its audio would reach the provider unmetered.
    provider?.close(code, reason);
  }

  function fail(code: string, message: string): void {
    if (page.readyState === page.OPEN) page.send(JSON.stringify({ type: 'error', error: { code, message } }));
    close(1011, code);
  }

  function watch(frame: unknown, token: string): void {
    if (JSON.stringify(frame).includes(JSON.stringify(token).slice(1, -1))) throw codedError('DIRECT_TOKEN_ECHOED');
    const { type, response } = asRecord(frame);
    const { status, usage } = asRecord(response);
    const statesUsage = usage != null || !isOneOf(status, BROKEN_OFF);
    if (type === 'response.done' && statesUsage) options.onUsage(usage);
    if (type !== 'session.updated' || ready) return;
    ready = true;
    timers.clearTimer(deadline);
    options.onReady();
  }

  async function relay(): Promise<void> {
    const token = await options.token();
    if (page.readyState !== page.OPEN) return;
    provider = options.createQwenRelay(page, {
      ...options.relay,
      kind: 'translation',
      credentials: { apiKey: token },
      directCredentialBoundary: true,
      endpoint,
      disableOpeningRetry: true,
      onProviderFrame: (frame) => watch(frame, token),
    });
    page.resume();
  }

  // The page sends its "session.update" at once, and nothing listens until the token is there.
  page.pause();
  page.on('close', () => timers.clearTimer(deadline));
  page.on('error', () => close(1011, 'local client failed'));
  relay().catch(() => fail('DIRECT_CONNECTION_FAILED', '平台直连连接中断，请重新连接'));
  return { close };
}

// The loopback server through which the pages reach the providers without ever holding a key.
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';
import {
  PROVIDERS,
  type DirectStatus,
  type DirectStatuses,
  type GatewayConnection,
  type ProviderId,
} from '../../shared/providers/provider-types.ts';
import { isOneOf } from '../../shared/values.ts';
import { MIB } from '../provider-socket.ts';
import { authorizedRoute, BAD_REQUEST, FORBIDDEN, queryRefusal, relayOrder, type RelayOrder } from './admission.ts';
import { resolveProviderContext, statusOf } from './context.ts';
import { auditEndpoint } from './endpoint-audit.ts';
import type { ProviderGatewayOptions } from './options.ts';
import { probeProvider } from './probes/probe.ts';
import { createQwenRelay } from './relays/qwen-relay.ts';
import { createVolcengineRelay } from './relays/volcengine-relay.ts';
import { createVolcengineTtsRelay } from './relays/volcengine-tts-relay.ts';
import { safeError } from './safe-error.ts';
import { CLOSE, closeSocket } from './sockets.ts';

/**
 * Used for listening and as the base for parsing request targets, which normally carry only a
 * path.
 */
const HOST = '127.0.0.1';

/**
 * Everything that isn't an upgrade ends here, whatever its path or method. The pages have nothing
 * to fetch from this server.
 */
function answerNotFound(_request: IncomingMessage, response: ServerResponse): void {
  response.writeHead(404, { 'content-type': 'application/json', 'cache-control': 'no-store' });
  response.end(JSON.stringify({ error: 'Not found' }));
}

/**
 * The socket is destroyed only after the answer has been written out; destroying it at once could
 * lose the refusal. Without it, a client that keeps its half open would hold the connection.
 */
function refuse(socket: Duplex, answer: string): void {
  socket.end(answer, () => socket.destroy());
}

/**
 * Picks the relay by provider and purpose. Qwen has one relay for both purposes, Volcengine one
 * for each.
 */
function startRelay(page: WebSocket, order: RelayOrder, options: ProviderGatewayOptions): void {
  const { context, purpose, targetLanguage, connectionGeneration, previewVoice } = order;
  const { qwen, volcengine } = context.configs;
  const { dial, logger, timers, now } = options;
  const common = { credentials: context.credentials, logger, timers, now };
  if (context.provider === 'qwen')
    createQwenRelay(page, { ...common, kind: purpose, config: qwen, createWebSocket: dial });
  else if (purpose === 'translation')
    createVolcengineRelay(page, {
      ...common,
      config: volcengine,
      targetLanguage,
      connectionGeneration,
      createWebSocket: dial,
    });
  else {
    // A copy, so a preview changes the voice of this conversation only and leaves the resolved
    // configuration as it was.
    const config = { ...volcengine, ttsVoice: previewVoice ?? volcengine.ttsVoice };
    const createTtsClient = options.createVolcengineTtsClient;
    createVolcengineTtsRelay(page, { ...common, config, targetLanguage, createTtsClient, socketFactory: dial });
  }
}

export function createProviderGateway(options: ProviderGatewayOptions) {
  // New for each gateway, so a token from an earlier run opens nothing here.
  const gatewayToken = randomBytes(32).toString('base64url');
  // Without a server of its own, it sees a request only when "upgrade" hands it over, after
  // admission. A message over the limit closes its page with 1009.
  const webSockets = new WebSocketServer({ noServer: true, maxPayload: 2 * MIB, perMessageDeflate: false });
  // Not the server's own list of clients: that also holds the platform's sockets, which their transports close.
  const active = new Set<WebSocket>();
  // The promise is kept, not its result, so calls to "start" that overlap share one listening
  // server.
  let starting: Promise<GatewayConnection> | undefined;
  // Set once the port is known and cleared by "close". Until then "publicConnection" gives
  // undefined.
  let connection: GatewayConnection | undefined;

  const server = createServer(answerNotFound).on('upgrade', (request, socket, head) => {
    // From here on no other listener handles socket errors, and a page may reset the connection while the vault is
    // read.
    socket.on('error', () => socket.destroy());
    // Nobody awaits an event listener, so without this catch a failed vault read would be an
    // unhandled rejection. The page gets no answer; the reason goes only to the log.
    upgrade(request, socket, head).catch((error: unknown) => {
      logFailure(error);
      socket.destroy();
    });
  });

  function logFailure(error: unknown): void {
    options.logger('direct.gateway.upgrade_failed', { message: safeError(error, '本机直连失败') });
  }

  // The order matters: first the token, then the platform's hook, then the query, and the vault
  // last, so that a request without the token causes no read of credentials.
  async function upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    // Gives null for a target such as "//" instead of throwing, so an unreadable target is refused
    // like a wrong token and not logged as a failure.
    const url = URL.parse(request.url ?? '', `http://${HOST}`);
    const route = url && authorizedRoute(request.socket.remoteAddress, url, gatewayToken);
    if (!url || !route) return refuse(socket, FORBIDDEN);
    const { provider, purpose } = route;
    // A true result means that the hook owns the socket from now on, and nothing here may write to
    // it. It comes before the query check, so the platform's own requests aren't judged by the
    // rules for direct ones.
    if (options.hostedUpgrade?.({ request, socket, head, url, provider, component: purpose }, webSockets)) return;
    const refusal = queryRefusal(route, url.searchParams);
    if (refusal) return refuse(socket, refusal);

    // The socket may close during this wait, and so may the gateway. It throws for an unknown
    // saved connection, which ends in the catch above.
    const context = await resolveProviderContext(options, provider, url.searchParams.get('connection_id') ?? '');
    const order = relayOrder(context, purpose, url.searchParams);
    if (!order) return refuse(socket, BAD_REQUEST);
    // The callback runs within this call, so an error thrown in it rejects "upgrade" and the
    // socket is destroyed.
    webSockets.handleUpgrade(request, socket, head, (page) => {
      active.add(page);
      // The relay handles the socket's errors. This listener is for a socket that never gets a relay.
      page.on('error', () => {}).on('close', () => active.delete(page));
      // Must come before the relay, which dials the provider: if this throws, nothing is dialled.
      auditEndpoint(options, context, purpose);
      startRelay(page, order, options);
    });
  }

  async function listen(): Promise<GatewayConnection> {
    // Port 0 lets the system choose a free one. If listening fails, "once" rejects with the
    // server's error, and so does "start".
    await once(server.listen({ host: HOST, port: 0, exclusive: true }), 'listening');
    // A connection that cannot be accepted is reported on the server.
    server.on('error', logFailure);
    const { port } = server.address() as AddressInfo;
    // Host and port only; the token stays out of the log.
    options.logger('direct.gateway.started', { host: HOST, port });
    connection = { baseUrl: `http://${HOST}:${port}`, gatewayToken };
    return connection;
  }

  async function close(): Promise<void> {
    // The pages come first, because Node's "closeAllConnections" leaves upgraded sockets alone,
    // and the server's close would wait for them.
    for (const page of active) closeSocket(page, ...CLOSE.shutdown);
    active.clear();
    // Also rejects the upgrades that are still waiting for the vault.
    webSockets.close();
    // Resolves even if the server was not listening, because the error then arrives as the
    // argument of the callback and is taken for a plain result.
    await new Promise((stopped) => server.close(stopped).closeAllConnections());
    connection = undefined;
  }

  async function providerStatus(provider: string, connectionId?: string): Promise<DirectStatus> {
    // Takes any string and checks it here, so a name from outside can't reach the configurations
    // unchecked.
    if (!isOneOf(provider, PROVIDERS)) throw new Error('未知语音供应商');
    return statusOf(await resolveProviderContext(options, provider, connectionId));
  }

  async function connectionStatus(connectionId: string): Promise<DirectStatus> {
    // The saved connection decides the provider, so a caller needs only the id and can't pair it
    // with a wrong one.
    const saved = options.getApiConnection?.(connectionId);
    if (!saved) throw new Error('所选 API 连接不存在');
    return providerStatus(saved.provider, connectionId);
  }

  async function statuses(): Promise<DirectStatuses> {
    return { qwen: await providerStatus('qwen'), volcengine: await providerStatus('volcengine') };
  }

  return Object.freeze({
    // A copy for each caller, so that changing the result doesn't alter the gateway's own record.
    start: async (): Promise<GatewayConnection> => ({ ...(await (starting ??= listen())) }),
    publicConnection: (): GatewayConnection | undefined => connection && { ...connection },
    statuses,
    // Wrapped so that a caller can't pass a connection id here; that way leads through
    // "connectionStatus", which checks that the id exists.
    status: (provider: string) => providerStatus(provider),
    connectionStatus,
    probe: (provider: ProviderId, targetLanguage: string, outputMode?: unknown, connectionId = '') =>
      probeProvider(options, { provider, targetLanguage, outputMode, connectionId }),
    close,
  });
}

export type ProviderGateway = ReturnType<typeof createProviderGateway>;

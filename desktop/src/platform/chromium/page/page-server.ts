// The proxy for all of the browser's requests: serves the windows' own origins and filters everything else.
import { createServer, request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http';
import { connect } from 'node:net';
import { pipeline, type Duplex } from 'node:stream';
import { listenLocally } from '../../../base/listen-locally.ts';
import { servePage, type PageSite } from './page-site.ts';

const TLS_HANDSHAKE = 0x16;
/** A fatal alert, "unrecognized name". After a bare close the browser tries again, and the refusal is logged twice. */
const TLS_REFUSAL = Buffer.of(0x15, 3, 3, 0, 2, 2, 112);

export interface PageServerOptions {
  siteAt(origin: string): PageSite | undefined;
  allowRequest(address: string): boolean;
}

export interface PageServer {
  readonly port: number;
  close(): void;
}

/** A pipeline that fails destroys both its ends, which is how the page learns of it. */
const ignoreStreamError = () => {};

/** Trailers are not passed on, and Node throws when one is announced for a message that is not chunked. */
function forwardedHeaders(message: IncomingMessage) {
  const { 'proxy-connection': _connection, trailer: _trailer, ...headers } = message.headers;
  return headers;
}

function forward(url: URL, request: IncomingMessage, response: ServerResponse): void {
  // Without the user part, which Node would fail to decode when malformed. A browser sends credentials as a header.
  const address = url.origin + url.pathname + url.search;
  const headers = forwardedHeaders(request);
  const onward = httpRequest(address, { method: request.method, headers, agent: false }, (answer) => {
    const { statusCode = 0 } = answer;
    // Node reads such a status, but throws when asked to write it.
    if (statusCode < 100) return void response.destroy();
    response.writeHead(statusCode, forwardedHeaders(answer));
    pipeline(answer, response, ignoreStreamError);
  });
  onward.on('error', () => response.destroy());
  response.on('close', () => onward.destroy());
  request.pipe(onward);
}

/** HTTPS and every WebSocket arrive this way. The first byte shows whether it is TLS; the path is never visible. */
function tunnel(authority: string, socket: Duplex, allowRequest: PageServerOptions['allowRequest']): void {
  socket.on('error', ignoreStreamError).write('HTTP/1.1 200 OK\r\n\r\n');
  socket.once('data', (first: Buffer) => {
    const encrypted = first[0] === TLS_HANDSHAKE;
    const url = URL.parse(`${encrypted ? 'wss' : 'ws'}://${authority}/`);
    if (!url || !allowRequest(url.href)) return void socket.end(encrypted ? TLS_REFUSAL : '');
    socket.pause().unshift(first);
    const port = Number(url.port || (encrypted ? 443 : 80));
    const onward = connect({ host: url.hostname.replace(/^\[|\]$/g, ''), port, noDelay: true });
    pipeline(socket, onward, socket, ignoreStreamError);
  });
}

export async function startPageServer({ siteAt, allowRequest }: PageServerOptions): Promise<PageServer> {
  const server = createServer((request, response) => {
    // The browser repeats a request that fails on a reused connection, and a refusal would be logged twice.
    response.setHeader('connection', 'close');
    const url = URL.parse(request.url!);
    const site = url && siteAt(url.origin);
    if (site) void servePage(site, url, request, response);
    else if (url?.protocol === 'http:' && allowRequest(url.href)) forward(url, request, response);
    else response.destroy();
  });
  server.on('connect', (request, socket) => tunnel(request.url!, socket, allowRequest));
  const port = await listenLocally(server);
  return { port, close: () => server.close().closeAllConnections() };
}

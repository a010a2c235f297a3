// What the stand-ins have in common: TLS on the loopback address, the key check, the faults and the record.
import { STATUS_CODES, type IncomingHttpHeaders, type IncomingMessage } from 'node:http';
import { createServer } from 'node:https';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';
import { listenLocally } from '../../desktop/src/base/listen-locally.ts';
import { errorMessage } from '../../desktop/src/shared/errors.ts';
import { systemTimers, type Timers } from '../../desktop/src/shared/timers.ts';
import { isOneOf } from '../../desktop/src/shared/values.ts';
import { createCertificate, type Certificate } from '../certificate.ts';
import type { Fault, FaultFrames, Frame, LineFault } from './faults.ts';
import { createLine, type Line } from './line.ts';
import { saleScript, type Script, type Sentence } from './script.ts';

/** No service has a model or a voice of this name. With it, a client learns whether a service refuses unknown names. */
export const NO_SUCH_NAME = 'no-such-name';

export interface StandInOptions {
  /** Default: a new one. */
  readonly certificate?: Certificate;
  readonly port?: number;
  readonly script?: Script;
  /** Every translation connection answers with this before the script goes on. */
  readonly firstAnswer?: Sentence;
  /** The keys that are let in. Default: any; a dial without one is always refused with 401. */
  readonly keys?: readonly string[];
  /** The models and voices that are refused. Default: only the one that does not exist anywhere. */
  readonly lacks?: readonly string[];
  /** For a service that answers otherwise than we assume: what is sent in place of each frame. */
  readonly alter?: (frame: Frame, connection: Pick<Connection<unknown>, 'strike'>) => readonly Frame[];
  /** One for each of the first connections, in order; later connections are healthy. */
  readonly faults?: readonly Fault[];
  /** Multiplies every wait of the service: 1 is the real service's pace, 0 answers at once. */
  readonly timeScale?: number;
  readonly timers?: Timers;
  /** False for a long run: frames and requests are not kept. */
  readonly remember?: boolean;
}

/** One dial, whether or not it was let in. */
export interface Connection<Request> {
  readonly url: URL;
  readonly headers: IncomingHttpHeaders;
  /** Every message as it came. */
  readonly frames: Buffer[];
  /** Those that could be decoded. */
  readonly requests: Request[];
  closed: { readonly code: number; readonly reason: string } | null;
  /** The uploaded PCM, joined. */
  audio(): Buffer;
  /** Lets a fault strike this open connection now. */
  strike(fault: LineFault): void;
}

export interface StandIn<Request> {
  /** "wss://127.0.0.1:PORT" and the service's path, without a query. */
  readonly url: string;
  readonly port: number;
  readonly certificate: Certificate;
  readonly connections: readonly Connection<Request>[];
  /** What the coming connections will suffer, one each; a test may push more at any time. */
  readonly faults: Fault[];
  close(): Promise<void>;
}

export interface Call {
  readonly line: Line;
  readonly url: URL;
  readonly script: Script;
  /** The script goes on from one connection to the next, as a sale does, and starts over at its end. */
  nextSentence(): Sentence;
  /** Throws for a model or a voice that the service does not have. */
  requireKnown(name: unknown): void;
}

export interface Conversation<Request> {
  /** Sent as soon as the socket is open. */
  readonly greeting?: Frame;
  /** Throws at a request that the real service would not take; the client then gets an error frame. */
  receive(request: Request): void;
  readonly faultFrames: FaultFrames;
}

export interface Service<Request> {
  readonly path: string;
  keyOf(headers: IncomingHttpHeaders): string | undefined;
  /** No two connections may send the same value. */
  readonly uniqueHeader?: string;
  /** Lines that the service adds to its answer to an upgrade. */
  upgradeHeaders?(): string[];
  decode(frame: Buffer): Request;
  audioOf?(request: Request): Uint8Array | undefined;
  converse(call: Call): Conversation<Request>;
}

function refuse(socket: Duplex, status: number, body = '', unfinished = false): void {
  const head = `HTTP/1.1 ${status} ${STATUS_CODES[status]}\r\nConnection: close\r\n`;
  socket.write(`${head}Content-Length: ${Buffer.byteLength(body) + Number(unfinished)}\r\n\r\n${body}`);
  if (!unfinished) socket.end();
}

function newConnection<Request>(service: Service<Request>, upgrade: IncomingMessage): Connection<Request> {
  const requests: Request[] = [];
  return {
    url: URL.parse(`wss://${upgrade.headers.host}${upgrade.url}`) ?? new URL('wss://unreadable.invalid'),
    headers: upgrade.headers,
    frames: [],
    requests,
    closed: null,
    audio: () => Buffer.concat(requests.flatMap((request) => service.audioOf?.(request) ?? [])),
    strike() {
      throw new Error('This connection never opened.');
    },
  };
}

export async function startStandIn<Request>(
  service: Service<Request>,
  options: StandInOptions,
): Promise<StandIn<Request>> {
  const { certificate = createCertificate(), script = saleScript(), keys, remember = true } = options;
  const { lacks = [NO_SUCH_NAME], alter = (frame) => [frame] } = options;
  const faults = [...(options.faults ?? [])];
  const connections: Connection<Request>[] = [];
  const usedIds = new Set<unknown>();
  let sentencesSaid = 0;
  const nextInScript = () => script.sentences[sentencesSaid++ % script.sentences.length]!;

  function requireKnown(name: unknown): void {
    if (isOneOf(name, lacks)) throw new Error(`Invalid parameter: ${name} does not exist.`);
  }

  function talk(socket: WebSocket, connection: Connection<Request>, fault?: LineFault & { afterMs?: number }): void {
    const { line: plain, after, strike } = createLine(socket, options.timers ?? systemTimers, options.timeScale ?? 1);
    const line = { ...plain, send: (frame: Frame) => alter(frame, connection).forEach(plain.send) };
    const opening = options.firstAnswer ? [options.firstAnswer] : [];
    const nextSentence = () => opening.shift() ?? nextInScript();
    const call = { line, url: connection.url, script, nextSentence, requireKnown };
    const { greeting, receive, faultFrames } = service.converse(call);
    connection.strike = (struck) => strike(struck, faultFrames);
    if (fault) after(fault.afterMs ?? 0, () => connection.strike(fault));
    if (greeting) line.send(greeting);
    socket.on('close', (code, reason) => (connection.closed = { code, reason: reason.toString() }));
    socket.on('error', () => socket.terminate());
    socket.on('message', (frame: Buffer) => {
      if (remember) connection.frames.push(frame);
      try {
        const request = service.decode(frame);
        if (remember) connection.requests.push(request);
        receive(request);
      } catch (error) {
        line.send(faultFrames.error(errorMessage(error)));
      }
    });
  }

  const webSockets = new WebSocketServer({ noServer: true });
  webSockets.on('headers', (headers) => headers.push(...(service.upgradeHeaders?.() ?? [])));

  function admit(upgrade: IncomingMessage, socket: Duplex, head: Buffer): void {
    socket.on('error', () => socket.destroy());
    const connection = newConnection(service, upgrade);
    connections.push(connection);
    const key = service.keyOf(upgrade.headers);
    if (connection.url.pathname !== service.path) return refuse(socket, 404);
    if (!key || (keys && !keys.includes(key))) return refuse(socket, 401);
    const id = upgrade.headers[service.uniqueHeader ?? ''];
    if (id && usedIds.has(id)) return refuse(socket, 400, `${service.uniqueHeader} was used before`);
    usedIds.add(id);
    const fault = faults.shift();
    if (fault?.kind === 'refuse') refuse(socket, fault.status, fault.body, fault.unfinished);
    else if (fault?.kind === 'drop-opening') socket.destroy();
    else if (fault?.kind === 'hold-opening') socket.resume();
    else webSockets.handleUpgrade(upgrade, socket, head, (opened) => talk(opened, connection, fault));
  }

  const sockets = new Set<Duplex>();
  const server = createServer(certificate, (_request, response) => response.writeHead(426).end());
  server.on('connection', (socket) => sockets.add(socket.on('close', () => sockets.delete(socket))));
  server.on('upgrade', admit);
  const port = await listenLocally(server, options.port);

  async function close(): Promise<void> {
    for (const socket of webSockets.clients) socket.terminate();
    for (const socket of sockets) socket.destroy();
    await new Promise((closed) => server.close(closed));
  }

  return Object.freeze({
    url: `wss://127.0.0.1:${port}${service.path}`,
    port,
    certificate,
    connections,
    faults,
    close,
  });
}

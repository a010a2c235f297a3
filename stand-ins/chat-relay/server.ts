// The chat relay, over TLS on the loopback address: one live room, which a test or a script fills with comments.
import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { Duplex } from 'node:stream';
import { text as readText } from 'node:stream/consumers';
import { WebSocketServer, type WebSocket } from 'ws';
import { backgroundTimers } from '../../desktop/src/base/background-timers.ts';
import { listenLocally } from '../../desktop/src/base/listen-locally.ts';
import type { Timers } from '../../desktop/src/shared/timers.ts';
import { createCertificate, type Certificate } from '../certificate.ts';
import { serveRequest, type HttpFault, type RelayRequest, type RelayState } from './http-routes.ts';
import { SALE_COMMENTS } from './sale-comments.ts';

/** A TikTok login that will do. */
export const STAND_IN_COOKIE = 'sessionid=stand-in; tt-target-idc=stand-in';

export interface ChatRelayOptions {
  readonly certificate?: Certificate;
  /** The keys that are let in. Default: any that is not empty. */
  readonly keys?: readonly string[];
  /** With it, the viewers write the sale's comments by themselves, one at this interval. */
  readonly commentEveryMs?: number;
  /**
   * Drives the comments of `commentEveryMs`; nothing else in the relay runs on it.
   */
  readonly timers?: Timers;
  /** False for a long run: dials and requests are not kept. */
  readonly remember?: boolean;
}

/**
 * The first two strike before the upgrade is answered, so no WebSocket ever opens. The last two
 * let it open and spoil only the greeting.
 */
export type DialFault = 'drop-opening' | 'hold-opening' | 'no-room-info' | 'other-channel';

/**
 * One viewer name fills all three user fields, with `id-` before it in `userId`. Each call draws a
 * new `messageUuid`, so the same words said twice are two messages; pass the same id twice to send
 * a duplicate.
 */
export function chatFrame(comment: string, viewer = 'viewer', messageUuid: string = randomUUID()) {
  return {
    event: 'chat',
    data: { messageUuid, comment, user: { userId: `id-${viewer}`, uniqueId: viewer, nickname: viewer } },
  };
}

/**
 * A request carries only its path and query, so the Host header supplies the base that `URL` needs
 * to parse them.
 */
const urlOf = ({ headers, url }: IncomingMessage) => new URL(url ?? '/', `https://${headers.host}`);

export async function startChatRelay(options: ChatRelayOptions = {}) {
  const {
    certificate = createCertificate(),
    keys,
    commentEveryMs,
    timers = backgroundTimers,
    remember = true,
  } = options;
  // It opens no port of its own: `admit` hands it the sockets that pass. Its `clients` set is the
  // one list of open sockets, which sending, closing and counting all go through.
  const webSockets = new WebSocketServer({ noServer: true });
  const dials: URL[] = [];
  const requests: RelayRequest[] = [];
  const posted: { channel: string; text: string }[] = [];
  /** What the coming dials and requests will suffer, one each; a test may push more at any time. */
  const dialFaults: DialFault[] = [];
  const httpFaults: HttpFault[] = [];
  // Null means not live: `post` then delivers nothing and `greet` closes new sockets with 4404.
  // Sockets that are already open are not touched by a change.
  let roomId: string | null = 'room-1';

  const toAll = (act: (socket: WebSocket) => void) => webSockets.clients.forEach(act);
  const closeAll = (code: number) => toAll((socket) => socket.close(code));
  /** A text goes out as it is. */
  const send = (frame: string | object) =>
    toAll((socket) => socket.send(typeof frame === 'string' ? frame : JSON.stringify(frame)));

  // The returned object exposes this same `plan`, so a test that assigns `plan.tier = 'free'`
  // changes what the next request is told.
  const state: RelayState = {
    plan: { tier: 'pro', remaining: 1000, limit: 5 },
    // Serves both dials and HTTP requests. A given list must hold the exact key, so an empty list
    // lets nobody in; a missing `apiKey` counts as an empty one.
    knowsKey({ searchParams }) {
      const key = searchParams.get('apiKey') ?? '';
      return keys ? keys.includes(key) : key !== '';
    },
    openSockets: () => webSockets.clients.size,
    // The echo goes to every open socket under the channel's name, and its `messageUuid` is also
    // the returned id, so a client can match the HTTP answer with the comment it sees in the room.
    // The echo is sent first. With no socket open the post still counts as delivered.
    post(channel, text) {
      if (!roomId) return null;
      const echo = chatFrame(text, channel);
      posted.push({ channel, text });
      send(echo);
      return echo.data.messageUuid;
    },
  };

  // Runs once the WebSocket is open, so refusals are close codes and not HTTP statuses. The key is
  // checked before the room: a wrong key gets 4401 even when the channel is not live.
  function greet(socket: WebSocket, url: URL, fault?: DialFault): void {
    // Clients have nothing to say here, so any message from them closes the socket with 1003.
    // Without an error listener, a broken frame would throw in this process.
    socket.on('error', () => socket.terminate()).on('message', () => socket.close(1003));
    const channel = fault === 'other-channel' ? 'somebody.else' : url.searchParams.get('uniqueId');
    if (!state.knowsKey(url)) socket.close(4401);
    else if (!roomId) socket.close(4404);
    else if (fault !== 'no-room-info')
      socket.send(JSON.stringify({ event: 'roomInfo', roomId, uniqueId: `@${channel}` }));
  }

  // Every dial takes one fault from the queue, a malformed one too, so the faults have to be
  // queued in the order of the dials.
  function admit(upgrade: IncomingMessage, socket: Duplex, head: Buffer): void {
    // The raw socket has no other error listener yet, and a reset during the opening would
    // otherwise be an uncaught error.
    socket.on('error', () => socket.destroy());
    const url = urlOf(upgrade);
    if (remember) dials.push(url);
    const fault = dialFaults.shift();
    // The key only has to be present here. `/?uniqueId=a&apiKey=` is upgraded and then closed with
    // 4401 by `greet`, while `/?uniqueId=a` gets the 400.
    const wellFormed = url.pathname === '/' && url.searchParams.get('uniqueId') && url.searchParams.has('apiKey');
    // For 'hold-opening', `resume` discards what comes in. Unread data would keep 'end' from
    // firing, and the socket would stay after the client had hung up.
    if (!wellFormed) socket.end('HTTP/1.1 400 Bad Request\r\nContent-Length: 0\r\n\r\n');
    else if (fault === 'drop-opening') socket.destroy();
    else if (fault === 'hold-opening') socket.resume().on('end', () => socket.destroy());
    else webSockets.handleUpgrade(upgrade, socket, head, (opened) => greet(opened, url, fault));
  }

  // The fault is taken only after the whole body has arrived, so requests that overlap get theirs
  // in the order in which their bodies end. The request is noted before it is answered and can be
  // seen while the answer is held back.
  async function serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = '', headers } = incoming;
    const request = { method, url: urlOf(incoming), headers, body: await readText(incoming) };
    if (remember) requests.push(request);
    await serveRequest(request, response, state, httpFaults.shift());
  }

  let said = 0;
  // Without listeners nothing is counted, so the first client to arrive misses no comment.
  function sayNext(): void {
    if (webSockets.clients.size === 0) return;
    send({ event: 'like', data: { count: said } });
    // Both remainders use the same count, since `said++` comes last: at 20 it is comment 20 from
    // `viewer3`. After the last comment the list starts again.
    send(chatFrame(SALE_COMMENTS[said % SALE_COMMENTS.length]![0], `viewer${said++ % 17}`));
  }
  const talking = commentEveryMs ? timers.setRepeatingTimer(sayNext, commentEveryMs) : null;

  // Holds each TCP connection, including upgraded, held and idle ones, because `close` has to end
  // them itself.
  const connections = new Set<Duplex>();
  // A body that breaks off rejects `serve`; the catch then drops the connection and keeps the
  // rejection from going unhandled.
  const server = createServer(
    certificate,
    (incoming, response) => void serve(incoming, response).catch(() => response.destroy()),
  );
  server
    .on('upgrade', admit)
    .on('connection', (socket) => connections.add(socket.on('close', () => connections.delete(socket))));
  const port = await listenLocally(server);

  // The freeze is shallow: members cannot be replaced, but the fault queues can still be filled
  // and the plan changed.
  return Object.freeze({
    port,
    dials,
    requests,
    posted,
    dialFaults,
    httpFaults,
    plan: state.plan,
    // Counts plain HTTP connections as well, unlike the `openSockets` that the rate limits report.
    openConnections: () => connections.size,
    send,
    say: (...comment: Parameters<typeof chatFrame>) => send(chatFrame(...comment)),
    sayNext,
    closeAll,
    // Cuts the connections without a closing handshake, so clients see no close code from the
    // relay, as they do with `closeAll`.
    dropAll: () => toAll((socket) => socket.terminate()),
    /** The room that the next dial finds; null when the channel is not live. */
    setRoom: (id: string | null) => void (roomId = id),
    /** Only announces the end: the room stays listed until `setRoom`. */
    endStream(way: 'streamEnd' | 'control' | 'close' = 'streamEnd'): void {
      // 'close' sends no frame, only code 4005. Of the other two, 'control' alone carries data;
      // spreading `false` adds nothing.
      if (way === 'close') closeAll(4005);
      else send({ event: way, ...(way === 'control' && { data: { action: 3 } }) });
    },
    async close(): Promise<void> {
      timers.clearTimer(talking);
      // `server.close` waits for open connections, so one idle client would hold it up for as long
      // as it stayed.
      connections.forEach((socket) => socket.destroy());
      await new Promise((closed) => server.close(closed));
    },
  });
}

// Keeps one run connected to the seller's room: it confirms the room, reconnects, and waits for a stream to begin.
import type { WebSocket } from 'ws';
import type { Log } from '../../base/log.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { ChatConnectionState } from '../../shared/public-chat/public-chat-status.ts';
import { plainLine } from '../../shared/text.ts';
import type { Timer, Timers } from '../../shared/timers.ts';
import { asRecord } from '../../shared/values.ts';
import { FloodGuard, SECOND_MS } from './flood-guard.ts';
import { closeMeaning, LIVE_WAIT_WINDOW_MS, liveWaitDelayMs, RECONNECT_DELAYS_MS } from './reconnect-policy.ts';
import { bareChannel, VODIVEZI_WS_URL, withQuery } from './relay-addresses.ts';
import { MAX_FRAME_BYTES, readRelayFrame, type FrameRejection, type VodIveziChatEvent } from './relay-frames.ts';
import type { WebSocketClass } from './socket-class.ts';

export const ROOM_CONFIRM_TIMEOUT_MS = 15_000;
const STABLE_SOCKET_MS = 60_000;
/** Nothing else is ever sent, and a VPN may cut an idle line after 30 seconds. By then, a dead one should be noticed, too. */
const PING_INTERVAL_MS = 9000;
/** More than one, because a busy host may read an answer late. */
const MAX_UNANSWERED_PINGS = 2;
/** The library closes the line at a frame above its limit, and ours only drops the frame. */
const SOCKET_OPTIONS = { handshakeTimeout: 10_000, maxPayload: 128 * MAX_FRAME_BYTES, perMessageDeflate: false };

export interface RoomConnectionOptions {
  readonly WebSocketImpl: WebSocketClass;
  readonly timers: Timers;
  readonly now: () => number;
  readonly logger: Log;
  readonly getChannel: () => string;
  /** Asked before every attempt. A failure that says `retryable` counts as a lost line; any other one is final. */
  readonly authorize: () => Promise<{ readonly apiKey: string }>;
  /** `retryInMs` comes when the next attempt has been scheduled. */
  readonly goTo: (state: ChatConnectionState, error?: string, retryInMs?: number) => void;
  /** Also when a lost line has come back to the same room. */
  readonly onRoomEntered: (roomId: string) => void;
  readonly onLineLost: () => void;
  readonly onKeyRefused: (error: string) => void;
  /** Returns whether the comment is new. */
  readonly onComment: (comment: VodIveziChatEvent) => boolean;
  readonly onDropped: () => void;
}

/** One socket, and what ends with it. */
interface Line {
  readonly socket: WebSocket;
  readonly channel: string;
  readonly rejectedReasons: Set<FrameRejection>;
  readonly floodGuard: FloodGuard;
  /** Empty until confirmed. */
  roomId: string;
  openedAt?: number;
  /** NaN until the relay has answered one: not every server does. */
  unansweredPings: number;
  pingTimer?: Timer;
  roomTimer?: Timer;
  restTimer?: Timer;
}

export class RoomConnection {
  readonly #ports: RoomConnectionOptions;
  #line: Line | null = null;
  #closed = false;
  #reconnectTimer: Timer | null = null;
  #reconnectAttempt = 0;
  #exhausted = false;
  #networkLost = false;
  #liveWaitDeadline: number | null = null;
  #endedRoomId = '';

  constructor(options: RoomConnectionOptions) {
    this.#ports = options;
  }

  /** Resolves once the socket exists or its failure has been handled. Never fails. */
  async connect(): Promise<void> {
    if (this.#isOver()) return;
    const { getChannel, authorize, goTo } = this.#ports;
    const channel = getChannel();
    const access = await authorize().catch((error: unknown) => {
      if (this.#closed) return;
      if (asRecord(error).retryable === true) this.#reconnect();
      else goTo('error', plainLine(errorMessage(error), 240) || '公屏凭证不可用');
    });
    if (!access || this.#isOver()) return;
    goTo('connecting');
    try {
      const address = withQuery(VODIVEZI_WS_URL, { uniqueId: channel, apiKey: access.apiKey });
      this.#attach(new this.#ports.WebSocketImpl(address, SOCKET_OPTIONS), channel);
    } catch {
      // The library's error may quote the address, and with it the key.
      this.#reconnect();
    }
  }

  /** Whether another service answers. An outage of the seller's own network uses up the tries, and then gives them back. */
  noteNetwork(isUp: boolean): void {
    if (isUp !== this.#networkLost) return;
    this.#networkLost = !isUp;
    // The relay may need longer, for example behind a VPN.
    if (isUp) this.#reconnectAttempt = 0;
    if (!this.#exhausted) return;
    // An error would tell the seller to end the sale and start anew.
    if (!isUp) return this.#ports.goTo('reconnecting');
    this.#exhausted = false;
    void this.connect();
  }

  close(reason: string): void {
    this.#closed = true;
    const socket = this.#detach();
    this.#ports.timers.clearTimer(this.#reconnectTimer);
    // It would never read the answer to its close.
    if (socket?.isPaused) return socket.terminate();
    try {
      socket?.close(1000, plainLine(reason, 60));
    } catch {
      // A reason of more than 123 bytes is refused, and the socket would stay open.
      socket?.terminate();
    }
  }

  #attach(socket: WebSocket, channel: string): void {
    const line: Line = {
      socket,
      channel: bareChannel(channel).toLowerCase(),
      rejectedReasons: new Set(),
      floodGuard: new FloodGuard(this.#ports.now),
      roomId: '',
      unansweredPings: NaN,
    };
    this.#line = line;
    // The listeners stay on a retired socket: it still emits "error", which without one would end the host.
    const whileCurrent =
      <Value>(listener: (value: Value) => void) =>
      (value: Value) => {
        if (this.#line === line) listener(value);
      };
    socket.on(
      'open',
      whileCurrent<void>(() => this.#opened(line)),
    );
    socket.on(
      'message',
      whileCurrent((bytes: Buffer) => this.#received(line, bytes)),
    );
    for (const probe of ['ping', 'pong'] as const)
      socket.on(
        probe,
        whileCurrent((bytes: Buffer) => void this.#admits(line, bytes)),
      );
    socket.on('pong', () => (line.unansweredPings = 0));
    socket.on(
      'close',
      whileCurrent((code: number) => this.#closedByRelay(line, code)),
    );
    socket.on(
      'error',
      whileCurrent(() => {
        this.#ports.logger('public_chat.connection_error', { reason: 'transport-error' });
        this.#reconnect();
      }),
    );
  }

  #opened(line: Line): void {
    const { now, goTo, logger, timers } = this.#ports;
    line.openedAt = now();
    goTo('connecting');
    logger('public_chat.gateway_connected', { actualProviderConnection: false });
    line.pingTimer = timers.setRepeatingTimer(() => this.#ping(line), PING_INTERVAL_MS);
    this.#ping(line);
    line.roomTimer = timers.setTimer(() => {
      logger('public_chat.room_confirmation_timeout', { timeoutMs: ROOM_CONFIRM_TIMEOUT_MS });
      this.#reconnect();
    }, ROOM_CONFIRM_TIMEOUT_MS);
  }

  /** When a VPN changes its node, the line dies without a close, and would look like a quiet room. */
  #ping(line: Line): void {
    if (line.unansweredPings >= MAX_UNANSWERED_PINGS) return this.#reconnect();
    line.socket.ping('', undefined, () => line.unansweredPings++);
  }

  #received(line: Line, bytes: Buffer): void {
    // The answer to a ping may wait behind a crowd of gifts.
    line.unansweredPings &&= 0;
    if (this.#expireLiveWait()) return;
    if (!this.#admits(line, bytes)) return this.#drop(line);
    const frame = readRelayFrame(bytes);
    switch (frame.kind) {
      case 'room':
        if (line.roomId && !line.floodGuard.admitsEvent()) return this.#drop(line);
        return this.#confirmRoom(line, frame.roomId, frame.channel);
      case 'end':
        this.#ports.logger('public_chat.stream_ended', { event: frame.event });
        this.#rememberEnded(line);
        return this.#waitForLive();
      case 'chat':
        if (!line.roomId) return this.#reject(line, 'room-unconfirmed');
        if (!line.floodGuard.admitsEvent()) return this.#drop(line);
        if (!this.#ports.onComment(frame.comment)) line.floodGuard.noteRepeat();
        return;
      case 'rejection':
        return this.#reject(line, frame.reason);
    }
  }

  #admits(line: Line, bytes: Buffer): boolean {
    const { floodGuard, socket } = line;
    const admitted = floodGuard.admitsFrame(bytes);
    if (floodGuard.isSwamped && !socket.isPaused) {
      socket.pause();
      line.restTimer = this.#ports.timers.setTimer(() => socket.resume(), SECOND_MS);
    }
    return admitted;
  }

  #drop(line: Line): void {
    this.#ports.onDropped();
    this.#reject(line, 'flood');
  }

  #reject({ rejectedReasons }: Line, reason: FrameRejection): void {
    if (!rejectedReasons.has(reason)) this.#ports.logger('public_chat.frame_rejected', { reason });
    rejectedReasons.add(reason);
  }

  #confirmRoom(line: Line, roomId: string, channel: string): void {
    const { logger, timers, onRoomEntered, goTo } = this.#ports;
    if (!roomId || channel !== line.channel) {
      logger('public_chat.room_rejected', { reason: roomId ? 'channel-mismatch' : 'missing-room' });
      return this.#giveUp('公屏房间确认失败，请检查主播账号；语音翻译与平台直播继续');
    }
    if (roomId === this.#endedRoomId) {
      logger('public_chat.room_rejected', { reason: 'ended-room' });
      return this.#waitForLive();
    }
    if (roomId === line.roomId) return;
    timers.clearTimer(line.roomTimer);
    line.roomId = roomId;
    this.#liveWaitDeadline = null;
    onRoomEntered(roomId);
    goTo('connected');
    logger('public_chat.room_connected', { actualProviderConnection: true, deliveryConfirmed: false });
  }

  /** An end that comes before any room keeps the earlier one refused. */
  #rememberEnded({ roomId }: Line): void {
    if (roomId) this.#endedRoomId = roomId;
  }

  #closedByRelay(line: Line, code: number): void {
    const { logger } = this.#ports;
    logger('public_chat.connection_closed', { code, roomConfirmed: line.roomId !== '' });
    const meaning = closeMeaning(code);
    if (meaning === 'ended') this.#rememberEnded(line);
    if (meaning === 'lost') return this.#reconnect();
    if (meaning !== 'refused') return this.#waitForLive();
    const refusal = '公屏连接鉴权失败，请更新接口密钥或登录凭证';
    this.#ports.onKeyRefused(refusal);
    this.#giveUp(refusal);
    logger('public_chat.connection_rejected', { code });
  }

  #reconnect(): void {
    this.#detach()?.terminate();
    if (this.#expireLiveWait()) return;
    const delayMs = RECONNECT_DELAYS_MS[this.#reconnectAttempt];
    if (delayMs === undefined) {
      this.#exhausted = true;
      if (this.#networkLost) this.#ports.goTo('reconnecting');
      else this.#giveUp('公屏暂不可用，语音翻译与平台直播继续；本轮有限重连已结束');
      return this.#ports.logger('public_chat.reconnect_exhausted', { attempts: this.#reconnectAttempt });
    }
    this.#reconnectAttempt++;
    this.#schedule('reconnecting', '', delayMs);
  }

  #waitForLive(): void {
    this.#detach()?.terminate();
    const time = this.#ports.now();
    const deadline = (this.#liveWaitDeadline ??= time + LIVE_WAIT_WINDOW_MS);
    if (this.#expireLiveWait()) return;
    this.#schedule(
      'waiting',
      '直播间尚未开播或已结束，正在等待自动接入（最多 10 分钟）',
      liveWaitDelayMs(deadline, time),
    );
  }

  #schedule(state: ChatConnectionState, error: string, delayMs: number): void {
    this.#reconnectTimer = this.#ports.timers.setTimer(() => void this.connect(), delayMs);
    this.#ports.goTo(state, error, delayMs);
  }

  #isOver(): boolean {
    return this.#closed || this.#expireLiveWait();
  }

  /** Gives up, and returns true, when the wait for a stream has run out. */
  #expireLiveWait(): boolean {
    if (this.#liveWaitDeadline === null || this.#ports.now() < this.#liveWaitDeadline) return false;
    this.#giveUp('公屏等待开播已结束（10 分钟），本场尚未接入新直播间；语音翻译与平台直播继续');
    this.#ports.logger('public_chat.live_wait_exhausted', { windowMs: LIVE_WAIT_WINDOW_MS });
    return true;
  }

  #giveUp(error: string): void {
    this.#detach()?.terminate();
    this.#ports.goTo('error', error);
  }

  /** Gives up the line, and returns its socket for the caller to end. The socket's later events are ignored. */
  #detach(): WebSocket | undefined {
    const { now, timers, onLineLost } = this.#ports;
    const line = this.#line;
    this.#line = null;
    if (line?.openedAt !== undefined && now() - line.openedAt >= STABLE_SOCKET_MS) this.#reconnectAttempt = 0;
    timers.clearTimer(line?.pingTimer);
    timers.clearTimer(line?.roomTimer);
    timers.clearTimer(line?.restTimer);
    onLineLost();
    return line?.socket;
  }
}

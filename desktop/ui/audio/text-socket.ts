// A page's WebSocket as the audio classes see it, and the safe way to close one.

export const SOCKET_OPEN = 1;
export const SOCKET_CLOSED = 3;

export interface SocketClose {
  readonly code: number;
  readonly reason: string;
  readonly wasClean: boolean;
}

/** A page's `WebSocket` fits this type as it is. */
export interface TextSocket {
  readonly readyState: number;
  /** The bytes that were sent and have not left yet. */
  readonly bufferedAmount: number;
  send(text: string): void;
  close(code?: number, reason?: string): void;
  addEventListener(type: 'message', listener: (event: { readonly data: unknown }) => void): void;
  addEventListener(type: 'close', listener: (event: SocketClose) => void): void;
  addEventListener(type: 'open' | 'error', listener: () => void): void;
}

export type SocketFactory = (url: string) => TextSocket;

export const openWebSocket: SocketFactory = (url) => new WebSocket(url);

/** A browser accepts only code 1000 or 3000 to 4999 and a short reason. The socket is closed even if it refuses. */
export function closeSocket(socket: Pick<TextSocket, 'close'>, code?: number, reason?: string): void {
  try {
    socket.close(code, reason);
  } catch {
    socket.close();
  }
}

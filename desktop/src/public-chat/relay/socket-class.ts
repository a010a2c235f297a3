// The room connection makes its sockets with `new`, while the host's network hands out a function.
import type { WebSocket } from 'ws';
import type { Dial } from '../../base/network.ts';

export type WebSocketClass = new (...values: Parameters<Dial>) => WebSocket;

/** A plain function that returns an object can be called with `new`. */
export const socketClassOf = (dial: Dial) =>
  function DialedSocket(...values: Parameters<Dial>) {
    return dial(...values);
  } as unknown as WebSocketClass;

// The last step of every connection to the speech providers, the text models and the chat relay.
import { WebSocket, type ClientOptions } from 'ws';

export type Dial = (url: string, options: ClientOptions) => WebSocket;
export type Fetch = (url: string | URL, init?: RequestInit) => Promise<Response>;

/** It only connects: the address, the consent and the key have been checked by whoever calls it. */
export interface Network {
  readonly dial: Dial;
  readonly fetch: Fetch;
}

export const systemNetwork: Network = Object.freeze<Network>({
  dial: (url, options) => new WebSocket(url, options),
  fetch: (url, init) => fetch(url, init),
});

// The last step of every connection to the speech providers, the text models and the chat relay.
import { setDefaultResultOrder } from 'node:dns';
import net from 'node:net';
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

/** A VPN from abroad answers after 300 ms, and an uplink that the streaming software has filled after two seconds. */
const ADDRESS_TIMEOUT_MS = 2500;

/**
 * Gives every connection of this process more time. Node leaves an address after 250 ms for the next one, and never comes
 * back. Over a slow line it would end at an IPv6 address, which many a network announces and does not carry. So IPv4 comes
 * first, too.
 */
export function waitForSlowLines(): void {
  // An older Node has no such limit to change.
  net.setDefaultAutoSelectFamilyAttemptTimeout?.(ADDRESS_TIMEOUT_MS);
  setDefaultResultOrder('ipv4first');
}

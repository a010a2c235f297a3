// The host's `network` for development and tests. It changes where a TCP connection goes and nothing else: TLS runs under
// the official name, and the stand-ins' certificate is trusted for that one connection only.
import { connect } from 'node:tls';
import type { RequestInit as UndiciRequestInit } from 'undici';
import { systemNetwork, type Dial, type Fetch, type Network } from '../../desktop/src/base/network.ts';
import { asRecord } from '../../desktop/src/shared/values.ts';
import { standInFor, type StandInName } from './routes.ts';

const LOOPBACK = '127.0.0.1';

/** Plain data without a secret, so that it can be handed to a host in another process. */
export interface StandInAddresses {
  /** The stand-ins' certificate, as PEM. */
  readonly ca: string;
  readonly ports: Readonly<Record<StandInName, number>>;
  /** Where a slow line leads to the stand-in. */
  readonly lines?: Partial<Record<StandInName, string>>;
}

async function fetchFromPort(port: number, ca: string, url: URL, init?: RequestInit): Promise<Response> {
  // Node's own `fetch` refuses this package's agent. It is loaded late because most runs never need it.
  const { Agent, buildConnector, fetch } = await import('undici');
  const connector = buildConnector({ ca });
  const dispatcher = new Agent({
    // No kept connection: each request has an agent of its own.
    pipelining: 0,
    connect: (target, connected) =>
      connector({ ...target, hostname: LOOPBACK, port: String(port), servername: target.hostname }, connected),
  });
  // The package declares the standard's types a second time, and the compiler takes the two for different.
  return (await fetch(url, { ...(init as UndiciRequestInit), dispatcher })) as unknown as Response;
}

/** Leads what has an official host and a key that begins with "stand-in-"; all else goes to `ordinary` untouched. */
export function networkToStandIns({ ca, ports, lines }: StandInAddresses, ordinary = systemNetwork): Network {
  const dial: Dial = (address, options) => {
    const url = new URL(address);
    const name = standInFor(url, new Headers(options.headers));
    if (!name) return ordinary.dial(address, options);
    // The given `path` is the request's, and `connect` would take it for a local socket.
    const target = { host: LOOPBACK, port: ports[name], path: lines?.[name] };
    const createConnection = (tls: unknown) => connect({ ...asRecord(tls), ...target, servername: url.hostname, ca });
    return systemNetwork.dial(address, { ...options, createConnection });
  };

  const fetch: Fetch = async (address, init) => {
    const url = new URL(address);
    const name = standInFor(url, new Headers(init?.headers));
    return name ? fetchFromPort(ports[name], ca, url, init) : ordinary.fetch(address, init);
  };

  return Object.freeze({ dial, fetch });
}

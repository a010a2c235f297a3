// A page's socket as the gateway offers it to the platform route, after its own loopback and token checks.
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { EndpointPurpose, ProviderId } from '../shared/providers/provider-types.ts';

export interface OfferedUpgrade {
  readonly request: IncomingMessage;
  readonly socket: Duplex;
  readonly head: Buffer;
  readonly url: URL;
  readonly provider: ProviderId;
  readonly component: EndpointPurpose;
}

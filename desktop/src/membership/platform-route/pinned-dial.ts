// Dialling the provider so that the platform's token reaches only a server that shows one of the pinned keys.
import { createHash, X509Certificate } from 'node:crypto';
import { checkServerIdentity, type ConnectionOptions } from 'node:tls';
import type { ClientOptions } from 'ws';
import type { Dial } from '../../base/network.ts';
import { codedError } from '../../shared/errors.ts';

function pinOf(certificate: Buffer): string {
  const publicKey = new X509Certificate(certificate).publicKey.export({ type: 'spki', format: 'der' });
  return createHash('sha256').update(publicKey).digest('base64');
}

/** The ordinary check, then the pin. Both end the handshake before any header is sent. */
export function pinned(dial: Dial, pins: readonly string[]): Dial {
  const tls: ConnectionOptions = {
    rejectUnauthorized: true,
    checkServerIdentity: (host, certificate) =>
      checkServerIdentity(host, certificate) ??
      (pins.includes(pinOf(certificate.raw)) ? undefined : codedError('DIRECT_PIN_MISMATCH')),
  };
  // `ws` hands these to `tls.connect`, though its types describe the check in another form.
  return (address, options) => dial(address, { ...options, ...(tls as ClientOptions) });
}

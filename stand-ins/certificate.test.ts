/*
 * Checks the self-made certificates over real TLS connections on the loopback address. Trust is
 * set for the whole process and not taken back, so the order matters: the refusal of an untrusted
 * certificate has to be tested before trust is granted.
 */
import assert from 'node:assert/strict';
import { createHash, X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import { test } from 'node:test';
import { connect, createServer } from 'node:tls';
import { listenLocally } from '../desktop/src/base/listen-locally.ts';
import { createCertificate, trustCertificate, type Certificate } from './certificate.ts';

/** The public key that a server with this certificate shows to a client that checks it under `servername`. */
async function shownKey(certificate: Certificate, servername?: string): Promise<Buffer> {
  const server = createServer(certificate, (socket) => socket.end());
  const port = await listenLocally(server);
  // Without a servername, Node checks the certificate against the host, here 127.0.0.1.
  const socket = connect({ host: '127.0.0.1', port, servername });
  try {
    await once(socket, 'secureConnect');
    return new X509Certificate(socket.getPeerCertificate().raw).publicKey.export({ type: 'spki', format: 'der' });
  } finally {
    // Both ends are closed after a refused handshake as well, so no open server keeps the process
    // alive.
    socket.end();
    server.close();
  }
}

test('a certificate counts once it is trusted, for its own names only, and beside others', async () => {
  const [first, second] = [createCertificate(['provider.example']), createCertificate()];
  await assert.rejects(shownKey(first), { code: 'DEPTH_ZERO_SELF_SIGNED_CERT' });
  trustCertificate(first);
  trustCertificate(second);
  for (const host of [undefined, 'localhost', 'provider.example']) {
    const key = await shownKey(first, host);
    assert.equal(createHash('sha256').update(key).digest('base64'), first.pin);
  }
  // This certificate is trusted by now, so the refusal comes from the name alone.
  await assert.rejects(shownKey(second, 'provider.example'), { code: 'ERR_TLS_CERT_ALTNAME_INVALID' });
});

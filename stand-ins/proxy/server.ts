// The stand-in of an enterprise proxy: plain HTTP on the loopback address, in front of its own Qwen stand-in.
// It demands no token, and adds its own key and model to each socket. Like that stand-in, it does not translate.
import { createServer, type IncomingMessage } from 'node:http';
import { pipeline, type Duplex } from 'node:stream';
import { connect } from 'node:tls';
import { listenLocally } from '../../desktop/src/base/listen-locally.ts';
import { startQwen } from '../speech/qwen/qwen.ts';
import type { StandInOptions } from '../speech/server.ts';

/** Older than 3.8, so that growing texts come as ".text" events. */
const MODEL = 'qwen3.5-livetranslate-flash-realtime';
const KEY = 'key-of-the-proxy-stand-in';

export interface ProxyOptions extends Pick<StandInOptions, 'faults' | 'timeScale'> {
  /** What the status reply says of Qwen. Default: true. */
  readonly qwenConfigured?: boolean;
}

export async function startProxy({ qwenConfigured = true, ...speechOptions }: ProxyOptions = {}) {
  const qwen = await startQwen({ ...speechOptions, keys: [KEY] });
  const status = { build: 'stand-in', qwen: { configured: qwenConfigured }, volcengine: { configured: false } };

  /** Passes the handshake on and then only bytes, so every fault of the speech stand-in reaches the client as it is. */
  function joinToQwen({ url, headers }: IncomingMessage, client: Duplex): void {
    if (url !== '/api/realtime/qwen?target=en') return void client.destroy();
    const upstream = connect({ host: '127.0.0.1', port: qwen.port, ca: qwen.certificate.cert });
    const lines = Object.entries({ ...headers, authorization: `Bearer ${KEY}` }).map((header) => header.join(': '));
    upstream.write([`GET ${new URL(qwen.url).pathname}?model=${MODEL} HTTP/1.1`, ...lines, '', ''].join('\r\n'));
    // A failure on either side closes both, which is all that a proxy can do about it.
    pipeline(client, upstream, client, () => {});
  }

  const server = createServer(({ url }, response) => {
    if (url !== '/api/providers/status') return void response.writeHead(404).end();
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(status));
  });
  server.on('upgrade', joinToQwen);
  const port = await listenLocally(server);

  async function close(): Promise<void> {
    await qwen.close();
    server.close().closeAllConnections();
  }

  return Object.freeze({ url: `http://127.0.0.1:${port}`, qwen, close });
}

// Starts every stand-in that has an official address, on free ports and behind one certificate for those addresses.
import { recordOf } from '../../desktop/src/shared/values.ts';
import { createCertificate } from '../certificate.ts';
import { startChatRelay, type ChatRelayOptions } from '../chat-relay/server.ts';
import { startQwen } from '../speech/qwen/qwen.ts';
import type { StandInOptions } from '../speech/server.ts';
import { startSeedTts } from '../speech/volcengine/seed-tts.ts';
import { startVolcengineAst } from '../speech/volcengine/volcengine-ast.ts';
import { startTextStandIn, type TextStandInOptions } from '../text/server.ts';
import { networkToStandIns, type StandInAddresses } from './network-to-stand-ins.ts';
import { OFFICIAL_HOSTS, STAND_IN_NAMES } from './routes.ts';
import { startSlowLine } from './slow-line.ts';

/**
 * The speech servers share one set of options, and every field may be left out. No group takes a
 * certificate, because `startStandIns` makes the one that all five servers present.
 */
export interface StandInsOptions {
  /** In bytes a second: speech then goes up slow lines, which can be cut. */
  readonly uplink?: number;
  readonly speech?: Omit<StandInOptions, 'certificate' | 'port'>;
  readonly text?: Omit<TextStandInOptions, 'certificate' | 'port'>;
  readonly chatRelay?: Omit<ChatRelayOptions, 'certificate'>;
}

export async function startStandIns({ uplink, speech, text, chatRelay }: StandInsOptions = {}) {
  const certificate = createCertificate(OFFICIAL_HOSTS);
  // Each server starts once the one before it is up. `certificate` stands after the spread, so the
  // shared one also wins over one that slips in with the options. The keys matter: `addresses`
  // looks the ports up here by the names in `STAND_IN_NAMES`.
  const servers = {
    qwen: await startQwen({ ...speech, certificate }),
    volcengineAst: await startVolcengineAst({ ...speech, certificate }),
    seedTts: await startSeedTts({ ...speech, certificate }),
    text: await startTextStandIn({ ...text, certificate }),
    chatRelay: await startChatRelay({ ...chatRelay, certificate }),
  };
  // Each speech server gets a line of its own, so they don't compete for the rate: with an
  // `uplink` of 32000, each can carry 32000 bytes up in a second. Text and chat relay have no
  // line.
  const lines =
    uplink === undefined
      ? undefined
      : {
          qwen: await startSlowLine(servers.qwen.port, uplink),
          volcengineAst: await startSlowLine(servers.volcengineAst.port, uplink),
          seedTts: await startSlowLine(servers.seedTts.port, uplink),
        };
  const addresses: StandInAddresses = {
    ca: certificate.cert,
    ports: recordOf(STAND_IN_NAMES, (name) => servers[name].port),
    lines: lines && { qwen: lines.qwen.path, volcengineAst: lines.volcengineAst.path, seedTts: lines.seedTts.path },
  };
  // A line cuts its connections before it waits for its own end. Without an uplink, `?? {}` leaves
  // just the servers to close.
  async function close(): Promise<void> {
    await Promise.all([...Object.values(servers), ...Object.values(lines ?? {})].map((server) => server.close()));
  }
  return Object.freeze({ ...servers, lines, certificate, addresses, network: networkToStandIns(addresses), close });
}

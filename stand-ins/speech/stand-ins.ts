// All speech stand-ins at once, behind one certificate.
import { createCertificate } from '../certificate.ts';
import { startQwen } from './qwen/qwen.ts';
import type { StandInOptions } from './server.ts';
import { startSeedTts } from './volcengine/seed-tts.ts';
import { startVolcengineAst } from './volcengine/volcengine-ast.ts';

/** A given `port` is Qwen's; the other two take the next ones. */
export async function startSpeechStandIns(options: StandInOptions = {}) {
  const { certificate = createCertificate(), port } = options;
  const optionsOf = (offset: number) => ({ ...options, certificate, port: port && port + offset });
  const servers = await Promise.all([
    startQwen(optionsOf(0)),
    startVolcengineAst(optionsOf(1)),
    startSeedTts(optionsOf(2)),
  ]);
  const [qwen, volcengineAst, seedTts] = servers;
  const close = () => Promise.all(servers.map((server) => server.close()));
  return Object.freeze({ qwen, volcengineAst, seedTts, certificate, close });
}

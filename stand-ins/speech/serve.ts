// `npm run stand-ins [-- SCRIPT.json]`: starts the speech and text stand-ins and tells how to reach them, until Ctrl+C.
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { errorCode, errorMessage } from '../../desktop/src/shared/errors.ts';
import { startTextStandIn } from '../text/server.ts';
import { loadScript, SALE_SCRIPT_FILE } from './script.ts';
import { startSpeechStandIns } from './stand-ins.ts';

/** Fixed, so that a client finds them again after a restart. */
const FIRST_PORT = 18410;
/**
 * Relative to this module, not to the directory from which the command is run.
 */
const certificateFile = join(import.meta.dirname, '../../.local/speech-stand-ins.pem');

async function serve(scriptFile = SALE_SCRIPT_FILE): Promise<void> {
  const standIns = await startSpeechStandIns({ port: FIRST_PORT, script: loadScript(scriptFile), remember: false });
  const text = await startTextStandIn({ port: FIRST_PORT + 3, certificate: standIns.certificate, remember: false });
  mkdirSync(dirname(certificateFile), { recursive: true });
  // Replaces the file of an earlier start, and holds the certificate alone, without its key.
  writeFileSync(certificateFile, standIns.certificate.cert);
  console.log(`The speech stand-ins are running. They do not translate: they answer every utterance with the next
sentence of ${scriptFile}.

  Qwen translation and TTS   ${standIns.qwen.url}
  Volcengine translation     ${standIns.volcengineAst.url}
  Seed TTS                   ${standIns.seedTts.url}
  Text models                ${text.url}
  Certificate                ${certificateFile}
  Public-key pin             ${standIns.certificate.pin}

A client must trust that certificate, which is new at every start. Any API key will do. The application needs none of this:
\`npm start\` has stand-ins of its own. Ctrl+C ends these.`);
}

// `serve` returns once everything listens, and the open servers keep the process alive. The catch
// therefore covers the start, including an unreadable script.
try {
  await serve(process.argv[2]);
} catch (error) {
  const inUse = `The ports ${FIRST_PORT} to ${FIRST_PORT + 3} are in use: end the stand-ins that are already running.`;
  console.error(errorCode(error) === 'EADDRINUSE' ? inUse : `The stand-ins could not start: ${errorMessage(error)}`);
  // Needed because servers that did start before the failure would otherwise keep the process
  // running.
  process.exit(1);
}

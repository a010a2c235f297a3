// What a session in a test's page connects to: the real gateway, and stand-ins that say the given sentences.
import { certificate, customEndpoints, gatewayFor } from '../../desktop/src/providers/gateway/testing/rig.ts';
import type { Fault } from '../../stand-ins/speech/faults.ts';
import { saleScript, type Sentence } from '../../stand-ins/speech/script.ts';
import { startSpeechStandIns } from '../../stand-ins/speech/stand-ins.ts';

export async function startStage(sentences: readonly Sentence[] = saleScript().sentences, faults?: readonly Fault[]) {
  const standIns = await startSpeechStandIns({ certificate, script: { ...saleScript(), sentences }, faults });
  const gateway = gatewayFor({
    qwen: customEndpoints(standIns.qwen.url),
    volcengine: customEndpoints(standIns.volcengineAst.url, standIns.seedTts.url),
  });
  return {
    standIns,
    gateway: await gateway.start(),
    async [Symbol.asyncDispose]() {
      await gateway.close();
      await standIns.close();
    },
  };
}

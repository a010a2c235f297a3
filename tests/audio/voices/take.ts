// Records either voice from the virtual cable, using the real gateway and stand-ins that say the given sentences.
import { until } from '../../../desktop/src/base/testing/until.ts';
import {
  certificate,
  customEndpoints,
  gatewayFor,
  pageUrl,
} from '../../../desktop/src/providers/gateway/testing/rig.ts';
import type { Fault } from '../../../stand-ins/speech/faults.ts';
import { saleScript, type Sentence } from '../../../stand-ins/speech/script.ts';
import { startSpeechStandIns } from '../../../stand-ins/speech/stand-ins.ts';
import { durationMs } from '../../../stand-ins/wav.ts';
import type { VirtualAudio } from '../../harness/virtual-audio.ts';

/** Longer than the delay between the audio graph and the recorder. */
const TAIL_MS = 700;

export interface Take {
  /** The path of the gateway's socket. */
  readonly path: string;
  readonly sentences: readonly Sentence[];
  readonly faults?: readonly Fault[];
}

/** Records the cable while `play` has a page speak through the socket at `url`. */
export async function recordTake<Played extends object>(
  audio: VirtualAudio,
  { path, sentences, faults }: Take,
  play: (url: string) => Promise<Played>,
) {
  await using started = new AsyncDisposableStack();
  const standIns = await startSpeechStandIns({ certificate, script: { ...saleScript(), sentences }, faults });
  started.defer(async () => {
    await standIns.close();
  });
  const gateway = gatewayFor({
    qwen: customEndpoints(standIns.qwen.url),
    volcengine: customEndpoints(standIns.volcengineAst.url, standIns.seedTts.url),
  });
  started.defer(gateway.close);
  const url = pageUrl(await gateway.start(), path);

  const recorder = await audio.recordCable(48_000);
  const played = await play(url);
  const endMs = durationMs(recorder.sound()) + TAIL_MS;
  await until(() => durationMs(recorder.sound()) >= endMs);
  return { ...played, recording: await recorder.stop() };
}

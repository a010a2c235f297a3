// The final counters of a session.
import type { AudioUpload } from '../connection/audio-upload.ts';
import type { FirstLatencies } from '../diagnostics/first-latencies.ts';
import type { ReportFields } from '../events/event-row.ts';
import type { InputAnalysis } from '../input/input-analysis.ts';
import { qualityFigures } from '../input/input-reports.ts';
import type { MicrophoneInput } from '../input/microphone-input.ts';
import type { SubtitleOutput } from '../output/subtitle-output.ts';
import type { ProviderVoice } from '../output/voices/provider-voice.ts';
import type { MessageRouter } from '../sentences/message-router.ts';
import type { SessionContext } from '../session-context.ts';

export interface ReportedParts {
  readonly ctx: SessionContext;
  readonly analysis: InputAnalysis;
  readonly latencies: FirstLatencies;
  readonly microphone: MicrophoneInput;
  readonly providerVoice: ProviderVoice;
  readonly router: MessageRouter;
  readonly subtitles: SubtitleOutput;
  readonly upload: AudioUpload;
}

/**
 * Known only to the stop itself. The chunk counts are 0 when the microphone left no tail.
 */
export interface StopFacts {
  readonly reason: string;
  readonly discarded: boolean;
  readonly sealedInputGeneration: number;
  readonly flushedInputChunks: number;
  readonly failedInputTailChunks: number;
}

/**
 * `discarded` is taken out of the facts and shows only as the `stopLifecycle` text. The other
 * facts enter the report under their own names.
 */
export function stopReport(parts: ReportedParts, { discarded, ...facts }: StopFacts): ReportFields {
  const { qwenOwnVoice, splitTtsEnabled } = parts.ctx;
  const { quality } = parts.analysis;
  const voice = parts.providerVoice.counters;
  // Packets neither scheduled nor dropped. With 10 received, 7 scheduled and 2 dropped it is 1,
  // and 0 means that the counters agree.
  const unaccountedChunks =
    voice.integratedAudioChunksReceived - voice.integratedAudioChunksScheduled - voice.integratedAudioChunksDropped;
  // Puts the figures under a common prefix, so that a figure called `peak` would become
  // `inputQualityPeak` and not clash with the plain counters.
  const qualityFields = Object.entries(qualityFigures(quality)).map(
    ([name, figure]) => [`inputQuality${name.charAt(0).toUpperCase()}${name.slice(1)}`, figure] as const,
  );
  // In this literal a later spread replaces an earlier key of the same name without notice, so a
  // new counter needs a name that no other part uses. The quality level is given only once the
  // analysis is ready.
  return {
    ...facts,
    processedInputTailChunks: facts.flushedInputChunks - facts.failedInputTailChunks,
    stopLifecycle: discarded ? 'single-flight-seal-then-discard' : 'single-flight-seal-then-drain',
    splitTts: splitTtsEnabled,
    nativePresentation: parts.subtitles.metrics.snapshot(),
    ...parts.router.counters,
    ...parts.latencies.figures,
    ...parts.upload.counters,
    ...parts.microphone.lateInput,
    inputQualityLevel: quality.ready ? quality.level : 'insufficient-evidence',
    ...Object.fromEntries(qualityFields),
    ...voice,
    // Qwen's packets are cut anew for playback, so their number cannot be compared.
    integratedAudioChunkConservationDelta: qwenOwnVoice ? null : unaccountedChunks,
    integratedAudioScheduleSemantics: qwenOwnVoice
      ? 'pitch-preserved-playback-buffers'
      : 'provider-packet-playback-buffers',
  };
}

// The final counters of a session.
import { qualityFigures } from '../input/input-reports.ts';
import type { Parts } from '../session-parts.ts';

export type ReportedParts = Parts<
  'analysis' | 'latencies' | 'microphone' | 'providerVoice' | 'router' | 'subtitles' | 'upload'
>;

export interface StopFacts {
  readonly reason: string;
  readonly discarded: boolean;
  readonly sealedInputGeneration: number;
  readonly flushedInputChunks: number;
  readonly failedInputTailChunks: number;
}

export type StopReport = Readonly<Record<string, unknown>>;

export function stopReport(parts: ReportedParts, { discarded, ...facts }: StopFacts): StopReport {
  const { qwenOwnVoice, splitTtsEnabled } = parts.ctx;
  const { quality } = parts.analysis;
  const voice = parts.providerVoice.counters;
  const unaccountedChunks =
    voice.integratedAudioChunksReceived - voice.integratedAudioChunksScheduled - voice.integratedAudioChunksDropped;
  const qualityFields = Object.entries(qualityFigures(quality)).map(
    ([name, figure]) => [`inputQuality${name.charAt(0).toUpperCase()}${name.slice(1)}`, figure] as const,
  );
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

// Plays one chunk of speech at an exact time of the audio graph. The caller chooses the time.
import { pcm16ToFloat } from '../pcm16.ts';
import type { AudioGraph, AudioStage, PcmSource } from './audio-graph.ts';

/** A drain waits this much longer than its audio lasts, then gives up: the graph may have stopped running. */
export const DRAIN_GRACE_MS = 1000;

export interface PcmPlayback {
  readonly graph: AudioGraph;
  readonly destination: AudioStage;
  readonly samples: Int16Array;
  readonly sampleRate: number;
  /** In seconds of the graph's clock. */
  readonly startAt: number;
  /** Called once, in a later turn, when the chunk has played out or was stopped. */
  readonly onEnded: (chunk: ScheduledChunk) => void;
}

export interface ScheduledChunk {
  readonly startAt: number;
  readonly endAt: number;
  readonly durationMs: number;
  /** Silences the chunk at once. Safe at any time, also twice. */
  stop(): void;
}

/** Returns null when the graph refuses the chunk, and then leaves no node connected. */
export function schedulePcm(playback: PcmPlayback): ScheduledChunk | null {
  const { samples, sampleRate, onEnded } = playback;
  const started = startSource(playback);
  if (!started) return null;
  const { source, startAt, endAt } = started;
  const chunk: ScheduledChunk = {
    startAt,
    endAt,
    durationMs: (samples.length * 1000) / sampleRate,
    stop: () => source.stop(),
  };
  source.addEventListener('ended', () => {
    source.disconnect();
    onEnded(chunk);
  });
  return chunk;
}

function startSource({ graph, destination, samples, sampleRate, startAt: wantedAt }: PcmPlayback) {
  let source: PcmSource | undefined;
  try {
    const buffer = graph.createBuffer(1, samples.length, sampleRate);
    pcm16ToFloat(samples, buffer.getChannelData(0));
    source = graph.createBufferSource();
    source.buffer = buffer;
    source.connect(destination);
    source.start(wantedAt);
    // On a busy page that moment may have passed. The chunk then ends later, and the next one has to wait for it. Read the
    // clock only now: a page that is held up between that and the start would cut off the chunk's end.
    const startAt = Math.max(wantedAt, graph.currentTime);
    const endAt = startAt + samples.length / sampleRate;
    // At 44.1 kHz it can otherwise last one sample too long, which is added to the next chunk's first: a click.
    source.stop(endAt);
    return { source, startAt, endAt };
  } catch {
    // Why the graph refused makes no difference to what a player does next.
    source?.disconnect();
    return null;
  }
}

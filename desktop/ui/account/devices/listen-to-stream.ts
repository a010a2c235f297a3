// Lets a meter or a test look at a microphone's sound.
import { releaseStream } from '../../audio/microphone/microphone-capture.ts';
import type { AudioSink } from '../../audio/playback/audio-graph.ts';
import { whenEnded } from '../../dom/lifetime.ts';

/**
 * On the system's default output, the graph would hear nothing as long as another program holds that device, or its driver
 * hangs. TypeScript does not know the option yet.
 */
const WITHOUT_OUTPUT: AudioContextOptions & { readonly sinkId: AudioSink } = { sinkId: { type: 'none' } };

/** The stream and its graph are released when `signal` ends. */
export function listenToStream(stream: MediaStream, signal: AbortSignal): AnalyserNode {
  const graph = new AudioContext(WITHOUT_OUTPUT);
  const analyser = new AnalyserNode(graph, { smoothingTimeConstant: 0 });
  graph.createMediaStreamSource(stream).connect(analyser);
  whenEnded(signal, () => {
    releaseStream(stream);
    void graph.close();
  });
  return analyser;
}

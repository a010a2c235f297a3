// Lets a meter or a test look at a microphone's sound.
import { releaseStream } from '../../audio/microphone/microphone-capture.ts';
import { whenEnded } from '../../dom/lifetime.ts';

/** The stream and its graph are released when `signal` ends. */
export function listenToStream(stream: MediaStream, signal: AbortSignal): AnalyserNode {
  const graph = new AudioContext();
  const analyser = new AnalyserNode(graph, { smoothingTimeConstant: 0 });
  graph.createMediaStreamSource(stream).connect(analyser);
  whenEnded(signal, () => {
    releaseStream(stream);
    void graph.close();
  });
  return analyser;
}

// Lets a meter or a test look at a microphone's sound.
import { whenEnded } from '../../dom/lifetime.ts';

export function releaseStream(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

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

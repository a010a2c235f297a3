// Opens and closes a graph's output device.
import type { AudioGraph, AudioSink } from './audio-graph.ts';

/** What each graph's device answers. Closing a graph before that crashes the page. */
const openings = new WeakMap<AudioGraph, Promise<void>>();

/** Returns nothing where the platform cannot choose the device. */
export function openOutputDevice(graph: AudioGraph, sink: AudioSink): Promise<void> | undefined {
  const opening = graph.setSinkId?.(sink);
  if (opening) openings.set(graph, opening);
  return opening;
}

/** Resolves when the graph is closed. That can take for ever, as a device that is just going away may never answer. */
export function closeGraph(graph: AudioGraph): Promise<void> {
  // A graph that cannot be closed is closed already.
  const close = () => graph.close().catch(() => {});
  const opening = openings.get(graph);
  return opening ? opening.then(close, close) : close();
}

// The audio graph that the players use. One of the browser's graphs whose device is lost may never run again, so this one
// can move to another: all that was scheduled plays on there, from where it was.
import type { AudioGraph, AudioStage, GainStage, LiveAudioGraph, PcmBuffer, PcmSource } from './audio-graph.ts';

type CreateNode = (graph: LiveAudioGraph) => AudioStage;

interface Connection {
  readonly createNode: CreateNode;
  readonly target: AudioStage;
  node: AudioStage;
}

export class MovableGraph implements AudioGraph {
  /** Stands for the destination of the graph that is in use. */
  readonly destination: AudioStage = { connect() {}, disconnect() {} };
  readonly #onInterrupted: () => void;
  readonly #connections = new Map<AudioStage, Connection>();
  #graph: LiveAudioGraph;
  /** How far our clock is ahead of that graph's. */
  #clockLead = 0;

  /** `onInterrupted` is called when the graph in use stops running, and also when it is closed. */
  constructor(graph: LiveAudioGraph, onInterrupted: () => void) {
    this.#graph = graph;
    this.#onInterrupted = onInterrupted;
    this.#watch(graph);
  }

  get currentTime(): number {
    return this.#graph.currentTime + this.#clockLead;
  }

  get state(): AudioContextState {
    return this.#graph.state;
  }

  get outputLatency(): number {
    return this.#graph.outputLatency ?? 0;
  }

  /** All that was scheduled waits for the next move. */
  suspend(): void {
    // One whose device is gone may stand still already.
    this.#graph.suspend().catch(() => {});
  }

  /** Closes the graph that was in use. */
  moveTo(graph: LiveAudioGraph): void {
    const previous = this.#graph;
    this.#clockLead += previous.currentTime - graph.currentTime;
    this.#graph = graph;
    const connections = [...this.#connections.values()];
    for (const connection of connections) {
      connection.node.disconnect();
      connection.node = connection.createNode(graph);
    }
    for (const connection of connections) this.#connectNode(connection);
    this.#watch(graph);
    // A graph that cannot be closed is closed already.
    previous.close().catch(() => {});
  }

  /** A stage of any kind. Its node is made when it is connected, and again for each move. */
  createStage(createNode: CreateNode): AudioStage {
    const stage: AudioStage = {
      connect: (target) => {
        const connection = { createNode, target, node: createNode(this.#graph) };
        this.#connections.set(stage, connection);
        this.#connectNode(connection);
      },
      disconnect: () => {
        this.#connections.get(stage)?.node.disconnect();
        this.#connections.delete(stage);
      },
    };
    return stage;
  }

  createGain(): GainStage {
    const gain = { value: 1 };
    const stage = this.createStage((graph) => {
      const node = graph.createGain();
      node.gain.value = gain.value;
      return node;
    });
    return Object.assign(stage, { gain });
  }

  createBuffer(channels: number, length: number, sampleRate: number): PcmBuffer {
    return this.#graph.createBuffer(channels, length, sampleRate);
  }

  createBufferSource(): PcmSource {
    let node: PcmSource | undefined;
    let startAt: number | null = null;
    let stopAt = Infinity;
    let onEnded = () => {};
    const stage = this.createStage((graph) => {
      const created = graph.createBufferSource();
      node = created;
      created.buffer = source.buffer;
      created.addEventListener('ended', () => created === node && onEnded());
      if (startAt === null) return created;
      // It was moved.
      const playedSeconds = Math.max(0, this.currentTime - startAt);
      created.start(startAt + playedSeconds - this.#clockLead, playedSeconds);
      if (stopAt < Infinity) created.stop(Math.max(0, stopAt - this.#clockLead));
      return created;
    });
    const source: PcmSource = Object.assign(stage, {
      buffer: null,
      start: (when: number) => {
        startAt = when;
        node?.start(when - this.#clockLead);
      },
      stop: (when = 0) => {
        stopAt = when;
        node?.stop(Math.max(0, when - this.#clockLead));
      },
      addEventListener: (_type: 'ended', listener: () => void) => void (onEnded = listener),
    });
    return source;
  }

  close(): Promise<void> {
    return this.#graph.close();
  }

  #connectNode({ node, target }: Connection): void {
    const targetNode = target === this.destination ? this.#graph.destination : this.#connections.get(target)?.node;
    if (targetNode) node.connect(targetNode);
  }

  #watch(graph: LiveAudioGraph): void {
    graph.addEventListener('statechange', () => {
      if (graph === this.#graph && graph.state !== 'running') this.#onInterrupted();
    });
  }
}

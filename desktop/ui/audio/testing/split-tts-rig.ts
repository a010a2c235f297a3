// A separate-voice player on a fake graph, with the test as its voice server.
import { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import type { SplitTtsCallbacks, SplitTtsPlayerConfig } from '../split-tts/player-options.ts';
import { SplitTtsPlayer } from '../split-tts/split-tts-player.ts';
import { CallbackRecord } from './callback-record.ts';
import { FakeAudioGraph } from './fake-audio-graph.ts';
import { ScriptedSocket } from './scripted-socket.ts';
import { audio, audioDone, created, done, handshake } from './tts-frames.ts';

export const cuesOf = (...texts: string[]) => texts.map((text) => ({ text }));

export class SplitTtsRig extends CallbackRecord<SplitTtsCallbacks> {
  readonly clock = new ManualClock();
  readonly graph = new FakeAudioGraph(this.clock);
  readonly sockets: ScriptedSocket[] = [];
  readonly player: SplitTtsPlayer;
  /** Every change of the subtitle, with its time. */
  readonly subtitles: [atMs: number, text: string][] = [];
  #responses = 0;

  constructor(config: SplitTtsPlayerConfig = {}, callbacks: Partial<SplitTtsCallbacks> = {}) {
    super();
    const recording = this.recording({
      ...callbacks,
      onSubtitle: (text, item) => {
        this.subtitles.push([Math.round(this.clock.now()), text]);
        callbacks.onSubtitle?.(text, item);
      },
    });
    this.player = new SplitTtsPlayer(recording, {
      voice: 'Cherry',
      languageType: 'English',
      speechRate: 1,
      createAudioContext: () => this.graph,
      socketFactory: () => this.sockets[this.sockets.push(new ScriptedSocket()) - 1]!,
      timers: this.clock,
      now: this.clock.now,
      ...config,
    });
  }

  get socket(): ScriptedSocket {
    return this.sockets.at(-1)!;
  }

  /** The texts that the server was asked to speak. */
  get requested(): unknown[] {
    return this.sockets.flatMap(({ sent }) => sent.flatMap(({ text }) => text ?? []));
  }

  get shown(): string[] {
    return this.subtitles.map(([, text]) => text).filter(Boolean);
  }

  get snapshot() {
    return this.told('onSnapshot').at(-1)!;
  }

  async connect(): Promise<this> {
    const connected = this.player.connect('ws://127.0.0.1/api/tts/qwen');
    await this.clock.advance(0);
    this.socket.receive(...handshake);
    await connected;
    return this;
  }

  /** Starts the response to the running request, with one delta of each length. */
  begin(...durationsMs: number[]): void {
    this.socket.receive(created(`r${++this.#responses}`));
    this.more(...durationsMs);
  }

  /** The samples of the n-th response all have the value n. */
  more(...durationsMs: number[]): void {
    this.socket.receive(...durationsMs.map((ms) => audio(`r${this.#responses}`, ms, this.#responses)));
  }

  end(): void {
    this.socket.receive(audioDone(`r${this.#responses}`), done(`r${this.#responses}`));
  }

  /** Answers as many requests in full as it is given lengths. */
  answer(...durationsMs: number[]): void {
    for (const durationMs of durationsMs) {
      this.begin(durationMs);
      this.end();
    }
  }

  /** Each chunk on the graph: which response it is of, and from when to when it plays, in ms. */
  get played(): number[][] {
    const heard = this.graph.sources.filter((source) => !source.stopped);
    return heard.map(({ samples, startAt, endAt }) => [
      samples[0]!,
      ...[startAt, endAt].map((s) => Math.round(s * 1000)),
    ]);
  }
}

export const connectedRig = (...settings: ConstructorParameters<typeof SplitTtsRig>) =>
  new SplitTtsRig(...settings).connect();

// A separate-voice player on a fake graph, with the test as its voice server.
import { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import { SplitTtsPlayer, type SplitTtsCallbacks, type SplitTtsPlayerConfig } from '../split-tts-player.ts';
import { FakeAudioGraph } from './fake-audio-graph.ts';
import { ScriptedSocket } from './scripted-socket.ts';
import { audio, audioDone, created, done, handshake } from './tts-frames.ts';

type Calls = { [Name in keyof SplitTtsCallbacks]-?: Parameters<NonNullable<SplitTtsCallbacks[Name]>>[] };

export const cuesOf = (...texts: string[]) => texts.map((text) => ({ text }));

export class SplitTtsRig {
  readonly clock = new ManualClock();
  readonly graph = new FakeAudioGraph(this.clock);
  readonly sockets: ScriptedSocket[] = [];
  readonly player: SplitTtsPlayer;
  /** Every change of the subtitle, with its time. */
  readonly subtitles: [atMs: number, text: string][] = [];
  readonly #calls: [name: unknown, values: unknown[]][] = [];
  #responses = 0;

  constructor(config: SplitTtsPlayerConfig = {}, callbacks: Partial<SplitTtsCallbacks> = {}) {
    const record =
      (name: keyof SplitTtsCallbacks) =>
      (...values: unknown[]) => {
        this.#calls.push([name, values]);
        if (name === 'onSubtitle') this.subtitles.push([Math.round(this.clock.now()), values[0] as string]);
        if (callbacks[name]) Reflect.apply(callbacks[name], null, values);
      };
    const recording = new Proxy({} as SplitTtsCallbacks, { get: (_, name: keyof SplitTtsCallbacks) => record(name) });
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

  calls<Name extends keyof Calls>(name: Name): Calls[Name] {
    return this.#calls.filter(([called]) => called === name).map(([, values]) => values) as Calls[Name];
  }

  /** The first argument of each call. */
  told<Name extends keyof Calls>(name: Name): Calls[Name][number][0][] {
    return this.calls(name).map(([first]) => first);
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

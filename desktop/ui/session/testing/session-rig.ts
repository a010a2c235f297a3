// A live session in Node on a manual clock: a seller at the microphone, a scripted provider, and a window that takes notes.
import assert from 'node:assert/strict';
import { DEFAULT_SETTINGS } from '../../../src/host/settings/settings-record.ts';
import type { Settings } from '../../../src/shared/host/settings.ts';
import { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import { sleep, type Timer, type Timers } from '../../../src/shared/timers.ts';
import { asRecord } from '../../../src/shared/values.ts';
import { floatToPcm16 } from '../../audio/pcm16.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import type { SessionPlan } from '../session-context.ts';
import type { SessionMedia, SessionPorts } from '../session-ports.ts';
import { FakeCapture, FakeLiveGraph, FakeMicrophone } from './fake-media.ts';
import { isQuietRoom, ROOM, sentenceOfVoice, speechOf } from './numbered-sentences.ts';
import { VOICE_MS } from './qwen-turn.ts';
import { ScriptedProvider } from './scripted-provider.ts';
import { SessionNotes } from './session-notes.ts';

/** Qwen sends the translation of fluent speech in pieces, every two to five seconds. */
const LONGEST_SENTENCE_MS = 4000;

export const ROADS = {
  'Qwen with its own voice': { provider: 'qwen', outputMode: 'voice' },
  'Qwen with subtitles': { provider: 'qwen', outputMode: 'subtitles' },
  'Volcengine with a separate voice': { provider: 'volcengine', outputMode: 'voice' },
  'Volcengine with subtitles': { provider: 'volcengine', outputMode: 'subtitles' },
} as const satisfies Record<string, Partial<Settings>>;

export const QWEN = ROADS['Qwen with its own voice'];
export const VOLCENGINE = ROADS['Volcengine with a separate voice'];

/** An own-key session that translates into English. */
export function planWith(settings: Partial<Settings>): SessionPlan {
  return {
    settings: { ...DEFAULT_SETTINGS, apiSource: 'byok', connectionMode: 'direct', targetLanguage: 'en', ...settings },
    memoryContext: { enabled: false, appliedCount: 1, phrases: { 汀帆: 'Tingfan' } },
    memorySessionId: 'runtime-1',
    apiConnectionPlan: { translation: null, voice: null },
  };
}

/** The session's own timers, apart from those of the fakes on the same clock. */
class CountedTimers implements Timers {
  readonly pending = new Set<Timer>();
  readonly #clock: ManualClock;

  constructor(clock: ManualClock) {
    this.#clock = clock;
  }

  setTimer(run: () => void, delayMs: number): Timer {
    const timer = this.#clock.setTimer(() => this.pending.delete(timer) && run(), delayMs);
    this.pending.add(timer);
    return timer;
  }

  setRepeatingTimer(run: () => void, intervalMs: number): Timer {
    const timer = this.#clock.setRepeatingTimer(run, intervalMs);
    this.pending.add(timer);
    return timer;
  }

  clearTimer(timer: Timer | null | undefined): void {
    if (timer && this.pending.delete(timer)) this.#clock.clearTimer(timer);
  }
}

export class SessionRig extends SessionNotes {
  readonly clock = new ManualClock(10_000);
  readonly provider = new ScriptedProvider(this.clock);
  readonly graphs: FakeLiveGraph[] = [];
  readonly microphones: FakeMicrophone[] = [];
  /** What was asked for, once for each attempt. */
  readonly microphoneIds: unknown[] = [];
  readonly captures: FakeCapture[] = [];
  sampleRate = 16_000;
  microphoneMissing = false;
  microphoneError = 'NotFoundError';
  outputMissing = false;
  /** What the microphone hears while nobody speaks. */
  background = ROOM;
  /** Of the microphones that are opened from now on. */
  microphoneLabel = 'Studio microphone';
  /** Nothing comes from any microphone stream but the first. */
  laterStreamsSilent = false;
  /** What the driver does when it is asked for a stream that leaves the echo in. */
  echoStream: 'opens' | 'refuses' | 'hangs' | 'is silent' = 'opens';
  /** Sees each audio graph before the session does. */
  prepareGraph: (graph: FakeLiveGraph) => unknown = () => {};
  /** Tells the session that the network is back, as the browser does. */
  networkReturned: () => unknown = () => {};
  readonly #timers = new CountedTimers(this.clock);
  #roomChunks = 0;
  #silentStream: unknown;

  constructor(settings: Partial<Settings> = {}, plan: Partial<SessionPlan> = {}) {
    super({ ...planWith(settings), ...plan });
    this.facts.sessionStartedAtMs = this.clock.now();
  }

  get ports(): SessionPorts {
    return {
      host: this.host(this.clock.now),
      window: this.window(),
      media: this.#media(),
      timers: this.#timers,
      now: this.clock.now,
    };
  }

  /** The sentences that were played, one number for each time that the voice spoke one. */
  get spoken(): number[] {
    const heard = this.graphs.flatMap((graph) => graph.sources).filter(({ stopped }) => !stopped);
    const sentences = heard.map(({ samples }) => sentenceOfVoice(samples[samples.length >> 1]!));
    return sentences.filter((sentence, index) => sentence !== sentences[index - 1]);
  }

  /** The sentences that were heard to their end, in this order. A lost connection may cut one off before that. */
  get heardWhole(): number[] {
    const { separateVoiceMs, voiceSockets } = this.provider;
    const voiceMs = voiceSockets.length > 0 ? separateVoiceMs : VOICE_MS;
    const heardMs = new Map<number, number>();
    const whole: number[] = [];
    for (const { stopped, samples } of this.graphs.flatMap((graph) => graph.sources)) {
      const level = samples[samples.length >> 1]!;
      if (stopped) continue;
      heardMs.set(level, (heardMs.get(level) ?? 0) + samples.length / 24);
      // Catching up shortens it a little.
      if (1.2 * heardMs.get(level)! < voiceMs) continue;
      heardMs.delete(level);
      whole.push(sentenceOfVoice(level));
    }
    return whole;
  }

  /** Also waits until the speech detector knows the room. */
  async start(): Promise<this> {
    await this.until(this.begin());
    await this.wait(2000);
    return this;
  }

  /** The room is quiet meanwhile. */
  async wait(durationMs: number): Promise<void> {
    for (let left = durationMs; left > 0; left -= 100)
      await this.capture(this.background[this.#roomChunks++ % this.background.length]!);
  }

  /** A quicker `wait`, for minutes. The microphone delivers just enough not to count as dead. */
  async passTime(durationMs: number): Promise<void> {
    for (let left = durationMs; left > 0; left -= 1000) {
      this.clock.tick(900);
      await this.wait(100);
    }
  }

  /**
   * Says the next sentence, or more of the last one. Long speech goes on with further sentences, without a pause between
   * them. Returns the number of the last one.
   */
  async speak(durationMs = 600, { goesOn = false } = {}): Promise<number> {
    for (let saidMs = 0; saidMs < durationMs; saidMs += 100) {
      if (!goesOn && saidMs % LONGEST_SENTENCE_MS === 0) this.beginSentence();
      await this.capture(speechOf(this.provider.latestSentence));
    }
    return this.provider.latestSentence;
  }

  /** Returns its number. */
  beginSentence(): number {
    const { provider, background } = this;
    const sentence = ++provider.latestSentence;
    if (!background.every((chunk) => isQuietRoom(floatToPcm16(chunk)))) provider.saidOverMusic.add(sentence);
    return sentence;
  }

  /** Each sentence is followed by a pause in which it is translated and played. */
  async say(sentences = 1): Promise<void> {
    for (let said = 0; said < sentences; said++) {
      await this.speak();
      await this.wait(1500);
    }
  }

  /** Lets time pass until the promise has settled. */
  async until<Result>(pending: Promise<Result>): Promise<Result> {
    let settled = false;
    void Promise.allSettled([pending]).then(() => (settled = true));
    await this.clock.advance(0);
    for (let waitedMs = 0; !settled; waitedMs += 100) {
      assert.ok(waitedMs < 200_000, 'The session waits for ever');
      await this.wait(100);
    }
    return pending;
  }

  async stop(reason?: string): Promise<void> {
    await this.until(this.session.stop(reason));
    await this.assertReleased();
  }

  /** Drops the notes taken so far, so that a long run does not count them as the session's memory. */
  forget(): void {
    const { translationSockets } = this.provider;
    for (const list of [this.events, this.overlays, this.messages, this.graphs.at(-1)!.sources]) list.length = 0;
    for (const collection of [this.rows, this.transcript]) collection.clear();
    const newest = translationSockets.at(-1);
    translationSockets.splice(
      0,
      Infinity,
      ...translationSockets.filter((socket) => socket.readyState < 3 || socket === newest),
    );
  }

  async assertReleased(): Promise<void> {
    // A wait for the end of the separate voice looks once more, 50 ms later.
    await this.clock.advance(50);
    const { translationSockets, voiceSockets } = this.provider;
    assert.equal(this.#timers.pending.size, 0, 'timers left');
    assert.equal(this.subscriptions.size, 0, 'subscriptions left');
    assert.equal(
      [...translationSockets, ...voiceSockets].filter(({ readyState }) => readyState < 3).length,
      0,
      'sockets left',
    );
    assert.ok(
      this.microphones.every(({ stopped }) => stopped) && this.captures.every(({ closed }) => closed),
      'microphone left on',
    );
    for (const { state, gains, sources } of this.graphs) {
      assert.equal(state, 'closed');
      assert.ok(
        [...gains, ...sources].every(({ connectedTo }) => !connectedTo),
        'audio nodes left',
      );
    }
    assert.doesNotMatch(
      JSON.stringify(this.events),
      /on sale|商品|Studio microphone|token/,
      'private text in an event',
    );
  }

  /** The microphone hears these samples, and 100 ms pass. */
  async capture(samples: Float32Array): Promise<void> {
    this.captures.at(-1)?.hear(samples);
    await this.clock.advance(100);
  }

  #media(): SessionMedia {
    return {
      openSocket: this.provider.openSocket,
      createAudioGraph: () => {
        const graph = new FakeLiveGraph(this.clock);
        this.graphs.push(graph);
        graph.deviceMissing = this.outputMissing;
        this.prepareGraph(graph);
        return graph;
      },
      captureMicrophone: async (stream) => {
        if (this.laterStreamsSilent && stream !== this.microphones[0])
          throw new Error(SESSION_REFUSALS.microphoneSilent);
        if (stream === this.#silentStream) {
          await sleep(8000, this.clock);
          throw new Error(SESSION_REFUSALS.microphoneSilent);
        }
        const capture = new FakeCapture(this.clock, this.sampleRate);
        this.captures.push(capture);
        return capture;
      },
      onNetworkOnline: (listener) => {
        this.networkReturned = () => this.subscriptions.has(listener) && listener();
        return this.subscribe(listener);
      },
      getUserMedia: async ({ audio }) => {
        const { deviceId, echoCancellation } = asRecord(audio);
        const leavesEcho = asRecord(echoCancellation).ideal === false;
        if (leavesEcho && (this.echoStream === 'refuses' || this.echoStream === 'hangs')) {
          if (this.echoStream === 'hangs') await sleep(15_000, this.clock);
          throw new Error(SESSION_REFUSALS.microphoneHangs);
        }
        this.microphoneIds.push(asRecord(deviceId).exact);
        if (this.microphoneMissing) throw new DOMException('Requested device not found', this.microphoneError);
        const microphone = new FakeMicrophone();
        microphone.label = this.microphoneLabel;
        this.microphones.push(microphone);
        if (leavesEcho && this.echoStream === 'is silent') this.#silentStream = microphone;
        return microphone;
      },
    };
  }
}

/** A platform session that returns only text, so that a separate voice speaks Qwen's sentences. */
export function platformTextRig(): SessionRig {
  const rig = new SessionRig({ ...QWEN, apiSource: 'platform' });
  const urls = { translation: 'ws://127.0.0.1/platform/qwen', tts: 'ws://127.0.0.1/tts/qwen' };
  rig.facts.hostedSession = { sessionId: 'p', urls, translationOutputMode: 'text', nativeAudioWithOpeningTts: false };
  return rig;
}

// A live session in Node on a manual clock: a seller at the microphone, a scripted provider, and a window that takes notes.
import assert from 'node:assert/strict';
import { DEFAULT_SETTINGS } from '../../../src/host/settings/settings-record.ts';
import type { OverlayUpdateRequest } from '../../../src/shared/host/overlay.ts';
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { TranslationHistoryEntry } from '../../../src/shared/memory/translation-history.ts';
import { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import type { Timer, Timers } from '../../../src/shared/timers.ts';
import { asRecord, recordOf, type PlainRecord } from '../../../src/shared/values.ts';
import type { LiveSessionEventType } from '../events/session-events.ts';
import { LiveTranslationSession } from '../live-translation-session.ts';
import type { SessionPlan } from '../session-context.ts';
import type { SessionHost, SessionMedia, SessionPorts, SessionWindow, WindowFacts } from '../session-ports.ts';
import { FakeLiveGraph, FakeMicrophone } from './fake-media.ts';
import { ROOM, sentenceOfVoice, speechOf } from './numbered-sentences.ts';
import { ScriptedProvider } from './scripted-provider.ts';

export const ROADS = {
  'Qwen with its own voice': { provider: 'qwen', outputMode: 'voice' },
  'Qwen with subtitles': { provider: 'qwen', outputMode: 'subtitles' },
  'Volcengine with a separate voice': { provider: 'volcengine', outputMode: 'voice' },
  'Volcengine with subtitles': { provider: 'volcengine', outputMode: 'subtitles' },
} as const satisfies Record<string, Partial<Settings>>;

const DIRECT_STATUS = {
  configured: true,
  label: '',
  detail: '',
  audioSampleRate: 24_000,
  splitTtsConfigured: true,
  splitTtsVoice: '',
  connectionReady: true,
  credentialReady: true,
};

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

export class SessionRig {
  readonly clock = new ManualClock(10_000);
  readonly provider = new ScriptedProvider(this.clock);
  readonly graphs: FakeLiveGraph[] = [];
  readonly microphones: FakeMicrophone[] = [];
  readonly events: { type: string; detail: PlainRecord }[] = [];
  readonly overlays: OverlayUpdateRequest[] = [];
  readonly messages: string[] = [];
  /** The latest text of each line, card and metric. */
  readonly shown: Record<string, string> = {};
  readonly rows = new Map<string, [source: string, translation: string]>();
  readonly transcript = new Map<string, TranslationHistoryEntry>();
  readonly subscriptions = new Set<unknown>();
  readonly facts = {
    bootstrapReply: {
      packaged: true,
      styleCatalog: { presenterStyles: [] },
      directGateway: { baseUrl: 'http://127.0.0.1:9', gatewayToken: 'token' },
    },
    directStatuses: recordOf(['qwen', 'volcengine'], () => ({ ...DIRECT_STATUS })),
    hostedSession: null as WindowFacts['hostedSession'],
    liveRunning: true,
    translationPaused: false,
    inputHeld: false,
    sessionStartedAtMs: this.clock.now(),
    openingPlayedSessions: new Set<string>(),
    currentProductKnowledge: null,
    currentMarketCompliance: null,
  };
  microphoneMissing = false;
  readonly #timers = new CountedTimers(this.clock);
  readonly plan: SessionPlan;
  #session: LiveTranslationSession | null = null;
  #roomChunks = 0;

  constructor(settings: Partial<Settings> = {}, plan: Partial<SessionPlan> = {}) {
    this.plan = {
      settings: { ...DEFAULT_SETTINGS, apiSource: 'byok', connectionMode: 'direct', targetLanguage: 'en', ...settings },
      memoryContext: { enabled: false, appliedCount: 1, phrases: { 汀帆: 'Tingfan' } },
      memorySessionId: 'runtime-1',
      apiConnectionPlan: { translation: null, voice: null },
      ...plan,
    };
  }

  get ports(): SessionPorts {
    return {
      host: this.#host(),
      window: this.#window(),
      media: this.#media(),
      timers: this.#timers,
      now: this.clock.now,
    };
  }

  get session(): LiveTranslationSession {
    return this.#session!;
  }

  /** The sentences that were played, one number for each time that the voice spoke one. */
  get spoken(): number[] {
    const heard = this.graphs.flatMap((graph) => graph.sources).filter(({ stopped }) => !stopped);
    const sentences = heard.map(({ samples }) => sentenceOfVoice(samples[samples.length >> 1]!));
    return sentences.filter((sentence, index) => sentence !== sentences[index - 1]);
  }

  recorded(type: LiveSessionEventType): PlainRecord[] {
    return this.events.filter((event) => event.type === type).map(({ detail }) => detail);
  }

  /** Makes the next session object, as a start or a resume does, and starts it without waiting. */
  begin() {
    this.#session = new LiveTranslationSession(this.plan, this.ports);
    return this.#session.start();
  }

  /** Also waits until the speech detector knows the room. */
  async start(): Promise<this> {
    await this.until(this.begin());
    await this.wait(2000);
    return this;
  }

  /** The room is quiet meanwhile. */
  async wait(durationMs: number): Promise<void> {
    for (let left = durationMs; left > 0; left -= 100) await this.#capture(ROOM[this.#roomChunks++ % ROOM.length]!);
  }

  /** Says the next sentence, or more of the last one, and returns its number. */
  async speak(durationMs = 600, { goesOn = false } = {}): Promise<number> {
    const sentence = goesOn ? this.provider.latestSentence : ++this.provider.latestSentence;
    for (let left = durationMs; left > 0; left -= 100) await this.#capture(speechOf(sentence));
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
      this.microphones.every(({ stopped }) => stopped),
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

  async #capture(samples: Float32Array): Promise<void> {
    this.graphs.at(-1)?.capture(samples);
    await this.clock.advance(100);
  }

  #subscribe(listener: unknown): () => void {
    this.subscriptions.add(listener);
    return () => this.subscriptions.delete(listener);
  }

  #media(): SessionMedia {
    return {
      openSocket: this.provider.openSocket,
      createAudioGraph: () => this.graphs[this.graphs.push(new FakeLiveGraph(this.clock)) - 1]!,
      onNetworkOnline: (listener) => this.#subscribe(listener),
      getUserMedia: async () => {
        if (this.microphoneMissing) throw new Error('Requested device not found');
        return this.microphones[this.microphones.push(new FakeMicrophone()) - 1]!;
      },
    };
  }

  #host(): SessionHost {
    const unexpected = () => Promise.reject(new Error('The rig has no such service'));
    return {
      recordEvent: async (type, detail) => ({ accepted: this.events.push({ type, detail: asRecord(detail) }) > 0 }),
      updateOverlay: async (request) => ({
        accepted: true,
        renderExpected: false,
        requestId: this.overlays.push(request),
      }),
      onOverlayRendered: (listener) => this.#subscribe(listener),
      appendTranslationHistory: async (request) => {
        for (const entry of asRecord(request).entries as TranslationHistoryEntry[])
          this.transcript.set(entry.id, entry);
        return { saved: true };
      },
      noSpeechReminder: async () => ({ shown: true }),
      recallMemoryForSentence: unexpected,
      updateMemoryWorkingContext: unexpected,
      confirmHostedOpeningPlayed: unexpected,
    };
  }

  #window(): SessionWindow {
    const { shown, rows } = this;
    const unnoted = () => {};
    return {
      facts: () => this.facts,
      selectedMicrophoneLabel: () => 'Studio microphone',
      selectedOutputLabel: () => 'CABLE Input (VB-Audio Virtual Cable)',
      showWorkbenchMessage: (text) => this.messages.push(text),
      setRuntimeState: (_state, label) => (shown.runtime = label),
      showSessionStatus: (summary) => (shown.session = summary),
      showMicrophoneStatus: (summary) => (shown.microphone = summary),
      showMetric: (metric, text) => (shown[metric] = text),
      showLine: (line, text) => (shown[line] = text),
      recordTranslationHistory: (key, source, translation) =>
        rows.set(key, [source || (rows.get(key)?.[0] ?? ''), translation]),
      noteOpeningPlayed: (id) => this.facts.openingPlayedSessions.add(id),
      // These two answer as session control does.
      reportRecoverableFault: () => {
        if (this.session.sealFaultedProviderGenerationAndQueues('provider'))
          void this.session.recoverTranslationConnection();
      },
      pauseTranslationAfterProviderFailure: () => this.session.pauseAutomaticTranslationRecovery(),
      showMicrophoneLevel: unnoted,
      suggestCorrectionSource: unnoted,
      markSelectedQuestionAnswered: unnoted,
      remindSpeechRisk: unnoted,
      scheduleMemoryUsageRefresh: unnoted,
      noteMaterialsSubmitted: unnoted,
      noteHistorySaveFailed: unnoted,
      noteHostedOpeningConfirmed: unnoted,
      countRecovery: unnoted,
    };
  }
}

// The life of a live session in the window: idle, starting, running or paused, stopping. The verbs stand in that order.
import type { Settings } from '../../../src/shared/host/settings.ts';
import type {
  DirectWalletStatus,
  HostedEvent,
  PlatformConnectionView,
} from '../../../src/shared/membership/membership-platform-types.ts';
import type { TranslationTuning } from '../../../src/shared/membership/membership-types.ts';
import type { MemoryLayer, MemorySessionContext } from '../../../src/shared/memory/session-memory-types.ts';
import { mergeTermPhrases, type PhraseMap } from '../../../src/shared/memory/term-phrases.ts';
import type { ApiConnectionView } from '../../../src/shared/providers/provider-types.ts';
import { SingleFlightStop } from '../single-flight-stop.ts';
import { noteStreamedMicrophone } from '../streamed-microphone.ts';
import type { LastSessionRecord } from './last-session-record.ts';
import type { ProbeRecord } from './probe-record.ts';
import type { RunningSession } from './running-session.ts';

/** The host's context, or the empty one of a session that has none, which lacks the optional fields. */
export type LiveMemoryContext = Omit<MemoryLayer, 'retrievalMode' | 'ftsIndexAvailable'> &
  Partial<MemorySessionContext>;

/** The saved connections that a session uses. Both are null unless it runs directly on the seller's own keys. */
export interface ConnectionPlan {
  readonly translation: ApiConnectionView | null;
  readonly voice: ApiConnectionView | null;
}

/** The fields of the host's start reply that the window keeps. */
interface AcceptedStart {
  readonly id: string;
  readonly historyAvailable: boolean;
  readonly translationTuning: TranslationTuning | null;
  readonly aiOpeningText: string | null;
}

export type RecapCounters = Readonly<Record<'sentences' | 'recoveries' | 'reminders', number>>;

const NO_CONNECTIONS: ConnectionPlan = { translation: null, voice: null };
const NO_RECAP: RecapCounters = { sentences: 0, recoveries: 0, reminders: 0 };
const HISTORY_UNAVAILABLE = '本机加密或存储暂不可用，本场翻译记录未保存；翻译可继续。';

export class LiveRecord {
  readonly sessionStopGate = new SingleFlightStop();
  readonly translationPauseGate = new SingleFlightStop();
  liveStarting = false;
  /** Also while translation is paused. */
  liveRunning = false;
  /** Stays set after the stop, until the next start. */
  liveStopRequested = false;
  /** The stop was requested before the translation was ready. */
  startCancelled = false;
  translationPaused = false;
  inputHeld = false;
  /** When the seller pressed for it. Each press is the opposite of the one before. */
  #holdPresses: readonly { readonly held: boolean; readonly atMs: number }[] = [];
  outputDeviceLost = false;
  /** Null while translation is paused: a resume makes a new object. */
  currentSession: RunningSession | null = null;
  /** Before the last pause, the translation had worked. */
  connectedBefore = false;
  activeSessionSettings: Settings | null = null;
  apiConnectionPlan = NO_CONNECTIONS;
  runtimeSessionId = '';
  lastRuntimeSessionId = '';
  hostedSession: PlatformConnectionView | null = null;
  translationTuning: TranslationTuning | null = null;
  aiOpeningText: string | null = null;
  sessionMemoryContext: LiveMemoryContext | null = null;
  /** The memory context, with its materials, has reached a ready provider session. */
  materialsContextSubmitted = false;
  /** From `steadyNow`; 0 while no session runs. */
  sessionStartedAtEpochMs = 0;
  /** The same moment on the monotonic clock. */
  sessionStartedAtMs = 0;
  sessionRecapCounters = NO_RECAP;
  liveWallet: DirectWalletStatus | null = null;
  walletReminder: string | null = null;
  readonly #probe: ProbeRecord;
  readonly #lastSession: LastSessionRecord;

  constructor(probe: ProbeRecord, lastSession: LastSessionRecord) {
    this.#probe = probe;
    this.#lastSession = lastSession;
  }

  get runningOrStarting(): boolean {
    return this.liveRunning || this.liveStarting;
  }

  /** A start is under way, and its translation has not been ready yet. */
  get connecting(): boolean {
    return this.liveStarting && !this.currentSession?.hasTranslationBeenReady;
  }

  /** The input is held, or the workbench has ended the session object. */
  get paused(): boolean {
    return this.inputHeld || this.translationPaused;
  }

  /** There is something to stop: a session runs, starts, or its object still exists. */
  get stoppable(): boolean {
    return this.runningOrStarting || this.currentSession !== null;
  }

  /** The shell changes no setting meanwhile. */
  get locked(): boolean {
    return this.runningOrStarting || this.sessionStopGate.stopping;
  }

  elapsedSeconds(nowEpochMs: number): number {
    return this.sessionStartedAtEpochMs && Math.max(0, Math.floor((nowEpochMs - this.sessionStartedAtEpochMs) / 1000));
  }

  beginStart(): void {
    this.#lastSession.begin();
    this.#clearSessionFields();
    this.liveStarting = true;
    this.liveStopRequested = false;
    this.startCancelled = false;
    this.outputDeviceLost = false;
    this.runtimeSessionId = '';
  }

  /** Null when the account changes. */
  keepHostedSession(view: PlatformConnectionView | null): void {
    this.hostedSession = view;
  }

  /** The host has started its side with these effective settings. */
  acceptStart(reply: AcceptedStart, settings: Settings, connections: ConnectionPlan): void {
    this.runtimeSessionId = reply.id;
    this.lastRuntimeSessionId = reply.id;
    this.activeSessionSettings = settings;
    this.apiConnectionPlan = connections;
    this.translationTuning = reply.translationTuning;
    this.aiOpeningText = reply.aiOpeningText;
    this.#lastSession.setHistorySaveNotice(reply.historyAvailable ? '' : HISTORY_UNAVAILABLE);
    noteStreamedMicrophone(settings);
    this.#probe.noteProviderChecked(settings.outputMode === 'original' ? null : settings.provider);
  }

  goLive(memoryContext: LiveMemoryContext, startedAt: { epochMs: number; monotonicMs: number }): void {
    this.sessionMemoryContext = memoryContext;
    this.materialsContextSubmitted = false;
    this.liveRunning = true;
    this.sessionStartedAtEpochMs = startedAt.epochMs;
    this.sessionStartedAtMs = startedAt.monotonicMs;
    this.sessionRecapCounters = NO_RECAP;
  }

  /** At the start and at a resume. */
  attachSession(session: RunningSession): void {
    this.currentSession = session;
  }

  /** The start is over, whether it succeeded, failed or was cancelled. */
  endStart(): void {
    this.liveStarting = false;
  }

  /** After a pause or a failed resume. A newer session object stays. */
  detachSession(session: RunningSession): void {
    this.connectedBefore ||= session.hasTranslationBeenReady;
    if (this.currentSession === session) this.currentSession = null;
  }

  setPaused(paused: boolean): void {
    this.translationPaused = paused;
  }

  /**
   * Returns false, and does nothing, unless a translating session runs and is not being stopped. `pressedAtMs` is on the
   * monotonic clock; without it, the change also holds for sound that is still on its way.
   */
  setInputHeld(held: boolean, pressedAtMs?: number): boolean {
    const allowed =
      this.liveRunning && !this.liveStopRequested && this.activeSessionSettings?.outputMode !== 'original';
    if (!allowed || held === this.inputHeld) return allowed;
    this.inputHeld = held;
    this.#holdPresses = pressedAtMs === undefined ? [] : [...this.#holdPresses, { held, atMs: pressedAtMs }];
    return true;
  }

  /** A busy page gets the microphone's sound late, and hears of the press first. */
  wasInputHeldAt(capturedAtMs: number): boolean {
    const nextPress = this.#holdPresses.find(({ atMs }) => atMs > capturedAtMs);
    return nextPress ? !nextPress.held : this.inputHeld;
  }

  setOutputDeviceLost(lost: boolean): void {
    this.outputDeviceLost = lost;
  }

  /** After a live correction, so that a resume keeps its phrases. */
  mergeCorrectedPhrases(phrases: PhraseMap): void {
    const context = this.sessionMemoryContext;
    if (context) this.sessionMemoryContext = { ...context, phrases: mergeTermPhrases(context.phrases, phrases) };
  }

  setMaterialsContextSubmitted(submitted: boolean): void {
    this.materialsContextSubmitted = submitted;
  }

  countRecap(counter: keyof RecapCounters): void {
    this.sessionRecapCounters = { ...this.sessionRecapCounters, [counter]: this.sessionRecapCounters[counter] + 1 };
  }

  /** Returns false for a status of another session, or one that comes after the stop was requested. */
  keepLiveWallet(wallet: DirectWalletStatus): boolean {
    const current = wallet.sessionId === this.hostedSession?.sessionId && !this.liveStopRequested;
    if (current) this.liveWallet = wallet;
    return current;
  }

  keepWalletReminder(reminder: string | null): void {
    this.walletReminder = reminder;
  }

  /** Only for `resetLiveWallet`, which also renews the reminders. */
  clearLiveWallet(): void {
    this.liveWallet = null;
    this.walletReminder = null;
  }

  /** Keeps the stop state that the event tells of the running or the last platform session. */
  noteHostedEvent({ sessionId, state }: HostedEvent): void {
    const known = [this.hostedSession?.sessionId, this.#lastSession.lastSessionRecord.id];
    if (known.includes(sessionId)) this.#lastSession.noteSettlement(sessionId, state);
  }

  noteStopRequested(): void {
    this.startCancelled ||= this.connecting;
    this.liveStopRequested = true;
  }

  /** Writes the summary's record. A stop that finds nothing to stop, such as a retry, leaves the last one alone. */
  beginStop(reasonText: string, nowEpochMs: number): void {
    if (!this.stoppable && !this.runtimeSessionId) return;
    const id = this.hostedSession?.sessionId ?? this.runtimeSessionId;
    this.#lastSession.end({ id, elapsedSeconds: this.elapsedSeconds(nowEpochMs), reason: reasonText });
  }

  /** After a stop or a failed start. A start in progress still ends itself, and the id stays for the clean-up. */
  endSession(): void {
    this.#clearSessionFields();
    this.#probe.noteProviderChecked(null);
  }

  /** The last step of the clean-up. `lastRuntimeSessionId` still names the session. */
  releaseSessionId(): void {
    this.runtimeSessionId = '';
  }

  #clearSessionFields(): void {
    this.liveRunning = false;
    this.translationPaused = false;
    this.inputHeld = false;
    this.#holdPresses = [];
    this.currentSession = null;
    this.connectedBefore = false;
    this.activeSessionSettings = null;
    this.apiConnectionPlan = NO_CONNECTIONS;
    this.hostedSession = null;
    this.translationTuning = null;
    this.aiOpeningText = null;
    this.sessionMemoryContext = null;
    this.sessionStartedAtEpochMs = 0;
  }
}

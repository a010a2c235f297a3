// A host and a window that only take notes of what a live session tells them. Runs in a page and under Node.
import type { OverlayUpdateRequest } from '../../../src/shared/host/overlay.ts';
import type { TranslationHistoryEntry } from '../../../src/shared/memory/translation-history.ts';
import { asRecord, recordOf, type PlainRecord } from '../../../src/shared/values.ts';
import type { LiveSessionEventType } from '../events/session-events.ts';
import { LiveTranslationSession } from '../live-translation-session.ts';
import type { SessionPlan } from '../session-context.ts';
import type { SessionHost, SessionPorts, SessionWindow, WindowFacts } from '../session-ports.ts';

export const DIRECT_STATUS = {
  configured: true,
  label: '',
  detail: '',
  audioSampleRate: 24_000,
  splitTtsConfigured: true,
  splitTtsVoice: '',
  connectionReady: true,
  credentialReady: true,
};

export interface NotedEvent {
  readonly type: string;
  readonly detail: PlainRecord;
  readonly atMs: number;
}

export abstract class SessionNotes {
  readonly events: NotedEvent[] = [];
  readonly overlays: OverlayUpdateRequest[] = [];
  readonly messages: string[] = [];
  /** Those of them that take the place of any other. */
  readonly notices: string[] = [];
  /** When the seller was reminded, above all windows, that nobody is heard. */
  readonly reminders: number[] = [];
  /** What the seller has said, as it was checked for risky claims. */
  readonly checkedSpeech: string[] = [];
  /** What names each of these sentences to the viewer's question that it may answer. */
  readonly answerIds: unknown[] = [];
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
    microphoneId: '',
    outputDeviceId: '',
    liveRunning: true,
    translationPaused: false,
    inputHeld: false,
    wasInputHeldAt: () => this.facts.inputHeld,
    membershipReachable: true,
    sessionStartedAtMs: 0,
    openingPlayedSessions: new Set<string>(),
    currentProductKnowledge: null,
    currentMarketCompliance: null,
  };
  outputLabel = 'CABLE Input (VB-Audio Virtual Cable)';
  /** The membership service as it is. What the window knows of it is one of the facts. */
  readonly service = { serverReachable: true };
  askService = async () => this.service;
  readonly plan: SessionPlan;
  #session: LiveTranslationSession | null = null;

  constructor(plan: SessionPlan) {
    this.plan = plan;
    const { microphoneId, outputDeviceId } = plan.settings;
    Object.assign(this.facts, { microphoneId, outputDeviceId });
  }

  abstract get ports(): SessionPorts;

  get session(): LiveTranslationSession {
    return this.#session!;
  }

  recorded(type: LiveSessionEventType): PlainRecord[] {
    return this.events.filter((event) => event.type === type).map(({ detail }) => detail);
  }

  /** One field of every event of that type. */
  column(type: LiveSessionEventType, field: string): unknown[] {
    return this.recorded(type).map((detail) => detail[field]);
  }

  /** Makes the next session object, as a start or a resume does, and starts it without waiting. */
  begin() {
    const connectedBefore = this.#session?.hasTranslationBeenReady;
    this.#session = new LiveTranslationSession({ ...this.plan, connectedBefore }, this.ports);
    return this.#session.start();
  }

  protected subscribe(listener: unknown): () => void {
    this.subscriptions.add(listener);
    return () => this.subscriptions.delete(listener);
  }

  protected host(now: () => number): SessionHost {
    const unexpected = () => Promise.reject(new Error('The rig has no such service'));
    return {
      recordEvent: async (type, detail) => ({
        accepted: this.events.push({ type, detail: asRecord(detail), atMs: now() }) > 0,
      }),
      updateOverlay: async (request) => ({
        accepted: true,
        renderExpected: false,
        requestId: this.overlays.push(request),
      }),
      onOverlayRendered: (listener) => this.subscribe(listener),
      appendTranslationHistory: async (request) => {
        for (const entry of asRecord(request).entries as TranslationHistoryEntry[])
          this.transcript.set(entry.id, entry);
        return { saved: true };
      },
      noSpeechReminder: async () => ({ shown: this.reminders.push(now()) > 0 }),
      getMembershipStatus: async () => this.service,
      refreshMembership: () => this.askService(),
      recallMemoryForSentence: unexpected,
      updateMemoryWorkingContext: unexpected,
      confirmHostedOpeningPlayed: unexpected,
    };
  }

  protected window(): SessionWindow {
    const { shown, rows } = this;
    const unnoted = () => {};
    return {
      facts: () => this.facts,
      selectedMicrophoneLabel: () => 'Studio microphone',
      selectedOutputLabel: () => this.outputLabel,
      usedOutputLabel: () => (this.facts.outputDeviceId ? this.outputLabel : ''),
      showWorkbenchMessage: (message, tone) => {
        const text = typeof message === 'string' ? message : message.running;
        this.messages.push(text);
        if (tone !== 'normal') this.notices.push(text);
      },
      setRuntimeState: (_state, label) => (shown.runtime = label),
      showSessionStatus: (summary) => (shown.session = summary),
      showMicrophoneStatus: (summary) => (shown.microphone = summary),
      showMetric: (metric, text) => (shown[metric] = text),
      showLine: (line, text) => (shown[line] = text),
      recordTranslationHistory: (key, source, translation) =>
        rows.set(key, [source || (rows.get(key)?.[0] ?? ''), translation]),
      noteOpeningPlayed: (id) => this.facts.openingPlayedSessions.add(id),
      showServiceStatus: unnoted,
      showMicrophoneLevel: unnoted,
      suggestCorrectionSource: unnoted,
      markSelectedQuestionAnswered: (_provider, unitId, startTimeMs) => this.answerIds.push(unitId ?? startTimeMs),
      remindSpeechRisk: (text) => this.checkedSpeech.push(text),
      scheduleMemoryUsageRefresh: unnoted,
      noteMaterialsSubmitted: unnoted,
      setHistorySaveNotice: unnoted,
      noteHostedOpeningConfirmed: unnoted,
      countRecovery: unnoted,
    };
  }
}

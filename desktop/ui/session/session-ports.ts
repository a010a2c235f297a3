// A live session's only ways out: the host, the window, the browser's media, and time.
import type { BootstrapReply } from '../../src/shared/bridge/bootstrap.ts';
import type { HostBridge } from '../../src/shared/bridge/bridge-sides.ts';
import type { MembershipSnapshot } from '../../src/shared/membership/membership-types.ts';
import type { PhraseMap } from '../../src/shared/memory/term-phrases.ts';
import type { DirectStatuses, ProviderId } from '../../src/shared/providers/provider-types.ts';
import type { Timers } from '../../src/shared/timers.ts';
import type { MicrophoneCapture } from '../audio/microphone/microphone-capture.ts';
import type { InputStream, LiveAudioGraph } from '../audio/playback/audio-graph.ts';
import type { SocketFactory } from '../audio/text-socket.ts';
import type { Notice } from '../messages/notice.ts';
import type { MicrophoneSource } from './devices/fixed-gain-microphone.ts';

export type SessionHost = Pick<
  HostBridge,
  | 'recordEvent'
  | 'updateOverlay'
  | 'onOverlayRendered'
  | 'appendTranslationHistory'
  | 'recallMemoryForSentence'
  | 'updateMemoryWorkingContext'
  | 'noSpeechReminder'
> & {
  confirmHostedOpeningPlayed(sessionId: string): Promise<HostedSessionView>;
  getMembershipStatus(): Promise<ServiceState>;
  /** Asks the service. */
  refreshMembership(): Promise<ServiceState>;
};

type ServiceState = Pick<MembershipSnapshot, 'serverReachable'>;

export interface SessionMedia extends MicrophoneSource<InputStream> {
  captureMicrophone(stream: InputStream, highPassHz: number): Promise<MicrophoneCapture>;
  createAudioGraph(latency?: AudioContextOptions['latencyHint']): LiveAudioGraph;
  readonly openSocket: SocketFactory;
  /** Returns the function that unsubscribes. */
  onNetworkOnline(listener: () => void): () => void;
}

/** A `PlatformConnectionView`. The direct platform route sends neither a voice address nor an opening. */
export interface HostedSessionView {
  readonly sessionId: string;
  readonly urls: { readonly translation: string; readonly tts?: string };
  readonly translationOutputMode: string;
  readonly nativeAudioWithOpeningTts: boolean;
  readonly aiOpening?: {
    readonly enabled: boolean;
    readonly completed: boolean;
    readonly text?: string;
    readonly text_sha256?: string;
  };
}

/** What a session reads of a `MemorySessionContext`. */
export interface SessionMemory {
  readonly enabled: boolean;
  readonly appliedCount: number;
  readonly phrases: PhraseMap;
}

interface Versioned {
  readonly id: string;
  readonly version: number;
}

/** The window's state as it is at the moment of the call. */
export interface WindowFacts {
  readonly bootstrapReply: Pick<BootstrapReply, 'packaged' | 'styleCatalog' | 'directGateway'>;
  readonly directStatuses: DirectStatuses;
  readonly hostedSession: HostedSessionView | null;
  /** A device that is plugged into another port gets another id than at the start. */
  readonly microphoneId: string;
  readonly outputDeviceId: string;
  readonly liveRunning: boolean;
  readonly translationPaused: boolean;
  readonly inputHeld: boolean;
  /** For sound that comes late. */
  readonly wasInputHeldAt: (capturedAtMs: number) => boolean;
  readonly membershipReachable: boolean;
  /** The live start on the monotonic clock, or 0. A pause does not change it. */
  readonly sessionStartedAtMs: number;
  readonly openingPlayedSessions: ReadonlySet<string>;
  readonly currentProductKnowledge: {
    readonly entries: readonly Versioned[];
    readonly context: { readonly currentProduct: Versioned | null };
  } | null;
  readonly currentMarketCompliance: { readonly rules: readonly (Versioned & { readonly status: string })[] } | null;
}

/**
 * The texts that a session writes into the workbench. Of these, the shell shows only the source and the translation, the
 * level, and the messages that are errors. None of these may throw.
 */
export interface SessionDisplay {
  showWorkbenchMessage(...message: [note: string, tone: 'normal' | 'success'] | [notice: Notice, tone: 'error']): void;
  setRuntimeState(state: 'running', label: string): void;
  showSessionStatus(summary: string, detail: string): void;
  /** The two lines of the service settings that a session writes. */
  showServiceStatus(line: 'hostedStatus' | 'providerPolicyStatus', text: string): void;
  showMicrophoneStatus(summary: string, detail: string): void;
  showMicrophoneLevel(percent: number): void;
  showMetric(metric: 'metricSession' | 'metricEvents' | 'metricFirstText', text: string): void;
  showLine(line: 'source' | 'translation' | 'preview', text: string): void;
  /** Fills the correction's source field, unless the seller is typing in it. */
  suggestCorrectionSource(text: string): void;
}

export interface SessionWindow extends SessionDisplay {
  facts(): WindowFacts;
  selectedMicrophoneLabel(): string;
  selectedOutputLabel(): string;
  /** Of the device that the voice plays on, also where it follows the system. Empty while that is not listed. */
  usedOutputLabel(): string;

  /** For the window's own list, which a stop empties. The host's `appendTranslationHistory` keeps the transcript. */
  recordTranslationHistory(key: string, source: string, translation: string): void;
  markSelectedQuestionAnswered(provider: ProviderId, unitId?: string, startTimeMs?: number, endTimeMs?: number): void;
  remindSpeechRisk(text: string): void;
  scheduleMemoryUsageRefresh(): void;

  /** A connection that was given this memory's terms is ready. */
  noteMaterialsSubmitted(memory: SessionMemory): void;
  /** An empty one takes it back. */
  setHistorySaveNotice(notice: string): void;
  noteOpeningPlayed(runtimeSessionId: string): void;
  noteHostedOpeningConfirmed(view: HostedSessionView): void;
  countRecovery(): void;
}

export interface SessionPorts {
  readonly host: SessionHost;
  readonly window: SessionWindow;
  readonly media: SessionMedia;
  readonly timers: Timers;
  /** The monotonic clock, in milliseconds. */
  readonly now: () => number;
}

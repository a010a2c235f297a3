// What the live session calls in the folders above it. The entry fills these with arrows.
import type { ReplyOf } from '../../src/shared/bridge/bridge-sides.ts';
import type { Settings } from '../../src/shared/host/settings.ts';
import type { HostedCatalog, RoutePrice } from '../../src/shared/membership/membership-platform-types.ts';
import type { ProviderId } from '../../src/shared/providers/provider-types.ts';
import type { ConnectionPlan } from '../state/records/live-record.ts';
import type { ProblemArea, ReadinessState, RuntimeState, WorkspaceView } from '../state/view-states.ts';
import type { SessionDisplay } from './session-ports.ts';

export interface AccountForSession {
  resolvedApiConnections(): ConnectionPlan;
  selectedHostedRoute(): HostedCatalog['routes'][number] | null;
  /** The language defaults to the one chosen in the form. */
  isProviderVoiceRoute(route: RoutePrice | null, language?: string): boolean;
  voiceCloneRequested(): boolean;
  clearVoiceCloneSelection(): void;
  resetLiveWallet(): void;
  stopMicrophoneLevelMeter(): void;
  renderMembershipRecovery(): void;
}

/** The session only carries this from before its clean-up to after it. */
export interface SessionEndSummary {
  readonly durationMinutes: number;
  readonly translationCount: number;
  readonly automaticReplyCount: number;
  readonly spokenReplyCount: number;
  readonly waitingReplyCount: number;
  readonly records: readonly { readonly title: string; readonly detail: string; readonly state: string }[];
}

export interface SessionTexts extends Omit<
  SessionDisplay,
  'showWorkbenchMessage' | 'setRuntimeState' | 'suggestCorrectionSource'
> {
  /** Leaves the session's summary as it is. */
  showSessionDetail(detail: string): void;
  /** The two lines of the service settings that a session writes. */
  showServiceStatus(line: 'hostedStatus' | 'providerPolicyStatus', text: string): void;
}

export interface CorrectionPanel extends Pick<SessionDisplay, 'suggestCorrectionSource'> {
  renderLiveCorrectionAvailability(stateText?: string): void;
  /** Both texts are trimmed. */
  readLiveCorrection(): { readonly sourceText: string; readonly targetText: string };
  /** Keeps the button disabled until `work` has ended. Undefined while an earlier correction is under way. */
  whileCorrecting<Result>(work: () => Promise<Result>): Promise<Result | undefined>;
  clearCorrectionTarget(): void;
  markCorrectionRisk(highRisk: boolean): void;
}

export interface WorkbenchForSession extends SessionTexts, CorrectionPanel {
  /** Gives the effective settings of the session, or fails with the text of the first failed step. */
  runLivePreflight(showMessages?: boolean): Promise<Settings>;
  /** Null unless a probe passed recently for the same settings. */
  reusableProbeAgeMs(settings: Settings): number | null;
  showWorkspace(view: WorkspaceView): void;
  /** The buttons and the pill of a start in progress. */
  showStarting(): void;
  /** Disables the stop button until the next runtime state. */
  showStopping(): void;
  /** Empties what the last session left: history rows, summary, open details and the correction's mark. */
  clearSessionViews(): void;
  /** After a passed preflight: a later failure belongs to the area "runtime". */
  clearProblemArea(): void;
  setRuntimeState(state: RuntimeState, label: string, detail?: string): void;
  setReadiness(state: ReadinessState, detail?: string, area?: ProblemArea): void;
  renderLiveTuningStatus(): void;
  renderPauseButton(): void;
  /** The same key again updates its row. */
  recordTranslationHistory(key: string, source: string, translation: string): void;
  clearTranslationHistory(): void;
  buildSessionEndSummary(): SessionEndSummary;
  /** Keeps and draws the summary, and shows the view "ended". */
  showSessionEnd(summary: SessionEndSummary): void;
}

export interface PanelsForSession {
  lockMemoryPanel(): void;
  applyMemorySnapshot(snapshot: ReplyOf<'getMemory'>): void;
  scheduleMemoryUsageRefresh(): void;
  applyProductKnowledge(snapshot: ReplyOf<'getProductKnowledge'>): void;
  applyMarketCompliance(snapshot: ReplyOf<'getMarketCompliance'>): void;
  applyPublicChatStatus(chatStatus: ReplyOf<'getPublicChatStatus'>): void;
  markSelectedQuestionAnswered(
    provider: ProviderId,
    providerUnitId: string,
    startTimeMs: number | null,
    endTimeMs: number | null,
  ): void;
  /** Empties the chat's items, its unseen count and its selection. A start also resets its view and answer marks. */
  clearChatFeed(moment: 'start' | 'stop'): void;
  refreshMaterials(): void;
}

export interface ShellForSession {
  /** Closes an open tour as dismissed. */
  closeOnboardingTour(): void;
}

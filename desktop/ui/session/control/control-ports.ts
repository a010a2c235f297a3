// What the live controls are handed, and the little that its parts share.
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';
import type { AccountPanels } from '../../account/account-panel-types.ts';
import type { UiElements } from '../../state/elements/ui-elements.ts';
import type { MessageLine } from '../../state/message-line.ts';
import type { RendererState } from '../../state/renderer-state.ts';
import type { Panels } from '../../workbench/create-panels.ts';
import type { Workbench } from '../../workbench/create-workbench.ts';
import type { SessionEvents } from '../events/session-events.ts';
import type { LiveTranslationSession } from '../live-translation-session.ts';
import type { SessionDisplay, SessionHost, SessionPorts } from '../session-ports.ts';

export type ControlHost = SessionHost &
  Pick<
    HostBridge,
    | 'confirmHostedQuote'
    | 'startRuntime'
    | 'stopRuntime'
    | 'completeSourceWitnessStop'
    | 'freezeBlindTestSegment'
    | 'getMemorySessionContext'
    | 'addSessionCorrection'
    | 'getMemory'
    | 'getProductKnowledge'
    | 'speechRiskReminder'
  >;

type AccountForControl = Pick<
  AccountPanels,
  | 'resolvedApiConnections'
  | 'selectedHostedRoute'
  | 'isProviderVoiceRoute'
  | 'voiceCloneRequested'
  | 'clearVoiceCloneSelection'
  | 'resetLiveWallet'
  | 'stopMicrophoneLevelMeter'
  | 'renderMembershipRecovery'
  | 'askForAgreements'
>;

type WorkbenchForControl = Pick<
  Workbench,
  | Exclude<keyof SessionDisplay, 'showWorkbenchMessage'>
  | 'runLivePreflight'
  | 'reusableProbeAgeMs'
  | 'showWorkspace'
  | 'showStarting'
  | 'showStopping'
  | 'clearSessionViews'
  | 'clearProblemArea'
  | 'setReadiness'
  | 'renderLiveTuningStatus'
  | 'renderPauseButton'
  | 'recordTranslationHistory'
  | 'clearTranslationHistory'
  | 'buildSessionEndSummary'
  | 'showSessionEnd'
  | 'showSessionDetail'
  | 'renderLiveCorrectionAvailability'
  | 'readLiveCorrection'
  | 'whileCorrecting'
  | 'clearCorrectionTarget'
  | 'markCorrectionRisk'
>;

type PanelsForControl = Pick<
  Panels,
  | 'lockMemoryPanel'
  | 'applyMemorySnapshot'
  | 'scheduleMemoryUsageRefresh'
  | 'applyProductKnowledge'
  | 'applyMarketCompliance'
  | 'applyPublicChatStatus'
  | 'markSelectedQuestionAnswered'
  | 'clearChatFeed'
  | 'refreshMaterials'
>;

/** The shell lies above the live controls. */
export interface ShellForStart {
  /** Closes an open tour as dismissed. */
  closeOnboardingTour(): void;
}

export interface LiveControlPorts extends Pick<SessionPorts, 'media' | 'timers' | 'now'> {
  readonly host: ControlHost;
  readonly elements: Pick<UiElements, 'microphone' | 'output' | 'hostedVoice'>;
  readonly state: RendererState;
  readonly messages: Pick<MessageLine, 'showWorkbenchMessage' | 'showProgress'>;
  readonly account: AccountForControl;
  readonly workbench: WorkbenchForControl;
  readonly panels: PanelsForControl;
  readonly shell: ShellForStart;
  /** Milliseconds since 1970, which do not jump when the computer's clock is set: `steadyNow`. */
  readonly epochNow: () => number;
}

export interface ControlContext extends LiveControlPorts {
  /** For events that name no provider, or that of the running session. */
  events(): SessionEvents;
  /** Makes a session object from what the live record holds, and keeps it there as the current one. */
  openSession(): LiveTranslationSession;
  currentSession(): LiveTranslationSession | null;
}

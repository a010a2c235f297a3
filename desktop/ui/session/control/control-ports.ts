// What session control is handed, and the little that its parts share.
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';
import type { UiElements } from '../../state/elements/ui-elements.ts';
import type { MessageLine } from '../../state/message-line.ts';
import type { RendererState } from '../../state/renderer-state.ts';
import type { SessionEvents } from '../events/session-events.ts';
import type { LiveTranslationSession } from '../live-translation-session.ts';
import type { SessionHost, SessionPorts } from '../session-ports.ts';
import type { AccountForSession, PanelsForSession, ShellForSession, WorkbenchForSession } from '../upward-calls.ts';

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
    | 'createMemoryCandidate'
    | 'getProductKnowledge'
    | 'speechRiskReminder'
  >;

export interface ControlPorts extends Pick<SessionPorts, 'media' | 'timers' | 'now'> {
  readonly host: ControlHost;
  readonly elements: Pick<UiElements, 'microphone' | 'output' | 'hostedVoice'>;
  readonly state: RendererState;
  readonly messages: Pick<MessageLine, 'showWorkbenchMessage'>;
  readonly account: AccountForSession;
  readonly workbench: WorkbenchForSession;
  readonly panels: PanelsForSession;
  readonly shell: ShellForSession;
  /** The wall clock, in milliseconds. */
  readonly epochNow: () => number;
}

export interface ControlContext extends ControlPorts {
  /** For events that name no provider, or that of the running session. */
  events(): SessionEvents;
  /** Makes a session object from what the live record holds, and keeps it there as the current one. */
  openSession(): LiveTranslationSession;
  currentSession(): LiveTranslationSession | null;
}

// What the account panels call in the folders above them. The entry fills these with arrows.
import type { Settings } from '../../src/shared/host/settings.ts';
import type { StopReason } from '../messages/session-stop.ts';
import type { ProblemArea, ReadinessState, SettingsSection, WorkspaceView } from '../state/view-states.ts';

export interface WorkbenchForAccount {
  setReadiness(state: ReadinessState, detail?: string, area?: ProblemArea): void;
  /** The area of the error that the readiness card shows, or null when it shows none. */
  readinessProblem(): ProblemArea | null;
  renderReadinessMembership(): void;
  renderSetupGuide(): void;
  renderLiveCorrectionAvailability(): void;
  /** The one writer of the start, preflight and readiness action buttons. */
  renderStartControls(): void;
  invalidatePreflight(options?: { readonly keepDirectStatuses?: boolean }): void;
  preflightFingerprint(settings: Settings): string;
  /** Returns false when unsaved edits of a connection keep the present section. */
  showSettingsSection(section: SettingsSection): boolean;
  showWorkspace(view: WorkspaceView): void;
  /** Takes away its summary, its transcript and its last sentence. */
  forgetLastSession(): void;
  requestStop(reason?: StopReason): Promise<void>;
  showSubtitleOverlay(): Promise<void>;
}

export interface PanelsForAccount {
  /** Also draws the prepared answers, which come from the settings. */
  renderReplyComposer(): void;
  /** While an entry of the term memory is being edited, its language select is left alone. */
  isEditingMemoryEntry(): boolean;
  /** For every change of the account, the language or the provider. The panel reads its list again only if need be. */
  refreshMaterials(): void;
  /** Hides the problem report's notice and enables its button, after a change of account. */
  resetSupportReport(): void;
  /** The next save would store them for the next member. */
  forgetTypedChatKeys(): void;
}

export interface ShellForAccount {
  selectTranslationService(id: string): Promise<void>;
  /** Tells the shell's subscribers at once, without waiting for its next poll. */
  notifyShell(): void;
}

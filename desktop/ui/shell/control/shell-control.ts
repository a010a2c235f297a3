// Everything that the shell can do. A method fails by rejecting with the Chinese sentence to show.
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';
import type { SavedFile } from '../../../src/shared/bridge/saved-file.ts';
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { UpdateStatus } from '../../../src/shared/host/updates.ts';
import type { CandidateDecision } from '../../../src/shared/memory/memory-types.ts';
import type { SignInHint } from '../../account/account-panel-types.ts';
import type { AlertId } from '../../messages/alerts.ts';
import type { ShellSnapshot, SubtitleStyle } from '../snapshot/shell-snapshot.ts';

export interface Quote {
  readonly hourlyLow: number | null;
  readonly hourlyHigh: number | null;
  readonly balanceYuan: number | null;
  readonly confirmation: 'native';
  readonly reservationYuan: null;
}

export interface TermDraft {
  /** Missing for a new term. */
  readonly id?: string;
  readonly sourceText: string;
  readonly targetText: string;
}

interface StoredTerm extends Required<TermDraft> {
  readonly targetLanguage: string;
}

export interface SavedTerm extends StoredTerm {
  readonly enabled: boolean;
  /** Why the next session does not take it along; empty when it does. */
  readonly whyUnused: string;
}

export interface PendingTerm extends StoredTerm {
  readonly highRisk: boolean;
  /** The saved translation that an approval overwrites; empty when there is no other one. */
  readonly replaced: string;
}

export interface FaqEntry {
  readonly question: string;
  readonly answer: string;
}

export interface EmbeddedView {
  readonly element: HTMLElement;
  dispose(): void;
}

export interface ShellControl {
  /** Builds a new snapshot at each call. */
  getSnapshot(): ShellSnapshot;
  listTranslationHistory: HostBridge['listTranslationHistory'];
  getTranslationHistory: HostBridge['getTranslationHistory'];
  removeTranslationHistory(id: string): Promise<void>;
  exportTranslationHistory: HostBridge['exportTranslationHistory'];
  /** Returns the function that removes the listener. */
  subscribe(listener: () => void): () => void;

  quote(): Promise<Quote>;
  /** Also resolves when the session did not start: the snapshot's phase and notice then say so. */
  start(): Promise<void>;
  setServiceSource(source: Settings['apiSource']): Promise<void>;
  stop(): Promise<void>;
  /** `pressedAtMs` is the time of the seller's press, as its event has it. */
  setInputHeld(held: boolean, pressedAtMs?: number): Promise<void>;

  setService(id: string): Promise<void>;
  setOutput(deviceId: string): Promise<void>;
  setLanguage(code: string): Promise<void>;
  setVoice(id: string): Promise<void>;
  /** Without an id, plays the current voice. */
  previewVoice(id?: string): Promise<void>;
  /** `isBack` is for one that nobody has chosen just now: the seller is told of it. */
  setMicrophone(id: string, isBack?: boolean): Promise<void>;
  setSubtitleStyle(style: Partial<SubtitleStyle>): Promise<void>;
  showOverlay(): Promise<void>;
  hideOverlay(): Promise<void>;

  listTerms(): Promise<readonly SavedTerm[]>;
  listPendingTerms(): Promise<readonly PendingTerm[]>;
  resolvePendingTerm(id: string, action: CandidateDecision, confirmedHighRisk?: boolean): Promise<void>;
  saveTerm(term: TermDraft): Promise<void>;
  removeTerm(id: string): Promise<void>;
  correctCurrent(source: string, target: string, persist: boolean): Promise<void>;

  /** Then asks the services again, which can take long, unless `devicesOnly`: a start goes on to ask them itself. */
  recheckDevices(devicesOnly?: boolean): Promise<void>;
  runRouteTest(): Promise<void>;
  confirmRoute(): Promise<void>;
  installVirtualAudio(): Promise<void>;
  continueWithSubtitles(): Promise<void>;
  enableVoiceOutput(): Promise<void>;
  setLiveCommercePhrases(enabled: boolean): Promise<void>;
  setPublicChat(enabled: boolean, channel?: string): Promise<void>;

  login(identifier: string, password: string): Promise<void>;
  /** Both resolve when their dialog has closed, with what it leaves to the sign-in form. */
  openRegistration(): Promise<SignInHint | null>;
  openPasswordReset(): Promise<SignInHint | null>;
  logout(): Promise<void>;
  openTopup(): Promise<void>;
  /** The snapshot's balance is then the wallet's present one, or unknown. */
  readBalance(): Promise<void>;
  openMoreAccount(): Promise<void>;
  openConsumption(): Promise<void>;
  openHelp(): Promise<void>;
  /** To a file, and also for a seller who cannot sign in. */
  exportReport(): Promise<SavedFile>;
  openComplianceSettings(): Promise<unknown>;
  createComplianceSettingsView(): Promise<EmbeddedView>;

  checkForUpdates(): Promise<UpdateStatus>;
  openUpdateDownload(): Promise<void>;
  dismissUpdate(version: string): Promise<void>;
  confirmAlert(id: AlertId): Promise<void>;

  reviewAgreements(): Promise<unknown>;
  openAbout(): Promise<unknown>;
  openPricing(): Promise<unknown>;
  manageAutoRenew(): Promise<unknown>;
  openComplaint(): Promise<unknown>;
  openPrivacyRequest(): Promise<unknown>;
  openCancellationStatus(): Promise<unknown>;
  /** Resolves with the confirmation to show. */
  sendReport(): Promise<string>;

  listFaq(): Promise<readonly FaqEntry[]>;
  saveFaq(entries: readonly FaqEntry[]): Promise<void>;
  setOnboarding(step: number, completed?: boolean): Promise<void>;
  enterSupportMode(): Promise<void>;
  exitSupportMode(): Promise<void>;
}

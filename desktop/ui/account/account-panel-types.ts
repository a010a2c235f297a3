// What the account panels offer to the folders above them, and what they need.
import type { HostedEvent, DirectWalletStatus } from '../../src/shared/membership/membership-platform-types.ts';
import type {
  LegalResourceAction,
  LoginRequest,
  MembershipEvent,
  MembershipSnapshot,
} from '../../src/shared/membership/membership-types.ts';
import type { Listener } from '../dom/listeners.ts';
import type { StartObstacle } from './membership/membership-view.ts';
import type { SettingsPanelPorts, SettingsPanels } from './settings-panel-types.ts';

export type AccountPorts = Omit<SettingsPanelPorts, 'ensureVodIvezi' | 'renderPaymentHeader' | 'refreshStartReadiness'>;

export interface MembershipGates {
  isPublicBetaService(): boolean;
  isPaidService(): boolean;
  membershipAllowsStart(): boolean;
  startObstacle(): StartObstacle | null;
}

export interface MembershipHub {
  applyMembershipState(snapshot: MembershipSnapshot): void;
  renderMembershipRecovery(): void;
  refreshStartReadiness(): void;
  handleMembershipEvent(event: MembershipEvent): void;
  handleHostedEvent(event: HostedEvent): void;
}

/** What a dialog that ended without a sign-in leaves to the form in which the seller signs in next. */
export interface SignInHint {
  readonly identifier: string;
  readonly text: string;
  readonly tone: 'success' | 'warning';
}

/** The first three reject with the sentence for the seller. The dialogs resolve when they have closed. */
export interface AccountActions {
  signIn(request: LoginRequest): Promise<void>;
  signOut(): Promise<void>;
  reconnectMembershipService(): Promise<void>;
  openRegistrationDialog(): Promise<SignInHint | null>;
  openPasswordResetDialog(): Promise<SignInHint | null>;
}

export interface PrivacySettingsView {
  readonly element: HTMLElement;
  /** Also closes a dialog that the view opened. */
  dispose(): void;
}

interface VoiceCloneChoice {
  voiceCloneRequested(): boolean;
  clearVoiceCloneSelection(): void;
}

export interface ComplianceCenter extends VoiceCloneChoice {
  /** Forgets the former account, if another one or none is signed in now. */
  reset(): void;
  /** Without `force`, an account whose answer is known is not checked again, and a failure is not passed on. */
  refreshAgreements(force?: boolean): Promise<void>;
  /** Whether the public chat has its separate consent. Asks for it when it is missing. */
  ensureVodIvezi(): Promise<boolean>;
  openPrivacySettings(): Promise<void>;
  createPrivacySettingsView(): Promise<PrivacySettingsView>;
}

/** Each resolves when its dialog is open, and rejects when its text cannot be read. */
export type ComplianceResources = Readonly<Record<LegalResourceAction, () => Promise<void>>>;

export type PaymentView = 'home' | 'monthly' | 'more';

export interface PaymentCalls {
  showPaymentView(view: PaymentView): void;
  /** Never rejects. */
  loadMembershipPlans(): Promise<void>;
  renderPaymentHeader(): void;
  stopOrderTimers(): void;
  openTopupDialog(): void;
  /** Reads the wallet anew. Never rejects: without an answer, the balance is unknown. */
  readBalance(): Promise<void>;
  resetLiveWallet(): void;
  /** For the host's event: keeps the running session's balance, and gives each low-balance reminder once. */
  handleDirectWallet(wallet: DirectWalletStatus): void;
}

export interface MemberPanels extends MembershipGates, MembershipHub, AccountActions, PaymentCalls, VoiceCloneChoice {
  readonly complianceCenter: ComplianceCenter;
  readonly complianceResources: ComplianceResources;
  /** After the service has refused something because an agreement was renewed. */
  askForAgreements(): void;
  readonly listeners: readonly Listener[];
}

/** `listeners` holds the rows of all panels of this folder. */
export interface AccountPanels extends SettingsPanels, MemberPanels {}

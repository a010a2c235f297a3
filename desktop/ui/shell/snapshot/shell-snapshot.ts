// Everything that the shell's screens show, as one record of plain data: no element, function or secret.
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { UpdateStatus } from '../../../src/shared/host/updates.ts';
import type { MinuteRates, PriceItem } from '../../../src/shared/membership/bean-pricing.ts';
import type { DirectWalletStatus } from '../../../src/shared/membership/membership-platform-types.ts';
import type { SelectOption } from '../../dom/update.ts';
import type { AlertId } from '../../messages/alerts.ts';
import type { StandingFault } from '../../messages/live-notices.ts';
import type { HostedStopStatus } from '../../state/records/last-session-record.ts';
import type { RecapCounters } from '../../state/records/live-record.ts';
import type { ConnectionFacts } from '../../state/records/running-session.ts';
import type { PlayedVoices } from '../../state/streamed-microphone.ts';
import type { ChatNotice } from '../../workbench/chat/chat-notice.ts';

export type ShellPhase = 'idle' | 'starting' | 'live' | 'stopping' | 'summary' | 'error';

export interface ShellAccount {
  readonly id: string | null;
  readonly label: string;
  /** The membership's status, such as "ACTIVE"; empty when there is none. */
  readonly status: string;
  readonly membershipEndsAt: string | null;
  readonly membershipPermanent: boolean;
}

export interface ShellCheck {
  readonly id: 'microphone' | 'audio' | 'overlay' | 'account' | 'network';
  readonly label: string;
  readonly detail: string;
  readonly status: 'ready' | 'pending' | 'attention';
  readonly blocking: boolean;
  /** What leads on from here: another check, or the place where the seller sees to it. */
  readonly remedy?: 'recheck' | 'agreements' | 'account' | 'service';
}

export interface ShellBalance {
  /** Millionths of a yuan. */
  readonly micro: number | null;
  readonly pricingItems: readonly PriceItem[] | null;
  readonly perMinuteBeans: MinuteRates | null;
  readonly yuan: number | null;
  readonly estimatedMinutes: number | null;
  /** Yuan an hour for typical speech. */
  readonly hourlyLow: number | null;
  /** Yuan an hour for continuous speech. */
  readonly hourlyHigh: number | null;
}

/** The running or the last session of the signed-in account. */
export interface ShellSession {
  readonly id: string;
  /** The stop is still finishing the last sentences. */
  readonly draining: boolean;
  /** The seller has stopped the start, which has yet to end. */
  readonly cancelling: boolean;
  readonly elapsedSeconds: number;
  readonly costYuan: number | null;
  readonly settlement: HostedStopStatus['state'] | 'ACTIVE' | null;
  /** Why it was interrupted; empty when the seller stopped. */
  readonly reason: string;
  readonly recap: RecapCounters | null;
}

export interface ShellCaption {
  readonly id: string;
  readonly source: string;
  readonly translation: string;
}

export interface ShellComment extends ShellCaption {
  readonly author: string;
  /** Why it has no translation, once that has failed. */
  readonly translationError?: string;
}

export interface ShellService {
  readonly id: string;
  readonly label: string;
  readonly source: Settings['apiSource'];
  readonly choices: readonly SelectOption[];
  readonly hint: string;
}

export interface ShellOutput {
  readonly id: string;
  readonly label: string;
  readonly isVirtual: boolean;
  readonly systemDefaultVirtual: boolean;
  /** Whatever records the computer's sound has the voice then. */
  readonly playsOnSystemDefault: boolean;
  readonly choices: readonly SelectOption[];
}

export interface SubtitleStyle {
  readonly fontSize: number;
  readonly position: Settings['subtitlePosition'];
  readonly displayMode: Settings['subtitleDisplayMode'];
  readonly clickThrough: boolean;
}

export interface ShellPublicChat {
  readonly available: boolean;
  readonly enabled: boolean;
  readonly handle: string;
  readonly connected: boolean;
  /** What must be mended before the chat works; or empty. */
  readonly problem: string;
  /** Of the running session. */
  readonly notice: ChatNotice | null;
}

export interface ShellSnapshot extends PlayedVoices {
  readonly phase: ShellPhase;
  readonly publicBetaEnabled: boolean;
  readonly paidPolicy: boolean;
  readonly authenticated: boolean;
  /** A session is starting, running or stopping. */
  readonly locked: boolean;
  readonly version: string;
  /** A newer version that the seller has not put off. */
  readonly update: UpdateStatus | null;
  readonly supportAllowed: boolean;
  readonly supportActive: boolean;
  readonly account: ShellAccount;
  readonly checks: readonly ShellCheck[];
  readonly balance: ShellBalance;
  readonly liveWallet: DirectWalletStatus | null;
  readonly walletReminder: string | null;
  readonly session: ShellSession;
  /** At most three, the oldest first. */
  readonly captions: readonly ShellCaption[];
  /** At most fifty, the oldest first. */
  readonly comments: readonly ShellComment[];
  readonly service: ShellService;
  readonly language: string;
  readonly languages: readonly SelectOption[];
  /** The last session played nothing, so the viewers have heard the microphone in the streaming software. */
  readonly microphoneLeftOpen: boolean;
  readonly output: ShellOutput;
  readonly connection: ConnectionFacts;
  /** Of the running session. The standing warning tells it. */
  readonly fault: StandingFault | null;
  readonly inputHeld: boolean;
  readonly audienceQueuedMs: number | null;
  readonly voice: string;
  readonly voices: readonly SelectOption[];
  readonly voicePreviewAllowed: boolean;
  readonly correctionAllowed: boolean;
  readonly correctionHint: string;
  /** Until then, what the devices decide is not known. */
  readonly devicesRead: boolean;
  readonly microphone: string;
  /** Another has taken its place, and the seller has chosen none since. */
  readonly missingMicrophone: string | null;
  readonly microphones: readonly SelectOption[];
  /** From 0 to 1. */
  readonly microphoneLevel: number;
  /** Between sessions: the level meter is open, so a spoken word would be noticed. */
  readonly microphoneListening: boolean;
  readonly subtitle: SubtitleStyle & { readonly visible: boolean };
  readonly liveCommercePhrases: boolean;
  readonly publicChat: ShellPublicChat;
  readonly onboarding: { readonly step: number; readonly completed: boolean };
  readonly virtualAudio: { readonly installed: boolean };
  /** Holds until its cause is gone. */
  readonly standingWarning: string;
  /** Any other warning. Shown while there is no standing one. */
  readonly notice: string;
  /** Of a top-up. Shown while there is no warning. */
  readonly success: string;
  /** The most urgent one that the seller has not confirmed. */
  readonly alert: AlertId | null;
}

export function isSessionActive(phase: ShellPhase): boolean {
  return phase === 'starting' || phase === 'live' || phase === 'stopping';
}

/** The platform's translation costs nothing during the public beta. An own key always does. */
export function translatesForFree({ publicBetaEnabled, service }: ShellSnapshot): boolean {
  return publicBetaEnabled && service.source === 'platform';
}

/** Whether the service has a voice for the language. Otherwise only subtitles are possible. */
export function canSpeak({ languages, language }: Pick<ShellSnapshot, 'languages' | 'language'>): boolean {
  return languages.some(({ id }) => id === language);
}

export function checkOf({ checks }: Pick<ShellSnapshot, 'checks'>, id: ShellCheck['id']): ShellCheck | undefined {
  return checks.find((check) => check.id === id);
}

export function standsInTheWay(check: ShellCheck | undefined): boolean {
  return check !== undefined && check.blocking && check.status !== 'ready';
}

/** What only the seller can see to before a start. With a missing key, one may be tried all the same. */
export function openProblem({ checks }: Pick<ShellSnapshot, 'checks'>): ShellCheck | undefined {
  return checks.find(({ remedy }) => remedy);
}

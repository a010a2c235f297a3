// Builds the snapshot from the window's state and the hidden workbench. Nothing is kept from one call to the next.
import { steadyNow } from '../../../src/shared/timers.ts';
import { maskedPhone } from '../../account/masked-phone.ts';
import { isVirtualDeviceLabel } from '../../session/devices/live-mix-plan.ts';
import { paymentsUiEnabled } from '../../state/payment-flags.ts';
import type { RendererState } from '../../state/renderer-state.ts';
import { isMicrophoneLeftOpen, playedVoices } from '../../state/streamed-microphone.ts';
import { chatNotice } from '../../workbench/chat/chat-notice.ts';
import { readShellPreparation } from '../control/preparation.ts';
import type { ShellPorts } from '../shell-ports.ts';
import type { UpdateNoticeState } from '../widgets/update-notice-state.ts';
import { describeBalance, withoutPaidDemand } from './balance.ts';
import { describeCaptions, describeComments } from './captions.ts';
import { describeChecks } from './checks.ts';
import { shellLanguageChoices } from './languages.ts';
import { readAlert, readNotice, readStandingWarning, standingFault } from './notices.ts';
import { describeOutput } from './output.ts';
import { describeServiceChoices } from './service-choices.ts';
import { describePhase, describeSession } from './session.ts';
import type { ShellAccount, ShellCheck, ShellPublicChat, ShellService, ShellSnapshot } from './shell-snapshot.ts';
import { describeVoices } from './voices.ts';
import type { WorkbenchReader } from './workbench-reader.ts';

/**
 * Gathers everything the screens show into one ShellSnapshot. buildShellSnapshot first lets the
 * state settle on the current account, then works out the values that several fields share, and
 * leaves the rest to the describe and read helpers. Those draw on the same sources, with reader
 * supplying what is taken from the workbench. Facts tied to a session or a wallet are withheld
 * when they do not belong to the account that is signed in.
 */
export interface SnapshotSources extends Pick<ShellPorts, 'state' | 'messages' | 'account' | 'workbench' | 'panels'> {
  readonly reader: WorkbenchReader;
  readonly updateNoticeState: UpdateNoticeState;
  supportModeActive(): boolean;
}

/**
 * Stands in while there is no session or it reports no recovery state, so that the screens can
 * read connection without a null check.
 */
const NOT_RECONNECTING = { reconnecting: false, attempt: 0, unsentMs: 0, heardLateMs: 0, soundDelayMs: 0 };

/**
 * Looked up by settings.apiSource, so a further source needs its own sentence here.
 */
const CORRECTION_HINTS = {
  platform: '本场请先停止，再添加专用词；下一场生效。',
  byok: '本场修改用于后续内容；停播后加入待确认，涉及数字和承诺的内容仅本场保留。',
};

export function buildShellSnapshot(sources: SnapshotSources): ShellSnapshot {
  const { state, messages, account, workbench, panels, reader } = sources;
  // Has to come before every other read: it clears what a previous account left behind, and a
  // value read earlier could still be that account's.
  state.resetIfAccountChanged();
  const { live } = state;
  const settings = state.settings.loaded;
  // While a session holds the lock, the saved settings are shown as they are; otherwise the
  // account panels decide the language and output for the service.
  const { targetLanguage, outputMode } = live.locked ? settings : account.choiceForService();
  const signedIn = state.account.signedInAccountId !== null;
  // Guards the wallet, captions, comments and session voices' surroundings below: after a change
  // of account, the last session's content must not appear under the new one.
  const ownSession = state.lastSession.belongsToAccount;
  // A pause counts only while the session runs; a paused flag without a running session does not
  // hold the input.
  const inputHeld = live.liveRunning && live.paused;
  // Decides whether a queue of unplayed speech is reported at all. With voice output and a running
  // session, a pause or a stop in progress turns it false, and audienceQueuedMs becomes null
  // rather than 0.
  const speaking = live.liveRunning && !live.sessionStopGate.stopping && outputMode === 'voice' && !inputHeld;
  // Read once and used twice, so the described output and the virtualAudio flag come from the same
  // device list.
  const outputs = reader.outputs();
  const output = describeOutput(outputs, settings.outputDeviceId, reader.chosenOutputLabel());
  // A wallet not yet read gives null, while an empty one keeps its 0; the two must stay apart for
  // describeBalance.
  const micro = state.account.walletSnapshot?.availableMicro ?? null;
  // Signed out, the balance is described from nulls, so no amount and no price appears. Fields
  // spread in from playedVoices and describeVoices are overwritten by a later field of the same
  // name, so the order of these entries matters if names ever meet.
  return {
    phase: describePhase(state, reader.runtimeFailed()),
    publicBetaEnabled: account.isPublicBetaService(),
    paidPolicy: account.isPaidService(),
    authenticated: state.account.membershipState?.authenticated === true,
    locked: live.locked,
    version: state.startup.bootstrapReply?.version ?? '',
    update: sources.updateNoticeState.available(),
    supportAllowed: state.startup.bootstrapReply?.supportModeAllowed === true,
    supportActive: sources.supportModeActive(),
    account: readAccount(state),
    checks: readChecks(sources, output.isVirtual),
    balance: signedIn ? describeBalance(micro, account.currentPriceItems()) : describeBalance(null, null),
    liveWallet: ownSession ? live.liveWallet : null,
    walletReminder: ownSession ? live.walletReminder : null,
    session: describeSession(state, steadyNow()),
    captions: ownSession && live.liveRunning ? describeCaptions(workbench.newestSentences(), reader.currentLine()) : [],
    comments: ownSession ? describeComments(panels.publicChatItems()) : [],
    service: readService(sources),
    language: targetLanguage,
    languages: shellLanguageChoices(account.spokenLanguages()),
    ...playedVoices(settings, outputMode),
    microphoneLeftOpen: isMicrophoneLeftOpen(),
    output,
    connection: live.currentSession?.translationRecoveryState ?? NOT_RECONNECTING,
    fault: standingFault(state),
    inputHeld,
    audienceQueuedMs: speaking ? (live.currentSession?.audienceQueuedMs ?? null) : null,
    ...describeVoices(sources, reader),
    voicePreviewAllowed: reader.voicePreviewAllowed(),
    correctionAllowed: live.liveRunning && reader.correctionEnabled(),
    correctionHint: CORRECTION_HINTS[settings.apiSource],
    devicesRead: state.startup.devicesRead,
    microphone: settings.microphoneId,
    missingMicrophone: state.settings.missingMicrophoneId,
    microphones: reader.microphones(),
    microphoneLevel: reader.microphoneLevel(),
    microphoneListening: account.levelMeterRuns(),
    subtitle: {
      visible: workbench.subtitleOverlayShown(),
      fontSize: settings.subtitleFontSize,
      position: settings.subtitlePosition,
      displayMode: settings.subtitleDisplayMode,
      clickThrough: settings.overlayClickThrough,
    },
    liveCommercePhrases: settings.liveCommercePhrases,
    publicChat: readPublicChat(state),
    onboarding: readShellPreparation(account.audioRoutingWizard),
    virtualAudio: { installed: outputs.some(({ label }) => isVirtualDeviceLabel(label)) },
    standingWarning: readStandingWarning(state, workbench.subtitleOverlayShown()),
    notice: readNotice(state, messages.shown(), reader),
    success: paymentsUiEnabled() ? reader.paymentSuccess() : '',
    alert: readAlert(state),
  };
}

function readAccount({ account }: RendererState): ShellAccount {
  const id = account.signedInAccountId;
  const membership = account.membershipState?.membership;
  const status = account.membershipStatus ?? '';
  // Without an account, the end date and permanence are withheld, but the status is still passed
  // on.
  if (id === null) return { id, label: '未登录', status, membershipEndsAt: null, membershipPermanent: false };
  // The phone is shown, masked, only if the profile carries the same account id. A profile that is
  // absent or belongs to another account gives 已登录 instead.
  return {
    id,
    label: account.membershipProfile?.accountId === id ? maskedPhone(account.membershipProfile.phone) : '已登录',
    status,
    membershipEndsAt: membership?.endsAt ?? null,
    membershipPermanent: status === 'ACTIVE' && membership?.endsAt === null,
  };
}

/**
 * outputIsVirtual is handed in from the output already described, so the check and the output
 * field cannot disagree.
 */
function readChecks({ state, account, workbench, reader }: SnapshotSources, outputIsVirtual: boolean): ShellCheck[] {
  // Asked once, so the test for an obstacle and the text that is reworded belong to the same
  // answer.
  const obstacle = account.startObstacle();
  // The obstacle is copied before its text is changed, which leaves the account panels' own object
  // as it was. A key can be missing only with the byok source, and the server counts as
  // unreachable only on an explicit false; a membership state not read yet raises no alarm.
  return describeChecks({
    microphoneCount: account.microphoneCount(),
    microphone: reader.chosenMicrophone(),
    microphoneHeard: account.heardMicrophoneId() === state.settings.loaded.microphoneId,
    routeConfirmed: account.audioRoutingWizard.completed(),
    outputIsVirtual,
    overlayVisible: workbench.subtitleOverlayShown(),
    accountObstacle: obstacle && { ...obstacle, text: withoutPaidDemand(obstacle.text, state.account) },
    // The reset at a change of account empties it, so it can only name the account that is signed in.
    serviceUnsaved: state.service.unsavedServiceAccountId !== null,
    keyMissing: state.settings.loaded.apiSource === 'byok' && !account.isTranslationServiceReady(state.settings.loaded),
    serverUnreachable: state.account.membershipState?.serverReachable === false,
  });
}

/**
 * Saved settings, live connections and credential states are joined here, so that
 * describeServiceChoices needs no access to the window's state.
 */
function readService({ state, account }: SnapshotSources): ShellService {
  return describeServiceChoices({
    settings: state.settings.loaded,
    signedIn: state.account.signedInAccountId !== null,
    connections: state.service.apiConnectionState.connections,
    resolved: account.resolvedApiConnections().translation,
    credentials: state.service.currentCredentialStatuses,
  });
}

/**
 * One shared object for every signed-out snapshot, so it must not be changed by whoever receives
 * it.
 */
const NO_CHAT = { available: false, enabled: false, handle: '', connected: false, problem: '', notice: null };

function readPublicChat({ account, live, service, settings, stores, lastSession }: RendererState): ShellPublicChat {
  // Returns before the saved channel is read, so the handle set up in the settings does not show
  // while nobody is signed in.
  if (account.signedInAccountId === null) return NO_CHAT;
  const status = stores.currentPublicChatStatus;
  // A status may outlive its session, so connected also asks that the last session belongs to this
  // account, and a notice appears only while one is running. The problem text has neither
  // condition. Credentials not read yet count as unavailable.
  return {
    available: service.currentCredentialStatuses?.vodivezi?.configured === true,
    enabled: settings.loaded.publicChat.enabled,
    handle: settings.loaded.publicChat.channel,
    connected: lastSession.belongsToAccount && status?.connectionState === 'connected',
    problem: status?.problem?.text ?? '',
    notice: status && live.liveRunning ? chatNotice(status) : null,
  };
}

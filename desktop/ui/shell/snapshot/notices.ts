// What the banners say. A fault that lasts is read from the state, because the next message would wipe it off the line.
import type { AlertId } from '../../messages/alerts.ts';
import { isPassingNotice, LIVE_NOTICES } from '../../messages/live-notices.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import { userMessageOrEmpty } from '../../messages/user-message.ts';
import { STANDING_FAULTS, type StandingFault } from '../../state/records/running-session.ts';
import type { RendererState } from '../../state/renderer-state.ts';
import { withoutPaidDemand } from './balance.ts';
import { isOutputMissing } from './output.ts';
import { hasOwnKey } from './service-choices.ts';
import type { WorkbenchReader } from './workbench-reader.ts';

export function standingFault({ live }: RendererState): StandingFault | null {
  if (!live.liveRunning) return null;
  return live.currentSession?.standingFault ?? (live.outputDeviceLost ? 'outputLost' : null);
}

function missingOutput({ live, account, settings }: RendererState, reader: WorkbenchReader): string {
  if (live.liveRunning) return '';
  const { outputMode, outputDeviceId } = settings.loaded;
  const missing = isOutputMissing(reader.outputs(), outputDeviceId);
  return missing && outputMode === 'voice' && account.signedInAccountId !== null ? LIVE_NOTICES.outputMissing : '';
}

/** An error was looked up when it was written. */
function lineNotice({ text, tone }: ReturnType<WorkbenchReader['message']>): string {
  if (tone === 'error') return text;
  return tone === 'warning' ? userMessageOrEmpty(text) : '';
}

/** Whoever has only the platform would end the sale for another service, and then could not start at all. */
function faultText(fault: StandingFault, { live, service }: RendererState): string {
  if (fault === 'serviceAway' && live.sessionStopGate.stopping) return LIVE_NOTICES.stopWaitsForService;
  const { apiConnectionState, currentCredentialStatuses: credentials } = service;
  const canChange =
    live.activeSessionSettings?.apiSource === 'byok' ||
    hasOwnKey({ connections: apiConnectionState.connections, credentials });
  return LIVE_NOTICES[fault === 'serviceAway' && !canChange ? 'onlyServiceAway' : fault];
}

function audienceWarning(state: RendererState, subtitlesShown: boolean): string {
  const { liveRunning, activeSessionSettings } = state.live;
  const fault = standingFault(state);
  if (fault && STANDING_FAULTS[fault] === 'nothing') return faultText(fault, state);
  const outputMode = activeSessionSettings?.outputMode;
  const hearsNothing = fault !== null || outputMode === 'subtitles';
  // Without a translation there is nothing to read, whether or not the window is open.
  if (liveRunning && hearsNothing && !subtitlesShown && outputMode !== 'original')
    // Who wants no subtitles has closed them himself, and would look for the fault there.
    return fault === 'outputLost' ? LIVE_NOTICES.outputLostUnseen : LIVE_NOTICES.subtitlesClosed;
  return fault ? LIVE_NOTICES[fault] : '';
}

function offlineWarning({ live, account }: RendererState): string {
  const { serverReachable, offlineGraceUntil } = account.membershipState ?? {};
  // A service that answers may still fail on the sale's heartbeats.
  if (!live.liveRunning || (serverReachable !== false && !offlineGraceUntil)) return '';
  if (!live.currentSession?.translationRecoveryState.reconnecting) return LIVE_NOTICES.membershipOffline;
  return live.sessionStopGate.stopping ? LIVE_NOTICES.stopWaitsForService : LIVE_NOTICES.outage;
}

/**
 * What is said in a pause is private, and is never sent. A seller must not read that the viewers get it, nor that they will once
 * his microphone, his headphones or the service is back. Nor would it help to repeat there what they have missed.
 */
const asInPause = (text: string) =>
  text
    .replace(/补上.{2,5}说的话/, '$&，但暂停中说的不会翻译')
    .replace('翻译仍在继续', '可以随时继续翻译')
    .replace('恢复后会自动继续，并补上', '恢复后会补上')
    .replace(/翻译会自动继续|译音会自动恢复/, `再点“${SHELL_TEXT.resumeTranslation}”`)
    .replace('请再说一遍', `请点“${SHELL_TEXT.resumeTranslation}”后再说一遍`);

/** A stop has sealed the microphone, also while it still waits for the last sentences. Nothing said there is translated. */
function asItStands(text: string, { paused, sessionStopGate }: RendererState['live']): string {
  const possible = sessionStopGate.stopping ? text.replace('请再说一遍', '请重新开始翻译后再说一遍') : text;
  return paused ? asInPause(possible) : possible;
}

/** It holds until its cause is gone, whatever else happens meanwhile. */
export function readStandingWarning(state: RendererState, subtitlesShown: boolean): string {
  const warning =
    // The stop that follows it would wipe it off the line.
    state.account.signInLostNotice ||
    audienceWarning(state, subtitlesShown) ||
    (state.live.currentSession?.hasLostSpeech ? LIVE_NOTICES.speechLost : '') ||
    offlineWarning(state);
  return asItStands(warning, state.live);
}

/** On a full disk, the notice on the record stands all evening, and these would never be read behind it. */
function precedesRecord({ live, lastSession }: RendererState, text: string): boolean {
  const startFailed = !live.liveRunning && !lastSession.hasEnded;
  return startFailed || isPassingNotice(text);
}

export function readNotice(state: RendererState, reader: WorkbenchReader): string {
  const news = withoutPaidDemand(lineNotice(reader.message()), state.account);
  const record = state.lastSession.historySaveNotice;
  const [first, second] = precedesRecord(state, news) ? [news, record] : [record, news];
  return asItStands(first || second || missingOutput(state, reader), state.live);
}

/** They advise the platform service. Whoever uses it has followed them, or has old keys that nothing needs. */
const OWN_KEY_ALERTS: readonly AlertId[] = ['api-connections-damaged', 'keys-unreadable', 'model-outdated'];

/** The host remembers a rebuilt memory from one run to the next, and refuses a voice until it is confirmed. */
export function readAlert({ alerts, stores, settings }: RendererState): AlertId | null {
  const recovery = stores.currentMemory?.recovery;
  if (!recovery?.requiresAcknowledgement || recovery.acknowledged)
    return alerts.mostUrgent(settings.loaded.apiSource === 'platform' ? OWN_KEY_ALERTS : []) ?? null;
  return recovery.kind === 'unavailable' ? 'memory-unavailable' : 'memory-rebuilt';
}

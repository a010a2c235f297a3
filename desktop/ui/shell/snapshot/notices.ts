// What the banners say. A fault that lasts is read from the state, because the next message would wipe it off the line.
import type { AlertId } from '../../messages/alerts.ts';
import { LIVE_FAULTS, LIVE_NOTICES, needsSubtitles, type StandingFault } from '../../messages/live-notices.ts';
import type { Notice } from '../../messages/notice.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import type { MessageLine } from '../../state/message-line.ts';
import type { RendererState } from '../../state/renderer-state.ts';
import { withoutPaidDemand } from './balance.ts';
import { isOutputMissing } from './output.ts';
import { hasOwnKey } from './service-choices.ts';
import type { WorkbenchReader } from './workbench-reader.ts';

export function standingFault({ live }: RendererState): StandingFault | null {
  if (!live.liveRunning) return null;
  return live.currentSession?.standingFault ?? (live.outputDeviceLost ? 'outputLost' : null);
}

/** A stop has closed the microphone, also while it still waits for the last sentences. */
function wordsNow(notice: Notice, { paused, sessionStopGate }: RendererState['live']): string {
  if (sessionStopGate.stopping) return notice.ending;
  return paused ? notice.paused : notice.running;
}

/** Whoever has only the platform would end the sale for another service, and then could not start at all. */
function hasOtherService({ live, service }: RendererState): boolean {
  const { apiConnectionState, currentCredentialStatuses: credentials } = service;
  const usesOwnKey = live.activeSessionSettings?.apiSource === 'byok';
  return usesOwnKey || hasOwnKey({ connections: apiConnectionState.connections, credentials });
}

function isOffline({ live, account }: RendererState): boolean {
  const { serverReachable, offlineGraceUntil } = account.membershipState ?? {};
  // A service that answers may still fail on the sale's heartbeats.
  return live.liveRunning && (serverReachable === false || Boolean(offlineGraceUntil));
}

/** It holds until its cause is gone, whatever else happens meanwhile. */
export function readStandingWarning(state: RendererState, subtitlesShown: boolean): string {
  const { liveRunning, activeSessionSettings, currentSession } = state.live;
  const fault = standingFault(state);
  const isUnseen = liveRunning && !subtitlesShown && needsSubtitles(fault, activeSessionSettings?.outputMode);
  const offline = isOffline(state);
  const mostUrgentFirst = [
    fault === 'serviceAway' && !hasOtherService(state) && LIVE_NOTICES.onlyServiceAway,
    // Who wants no subtitles has closed them himself, and would look for the fault there.
    isUnseen && (fault === 'outputLost' ? LIVE_NOTICES.outputLostUnseen : LIVE_NOTICES.subtitlesClosed),
    // What waits for the network is spoken only once, as soon as that is back. The output has to be there by then.
    fault && (LIVE_FAULTS[fault].viewersGet === 'nothing' || fault === 'outputLost') && LIVE_FAULTS[fault],
    offline && currentSession?.translationRecoveryState.reconnecting && LIVE_NOTICES.outage,
    fault && LIVE_FAULTS[fault],
    currentSession?.hasLostSpeech && LIVE_NOTICES.speechLost,
    offline && LIVE_NOTICES.membershipOffline,
  ];
  const texts = mostUrgentFirst.map((notice) => (notice ? wordsNow(notice, state.live) : ''));
  // The stop that follows it would wipe it off the line.
  return state.account.signInLostNotice || (texts.find(Boolean) ?? '');
}

function missingOutput({ live, account, settings }: RendererState, reader: WorkbenchReader): string {
  if (live.liveRunning) return '';
  const { outputMode, outputDeviceId } = settings.loaded;
  const missing = isOutputMissing(reader.outputs(), outputDeviceId);
  return missing && outputMode === 'voice' && account.signedInAccountId !== null ? SESSION_REFUSALS.outputMissing : '';
}

export function readNotice(
  state: RendererState,
  { notice, tone }: ReturnType<MessageLine['shown']>,
  reader: WorkbenchReader,
): string {
  const { live, lastSession, account } = state;
  const isNews = tone === 'error' || tone === 'warning';
  const news = isNews ? withoutPaidDemand(wordsNow(notice, live), account) : '';
  const record = lastSession.historySaveNotice;
  const startFailed = !live.liveRunning && !lastSession.hasEnded;
  // On a full disk, the notice on the record stands all evening, and these would never be read behind it.
  const precedesRecord = startFailed || notice.tellsOf === 'moment';
  return (precedesRecord ? news || record : record || news) || missingOutput(state, reader);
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

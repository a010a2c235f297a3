// Makes a session object, and joins its window port to the state and the panels.
import { outputNameOf, selectedOutputLabel, usedOutputId } from '../../state/form-readers.ts';
import { LiveTranslationSession } from '../live-translation-session.ts';
import { remindSpeechRisk } from '../sentences/speech-risk.ts';
import type { HostedSessionView, SessionWindow, WindowFacts } from '../session-ports.ts';
import type { ControlContext } from './control-ports.ts';

/**
 * Builds the port through which a session reads the state and reaches the panels. Its closures
 * look into the shared state when they are called, so a long session sees later changes of
 * settings. Each session needs a port of its own, because the variable below must not pass from
 * one session to the next.
 */
function sessionWindow(ctx: ControlContext, openingPlayedSessions: Set<string>): SessionWindow {
  const { host, elements, workbench, panels, messages } = ctx;
  const { account, live, lastSession, probe, settings, startup, stores } = ctx.state;
  // Stays null until noteHostedOpeningConfirmed stores a view. From then on facts hands out that
  // view in place of live.hostedSession, but still gives the empty value once live.hostedSession
  // is gone.
  let viewAfterOpening: HostedSessionView | null = null;

  function facts(): WindowFacts {
    const { bootstrapReply } = startup;
    if (!bootstrapReply) throw new Error('A session needs the start-up record');
    // Built anew at each call, so a caller that keeps the result keeps old values. Statuses from
    // the probe win over those of the start-up reply. A membership state that is not known yet
    // counts as reachable, since just an explicit false denies it.
    return {
      bootstrapReply,
      directStatuses: probe.directStatuses ?? bootstrapReply.directStatuses,
      hostedSession: live.hostedSession && (viewAfterOpening ?? live.hostedSession),
      microphoneId: settings.loaded.microphoneId,
      outputDeviceId: settings.loaded.outputDeviceId,
      liveRunning: live.liveRunning,
      translationPaused: live.translationPaused,
      inputHeld: live.inputHeld,
      // Sound can be handled later than it was captured, so this question carries the capture
      // time, while inputHeld tells of the present moment.
      wasInputHeldAt: (capturedAtMs) => live.wasInputHeldAt(capturedAtMs),
      membershipReachable: account.membershipState?.serverReachable !== false,
      sessionStartedAtMs: live.sessionStartedAtMs,
      openingPlayedSessions,
      currentProductKnowledge: stores.currentProductKnowledge,
      currentMarketCompliance: stores.currentMarketCompliance,
    };
  }

  return {
    facts,
    selectedMicrophoneLabel: () => elements.microphone.selectedOptions[0]?.textContent.trim() ?? '',
    selectedOutputLabel: () => selectedOutputLabel(elements),
    usedOutputLabel: () => outputNameOf(usedOutputId(settings.loaded.outputDeviceId), elements),

    showWorkbenchMessage(text, tone) {
      if (tone === 'error') messages.showWorkbenchMessage(text, tone);
      else messages.showProgress(text, tone);
    },
    setRuntimeState: workbench.setRuntimeState,
    showSessionStatus: workbench.showSessionStatus,
    showServiceStatus: workbench.showServiceStatus,
    showMicrophoneStatus: workbench.showMicrophoneStatus,
    showMicrophoneLevel: workbench.showMicrophoneLevel,
    showMetric: workbench.showMetric,
    showLine: workbench.showLine,
    suggestCorrectionSource: workbench.suggestCorrectionSource,
    recordTranslationHistory: workbench.recordTranslationHistory,
    scheduleMemoryUsageRefresh: panels.scheduleMemoryUsageRefresh,
    // The ?? operator replaces a missing time by null but keeps a start time of 0, which || would
    // lose.
    markSelectedQuestionAnswered: (provider, unitId, startTimeMs, endTimeMs) =>
      panels.markSelectedQuestionAnswered(provider, unitId ?? '', startTimeMs ?? null, endTimeMs ?? null),
    remindSpeechRisk: (text) => remindSpeechRisk(text, host, live),

    // Compares by identity, so that a late report about another session's memory does not mark the
    // present one as submitted.
    noteMaterialsSubmitted(memory) {
      if (memory !== live.sessionMemoryContext) return;
      live.setMaterialsContextSubmitted(true);
      panels.refreshMaterials();
    },
    setHistorySaveNotice: (notice) => lastSession.setHistorySaveNotice(notice),
    noteOpeningPlayed: (runtimeSessionId) => void openingPlayedSessions.add(runtimeSessionId),
    noteHostedOpeningConfirmed: (view) => void (viewAfterOpening = view),
    countRecovery: () => live.countRecap('recoveries'),
  };
}

/**
 * The start must have put the settings and the memory context into the live state before this
 * call, or it throws.
 */
export function openSession(ctx: ControlContext, openingPlayedSessions: Set<string>): LiveTranslationSession {
  const { host, media, timers, now } = ctx;
  const { live } = ctx.state;
  const { activeSessionSettings: settings, sessionMemoryContext: memoryContext } = live;
  if (!settings || !memoryContext) throw new Error('A session object needs a live session');
  const { runtimeSessionId: memorySessionId, apiConnectionPlan, translationTuning, aiOpeningText } = live;
  const { connectedBefore } = live;
  const session = new LiveTranslationSession(
    { settings, memoryContext, memorySessionId, apiConnectionPlan, translationTuning, aiOpeningText, connectedBefore },
    { host, media, timers, now, window: sessionWindow(ctx, openingPlayedSessions) },
  );
  live.attachSession(session);
  return session;
}

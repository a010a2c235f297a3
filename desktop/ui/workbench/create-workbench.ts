// Puts the workbench together: its frame, the readiness card, the preflight and the session's history.
import { createLiveCorrection } from './frame/live-correction.ts';
import { moreMenuListeners } from './frame/more-menu.ts';
import { createNavigation } from './frame/navigation.ts';
import { createOverlayCommands } from './frame/overlay-commands.ts';
import { createRuntimeDisplay } from './frame/runtime-display.ts';
import { createSessionDisplay } from './frame/session-display.ts';
import { createStopRequest } from './frame/stop-request.ts';
import { createHistoryList } from './history/history-list.ts';
import { createSessionEndPanel } from './history/session-end-panel.ts';
import { createInvalidatePreflight } from './preflight/invalidate-preflight.ts';
import { createLivePreflight } from './preflight/live-preflight.ts';
import { readinessActionListeners } from './readiness/readiness-action.ts';
import { createReadinessCard } from './readiness/readiness-card.ts';
import { createSetupGuide } from './readiness/setup-guide.ts';
import type { WorkbenchPorts } from './workbench-ports.ts';

/**
 * Follows the returned object, including the entries spread in from the correction and the session
 * display.
 */
export type Workbench = ReturnType<typeof createWorkbench>;

export function createWorkbench(ports: WorkbenchPorts) {
  const { account, panels } = ports;
  // The card comes first because navigation needs its closeReadinessDetail and the preflight needs
  // its two render functions. The card itself gets nothing but the ports.
  const card = createReadinessCard(ports);
  const { setReadiness, renderStartControls } = card;
  const navigation = createNavigation({ ...ports, closeReadinessDetail: card.closeReadinessDetail });
  const { showWorkspace, showSettingsSection, leaveEndedView } = navigation;
  // Depends on both parts above: it sets readiness through the card and can leave the ended view
  // through navigation.
  const preflight = createLivePreflight({ ...ports, setReadiness, renderStartControls, leaveEndedView });
  const { preflightFingerprint, checkFromButton } = preflight;
  // Needs preflightFingerprint, so it must follow the preflight; the runtime display and
  // createInvalidatePreflight in turn need its renderSetupGuide.
  const guide = createSetupGuide({ ...ports, showSettingsSection, preflightFingerprint });
  const { renderSetupGuide } = guide;
  const correction = createLiveCorrection({ ...ports, showWorkspace });
  const overlay = createOverlayCommands(ports);
  const history = createHistoryList(ports);
  // The end panel is handed the history's own sentences, so the history list has to exist first.
  const sessionEnd = createSessionEndPanel({ ...ports, sentences: history.sentences, showWorkspace });
  // Stop and runtime need each other. The function declaration renderStopRequested is hoisted and
  // can be passed here, but its body reads runtime, which is not initialised until further down.
  // Calling it while the stop request is being created would throw a ReferenceError.
  const stop = createStopRequest({ ...ports, renderStopRequested });
  // The wrappers look up their function at the time of the call and pass no arguments on. For
  // renderLiveCorrectionAvailability this matters: its optional parameter replaces the standard
  // state text, so a stray argument would end up in the panel.
  const runtimeStateRenderers = [
    () => panels.renderProductKnowledge(),
    () => panels.renderMarketCompliance(),
    () => account.renderPresenterProfiles(),
    () => panels.lockMemoryPanel(),
    () => correction.calls.renderLiveCorrectionAvailability(),
    () => panels.lockPublicChatConfig(),
    () => account.lockConnectionControls(),
    stop.closeObsoleteStopQuestion,
  ];
  // Created after the parts whose functions it receives: the card, the guide, and the correction
  // and stop entries in the list above.
  const runtime = createRuntimeDisplay({ ...ports, renderSetupGuide, card, runtimeStateRenderers });

  // Breaks the circle between stop and runtime: by the time a stop is requested, runtime is
  // initialised and both the tuning line and the pause button can follow the new state.
  function renderStopRequested(): void {
    runtime.renderLiveTuningStatus();
    runtime.renderPauseButton();
  }

  // This one is returned instead of runtime.showStarting, so that a start also brings the chat
  // configuration's lock up to date.
  function showStarting(): void {
    runtime.showStarting();
    panels.lockPublicChatConfig();
  }

  // Clears what one session left on display in three parts: its end panel, its translation history
  // with the open detail, and the risk mark on the correction panel. A new view that shows session
  // data needs its own line here.
  function clearSessionViews(): void {
    sessionEnd.dropSessionEnd();
    history.closeTranslationDetail();
    history.clearTranslationHistory();
    correction.calls.markCorrectionRisk(false);
  }

  // Besides dropping the remembered session, this leaves the ended view, which would otherwise
  // still be open for a session that is no longer remembered.
  function forgetLastSession(): void {
    sessionEnd.forgetLastSession();
    leaveEndedView();
  }

  // Listed for their listeners, so a new part with listeners has to be added here or its controls
  // stay dead. The more-menu's listeners are put before these and the readiness actions after
  // them.
  const parts = [card, navigation, preflight, guide, correction, overlay, history, sessionEnd, stop, runtime];
  return {
    setReadiness,
    renderStartControls,
    renderReadinessMembership: card.renderReadinessMembership,
    readinessProblem: card.readinessProblem,
    clearProblemArea: card.clearProblemArea,
    renderSetupGuide,

    untilSaved: navigation.untilSaved,
    showWorkspace,
    showSettingsSection,
    showLivePanel: navigation.showLivePanel,
    openMembershipSettings: navigation.openMembershipSettings,
    noteSettingsSaved: navigation.noteSettingsSaved,

    runLivePreflight: preflight.runLivePreflight,
    preflightFingerprint,
    reusableProbeAgeMs: preflight.reusableProbeAgeMs,
    invalidatePreflight: createInvalidatePreflight({ ...ports, setReadiness, renderSetupGuide }),

    ...correction.calls,
    showSubtitleOverlay: overlay.showSubtitleOverlay,
    hideSubtitleOverlay: overlay.hideSubtitleOverlay,
    subtitleOverlayShown: overlay.subtitleOverlayShown,
    renderClickThrough: overlay.renderClickThrough,

    recordTranslationHistory: history.recordTranslationHistory,
    clearTranslationHistory: history.clearTranslationHistory,
    newestSentences: history.newestSentences,
    buildSessionEndSummary: sessionEnd.buildSessionEndSummary,
    showSessionEnd: sessionEnd.showSessionEnd,
    clearSessionViews,
    forgetLastSession,

    requestStop: stop.requestStop,
    setRuntimeState: runtime.setRuntimeState,
    showStarting,
    showStopping: runtime.showStopping,
    renderLiveTuningStatus: runtime.renderLiveTuningStatus,
    renderPauseButton: runtime.renderPauseButton,
    ...createSessionDisplay(ports.elements),

    listeners: [
      ...moreMenuListeners(ports),
      ...parts.flatMap((part) => part.listeners),
      ...readinessActionListeners({ ...ports, checkFromButton, card, navigation }),
    ],
  };
}

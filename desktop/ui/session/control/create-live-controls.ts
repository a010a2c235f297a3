// Puts the main window's live controls together: start, stop, pause and correction around `LiveTranslationSession`.
import type { StopReason } from '../../messages/session-stop.ts';
import { SessionEvents } from '../events/session-events.ts';
import { LiveTranslationSession } from '../live-translation-session.ts';
import type { ControlContext, LiveControlPorts } from './control-ports.ts';
import { createLiveCorrections } from './live-corrections.ts';
import { openSession } from './open-session.ts';
import { createLiveStart } from './start-live.ts';
import { stopLiveTranslation } from './stop-live.ts';
import { toggleTranslationPause } from './translation-pause.ts';

export type LiveControls = ReturnType<typeof createLiveControls>;

export function createLiveControls(ports: LiveControlPorts) {
  const { live } = ports.state;
  const openingPlayedSessions = new Set<string>();
  const ctx: ControlContext = {
    ...ports,
    events: () => new SessionEvents(ports.host, live.activeSessionSettings?.provider ?? 'qwen'),
    openSession: () => openSession(ctx, openingPlayedSessions),
    // The record, which lies in a lower folder, knows only a few members of the session.
    currentSession: () => (live.currentSession instanceof LiveTranslationSession ? live.currentSession : null),
  };
  const corrections = createLiveCorrections(ctx);
  const start = createLiveStart(ctx);

  return {
    startLiveTranslation: start.startLiveTranslation,
    /** Only for `requestStop`. A failure of the session's own stop is raised after the clean-up. */
    stopLiveTranslation(reason: StopReason): Promise<void> {
      start.noteStopReason(reason);
      return stopLiveTranslation(ctx, reason);
    },
    toggleTranslationPause: () => toggleTranslationPause(ctx),
    submitLiveCorrection: corrections.submitLiveCorrection,
  };
}

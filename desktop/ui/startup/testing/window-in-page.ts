// Runs in a test's page: the whole window, with a session that the test drives by hand.
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';
import { createMainWindow } from '../main-window.ts';
import { wireWorkbenchEvents } from '../wiring.ts';

export function startWindow({ bridge }: { readonly bridge: HostBridge }) {
  const parts = createMainWindow(bridge);
  const { workbench, session } = parts;
  const { live } = parts.state;
  // `stops` keeps the reason of each stop in order. `drained` is read anew at each stop, so a test
  // can put a pending promise there and hold the stop halfway.
  const script = { stops: [] as string[], drained: Promise.resolve() };

  // The three methods are replaced on the session object itself, and before `wireWorkbenchEvents`
  // begins the start-up, so what the wiring sets off meets the scripted ones.
  session.startLiveTranslation = async () => {
    workbench.showWorkspace('anchor');
    live.beginStart();
    workbench.showStarting();
    workbench.clearSessionViews();
    const settings = await workbench.runLivePreflight(false);
    live.endStart();
    // A stop may be requested while the preflight is awaited. The start has been ended by then,
    // and the window goes back to idle without a session.
    if (live.liveStopRequested) return workbench.setRuntimeState('idle', '未运行');
    const reply = { id: 'session-1', historyAvailable: true, translationTuning: null, aiOpeningText: null };
    live.acceptStart(reply, settings, { translation: null, voice: null });
    live.goLive({} as never, { epochMs: Date.now(), monotonicMs: 1 });
    workbench.setRuntimeState('running', '真实同传中');
  };
  session.toggleTranslationPause = async () => {
    live.setPaused(!live.translationPaused);
    workbench.setRuntimeState('running', live.translationPaused ? '翻译已暂停' : '真实同传中');
  };
  session.stopLiveTranslation = async (reason) => {
    script.stops.push(reason);
    await script.drained;
    // Built before the history is cleared and the session ended. It is false for a reason such as
    // `window_closed`, or if nothing ran, and then no summary is shown.
    const summary = reason === 'user' && live.liveRunning && workbench.buildSessionEndSummary();
    workbench.clearTranslationHistory();
    live.endSession();
    live.releaseSessionId();
    workbench.setRuntimeState('idle', '未运行');
    if (summary) workbench.showSessionEnd(summary);
  };
  wireWorkbenchEvents(parts);
  return { ...parts, script };
}

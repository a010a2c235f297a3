// Attaches the listeners of every panel and of the page itself, and then begins the start-up.
import { ignoreHeldKeys } from '../dom/held-keys.ts';
import { attachListeners, on, type Listener } from '../dom/listeners.ts';
import { ignoreStrayClicks } from '../dom/stray-clicks.ts';
import { bootstrapRenderer } from './bootstrap-renderer.ts';
import { subscribeToHostEvents } from './host-events.ts';
import type { MainWindow } from './main-window.ts';

function pageListeners({ state, account, workbench }: MainWindow): Listener[] {
  async function followDevices(): Promise<void> {
    account.watchOutputDevice(await account.refreshAudioDevices(false));
  }

  /** The page cannot wait while it goes: the host completes the stop. At `beforeunload` the seller may still keep it. */
  function unload(): Promise<void> | undefined {
    account.stopOrderTimers();
    account.stopVoicePreview();
    account.stopMicrophoneLevelMeter();
    return state.live.stoppable ? workbench.requestStop('window_closed') : undefined;
  }

  /** On another display, Chromium applies the rules for its height only after a change of the window's size or of a sheet. */
  function applyDisplayRules(): void {
    document.adoptedStyleSheets = [new CSSStyleSheet()];
  }

  return [
    on(screen as Screen & EventTarget, 'change', applyDisplayRules),
    on(navigator.mediaDevices, 'devicechange', followDevices),
    on(window, 'pagehide', unload),
    // Also for a form that has no listener of its own: `attachListeners` keeps it from really submitting.
    on(document, 'submit', () => {}),
  ];
}

export function wireWorkbenchEvents(parts: MainWindow): void {
  ignoreHeldKeys(document);
  ignoreStrayClicks(document);
  attachListeners([...parts.listeners, ...pageListeners(parts)], parts.messages.showFailure);
  subscribeToHostEvents(parts);
  void bootstrapRenderer(parts);
}

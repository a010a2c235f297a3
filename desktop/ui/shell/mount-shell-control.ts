// Puts the shell over the workbench, and tells it whenever its snapshot has changed.
import type { ShellForAccount } from '../account/upward-calls.ts';
import { runEvery, whenEnded } from '../dom/lifetime.ts';
import { attachListeners, on } from '../dom/listeners.ts';
import type { ShellForStart } from '../session/control/control-ports.ts';
import { createShellControl } from './control/create-shell-control.ts';
import { profileWasLost } from './control/profile-mark.ts';
import type { ShellControl } from './control/shell-control.ts';
import { followUpdateStatus } from './control/updates.ts';
import { mountShell } from './frame/mount-shell.ts';
import { createShellFacade } from './frame/shell-facade.ts';
import { createLegacySurface } from './legacy/legacy-surface.ts';
import type { ShellPorts } from './shell-ports.ts';
import { buildShellSnapshot } from './snapshot/build.ts';
import { createWorkbenchReader } from './snapshot/workbench-reader.ts';
import { createWorkbenchTour } from './tour/workbench-tour.ts';
import { UpdateNoticeState } from './widgets/update-notice-state.ts';

/**
 * A change that nobody announces reaches the shell at most about this many milliseconds late,
 * timers permitting.
 */
export const POLL_INTERVAL_MS = 200;

export interface Shell extends ShellForAccount, ShellForStart {
  /** Do not use it before the start-up has applied the settings. */
  readonly shellControl: ShellControl;
  /** Replaces the loading line. */
  mountShellControl(root: HTMLElement): void;
  /** For a page that consists of the workbench alone. */
  offerOnboardingTour(): void;
}

/**
 * Subscribers learn of changes in two ways: at once through `notifyShell`, or by the poll, which
 * compares whole snapshots as JSON. Nothing runs before `mountShellControl`.
 */
export function createShell(ports: ShellPorts): Shell {
  const shellSubscribers = new Set<() => void>();
  const updateNoticeState = new UpdateNoticeState();
  const legacy = createLegacySurface(ports);
  const sources = { ...ports, ...legacy, updateNoticeState, reader: createWorkbenchReader(ports.elements) };
  const getSnapshot = () => buildShellSnapshot(sources);
  // `subscribe` and `notifyShell` are function declarations and therefore usable above their text.
  const shellControl = createShellControl({ ...sources, getSnapshot, subscribe, notifyShell });
  // No snapshot's JSON is empty, so an empty text makes the next poll notify in any case.
  let polledText = '';

  // A listener added twice is held once, and the first removal ends it.
  function subscribe(listener: () => void): () => void {
    shellSubscribers.add(listener);
    return () => shellSubscribers.delete(listener);
  }

  function callSubscribers(): void {
    for (const listener of shellSubscribers) listener();
  }

  function notifyShell(): void {
    // What is shown from now on may be over before the next poll, which must then not find everything as it was.
    polledText = '';
    callSubscribers();
  }

  function poll(): void {
    // The snapshot is built anew on every poll, so building it must have no effects, and two equal
    // states must give equal JSON.
    const snapshot = getSnapshot();
    const text = JSON.stringify(snapshot);
    if (text === polledText) return;
    polledText = text;
    // `notifyShell` does not write this itself; the poll after it does, as the emptied text lets
    // it pass.
    legacy.showStandingWarning(snapshot.standingWarning);
    callSubscribers();
  }

  function mountShellControl(root: HTMLElement): void {
    // One signal ends the poll, the listeners and the projection of the dialogs together.
    const pageLife = new AbortController();
    const { signal } = pageLife;
    legacy.prepareLegacySurface(signal);
    const shellFacade = createShellFacade(shellControl);
    followUpdateStatus({ host: ports.host, updateNoticeState, notifyShell }, signal);
    runEvery(POLL_INTERVAL_MS, poll, { signal });
    whenEnded(signal, () => shellSubscribers.clear());
    const listeners = [
      on(legacy.exitButton, 'click', () => shellFacade.exitSupportMode()),
      on(window, 'pagehide', () => pageLife.abort()),
    ];
    attachListeners(listeners, ports.messages.showFailure, signal);
    // Raised before the frame is mounted, so that its first snapshot can already contain the
    // alert.
    if (profileWasLost(ports.state.account.signedInAccountId !== null)) ports.state.alerts.raise('profile-lost');
    mountShell(root, shellFacade);
  }

  const selectTranslationService = shellControl.setService;
  return { shellControl, mountShellControl, notifyShell, selectTranslationService, ...createWorkbenchTour(ports) };
}

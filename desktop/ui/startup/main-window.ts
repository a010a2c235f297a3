// Creates the parts of the main window, from the lowest folder to the highest. No part calls another meanwhile.
import type { HostBridge } from '../../src/shared/bridge/bridge-sides.ts';
import { steadyNow, systemTimers } from '../../src/shared/timers.ts';
import type { AccountPanels } from '../account/account-panel-types.ts';
import { createAccountPanels } from '../account/create-account-panels.ts';
import { createReleaseModes } from '../release/release-modes.ts';
import { browserMedia } from '../session/browser-media.ts';
import { createLiveControls } from '../session/control/create-live-controls.ts';
import { createShell, type Shell } from '../shell/mount-shell-control.ts';
import { createUiElements } from '../state/elements/ui-elements.ts';
import { createMessageLine } from '../state/message-line.ts';
import { createRendererState } from '../state/renderer-state.ts';
import { createPanels, type Panels } from '../workbench/create-panels.ts';
import { createWorkbench, type Workbench } from '../workbench/create-workbench.ts';
import { later } from './later.ts';

/**
 * Inferred from the returned object, so a part added there reaches `wireWorkbenchEvents` without a
 * second declaration.
 */
export type MainWindow = ReturnType<typeof createMainWindow>;

export function createMainWindow(host: HostBridge) {
  const elements = createUiElements();
  // The message line is built from the elements, so they come first. Each spread of `ground`
  // copies only references: the parts that take it share one state, one set of elements and one
  // message line.
  const ground = { host, elements, state: createRendererState(), messages: createMessageLine(elements) };
  // For the calls against the direction of the folders. The folder that makes them also declares them.
  const above = { workbench: later(() => workbench), panels: later(() => panels), shell: later(() => shell) };

  const account: AccountPanels = createAccountPanels({ ...ground, ...above });
  // `session` is a `const` that gets its value further down. Reading it here directly would throw
  // a ReferenceError, so the arrow function puts the read off.
  const workbench: Workbench = createWorkbench({
    ...ground,
    session: later(() => session),
    account,
    panels: above.panels,
  });
  const panels: Panels = createPanels({ ...ground, account, workbench });
  const session = createLiveControls({
    ...ground,
    account,
    workbench,
    panels,
    shell: above.shell,
    media: browserMedia,
    timers: systemTimers,
    // Wrapped, because `performance.now` fails when it is called without `performance` as its
    // receiver.
    now: () => performance.now(),
    epochNow: steadyNow,
  });
  const shell: Shell = createShell({ ...ground, session, account, workbench, panels });
  const release = createReleaseModes(host);

  // Only collected here, in the order account, workbench, panels. `wireWorkbenchEvents` attaches
  // them later, together with the page's own.
  const listeners = [account, workbench, panels].flatMap((part) => part.listeners);
  return { ...ground, session, account, workbench, panels, shell, release, listeners };
}

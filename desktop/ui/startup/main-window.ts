// Creates the parts of the main window, from the lowest folder to the highest. No part calls another meanwhile.
import type { HostBridge } from '../../src/shared/bridge/bridge-sides.ts';
import { createAccountPanels } from '../account/create-account-panels.ts';
import { createShell, type Shell } from '../shell/mount-shell-control.ts';
import { createUiElements } from '../state/elements/ui-elements.ts';
import { createMessageLine } from '../state/message-line.ts';
import { createRendererState } from '../state/renderer-state.ts';
import { createPanels, type Panels } from '../workbench/create-panels.ts';
import { createWorkbench, type Workbench } from '../workbench/create-workbench.ts';
import { later } from './later.ts';
import { unbuiltReleaseModes, unbuiltSessionControl } from './unbuilt.ts';

export type MainWindow = ReturnType<typeof createMainWindow>;

export function createMainWindow(host: HostBridge) {
  const elements = createUiElements();
  const ground = { host, elements, state: createRendererState(), messages: createMessageLine(elements) };
  // For the calls against the direction of the folders. Each folder's `upward-calls.ts` lists those that it may make.
  const above = { workbench: later(() => workbench), panels: later(() => panels), shell: later(() => shell) };

  const session = unbuiltSessionControl();
  const account = createAccountPanels({ ...ground, ...above });
  const workbench: Workbench = createWorkbench({ ...ground, session, account, panels: above.panels });
  const panels: Panels = createPanels({ ...ground, account, workbench });
  const shell: Shell = createShell({ ...ground, session, account, workbench, panels });
  const release = unbuiltReleaseModes();

  const listeners = [account, workbench, panels].flatMap((part) => part.listeners);
  return { ...ground, session, account, workbench, panels, shell, release, listeners };
}

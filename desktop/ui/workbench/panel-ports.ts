// What the workbench's panels are handed. Each panel narrows these to what it uses.
import type { Workbench } from './create-workbench.ts';
import type { PanelActions } from './panel-action.ts';
import type { WorkbenchPorts } from './workbench-ports.ts';

export interface PanelPorts extends Omit<WorkbenchPorts, 'session' | 'panels'> {
  readonly workbench: Workbench;
  readonly actions: PanelActions;
}

/** `PanelPort<'host', 'exportLogs'>` is `{ host: Pick<HostBridge, 'exportLogs'> }`. */
export type PanelPort<Name extends keyof PanelPorts, Members extends keyof PanelPorts[Name]> = {
  readonly [Key in Name]: Pick<PanelPorts[Name], Members>;
};

// What the groups of the control share.
import type { SelectOption } from '../../dom/update.ts';
import type { ShellPorts } from '../shell-ports.ts';
import type { ShellSnapshot } from '../snapshot/shell-snapshot.ts';
import type { WorkbenchReader } from '../snapshot/workbench-reader.ts';

export interface ControlPorts extends ShellPorts {
  readonly reader: WorkbenchReader;
  getSnapshot(): ShellSnapshot;
  notifyShell(): void;
}

/** Returns the enabled choice with this id, or fails with `refusal`: the list may have changed under an open picker. */
export function requireChoice(choices: readonly SelectOption[], id: string, refusal: string): SelectOption {
  const chosen = choices.find((choice) => id && choice.id === id && !choice.disabled);
  if (!chosen) throw new Error(refusal);
  return chosen;
}

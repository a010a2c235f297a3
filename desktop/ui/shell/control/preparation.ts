// How far the seller has come in the four steps of the set-up. It is kept for this computer, not for an account.
import { asRecord, clamp } from '../../../src/shared/values.ts';
import type { AudioRoutingWizard } from '../../account/settings-panel-types.ts';
import { readLocalJson, writeLocalText } from '../../dom/local-storage.ts';
import type { ShellSnapshot } from '../snapshot/shell-snapshot.ts';

const STORAGE_KEY = 'tingfan.shell.preparation.v1';
export const LAST_PREPARATION_STEP = 3;

/** Without a record, a seller who has ever confirmed a sound route counts as set up. */
export function readShellPreparation(wizard: Pick<AudioRoutingWizard, 'confirmedBefore'>): ShellSnapshot['onboarding'] {
  const { step, completed } = asRecord(readLocalJson(STORAGE_KEY));
  if (typeof step !== 'number' || !Number.isInteger(step)) return { step: 0, completed: wizard.confirmedBefore() };
  return { step: clamp(step, 0, LAST_PREPARATION_STEP), completed: completed === true };
}

export function saveShellPreparation(step: number, completed = false): void {
  writeLocalText(STORAGE_KEY, JSON.stringify({ step: clamp(Math.trunc(step), 0, LAST_PREPARATION_STEP), completed }));
}

// Readers of the settings form. The form is real state, also while the workbench is hidden.
import { OUTPUT_MODES, type OutputMode } from '../../src/shared/host/settings.ts';
import { isOneOf } from '../../src/shared/values.ts';
import type { SelectOption } from '../dom/update.ts';
import type { UiElements } from './elements/ui-elements.ts';

export function selectedOutputMode({ outputModeChoices }: Pick<UiElements, 'outputModeChoices'>): OutputMode {
  const mode = outputModeChoices.find((choice) => choice.checked)?.value;
  return isOneOf(mode, OUTPUT_MODES) ? mode : 'voice';
}

export function selectedOutputLabel({ output }: Pick<UiElements, 'output'>): string {
  return output.selectedOptions[0]?.textContent.trim() || '系统默认输出';
}

/** Without a choice the voice follows the system, whose device has its name only under this id. */
export const usedOutputId = (chosenId: string) => chosenId || 'default';

/** Empty while no such output is listed. */
export function outputNameOf(id: string, { output }: Pick<UiElements, 'output'>): string {
  return readSelectOptions(output).find((one) => one.id === id)?.label ?? '';
}

/** Whether the page can send its sound to a chosen device. */
export function audioSinkSelectable(): boolean {
  return 'setSinkId' in AudioContext.prototype;
}

export function readSelectOptions(select: HTMLSelectElement): SelectOption[] {
  return Array.from(select.options, (option) => ({
    id: option.value,
    label: option.textContent || option.value,
    disabled: option.disabled || select.disabled,
  }));
}

// Disabled controls. A control is disabled by its panel's rules (`setDisabled`) or by its own request (`whileBusy`).
import { setAttributes } from './update.ts';

export type Control = HTMLButtonElement | HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** Present only while a control is busy: whether it stays disabled afterwards. */
const DISABLED_AFTER = 'data-disabled-after';

export function isBusy(control: Control): boolean {
  return control.hasAttribute(DISABLED_AFTER);
}

/** Always use this instead of `disabled`: a redraw must not enable a control whose request is still under way. */
export function setDisabled(control: Control, disabled: boolean): void {
  if (isBusy(control)) setAttributes(control, { [DISABLED_AFTER]: disabled });
  else control.toggleAttribute('disabled', disabled);
}

/**
 * Keeps the controls disabled until `work` has ended, and passes on its result or failure. While one of them is busy
 * already, as at a double click, `work` is not called and the result is undefined.
 */
export async function whileBusy<Result>(
  controls: Control | readonly Control[],
  work: () => Promise<Result>,
): Promise<Result | undefined> {
  const all = [controls].flat();
  if (all.some(isBusy)) return undefined;
  const focused = all.find((control) => control === document.activeElement);
  for (const control of all) {
    setAttributes(control, { [DISABLED_AFTER]: control.disabled, 'aria-busy': true });
    control.disabled = true;
  }
  try {
    return await work();
  } finally {
    for (const control of all) {
      control.disabled = control.getAttribute(DISABLED_AFTER) === 'true';
      setAttributes(control, { [DISABLED_AFTER]: null, 'aria-busy': null });
    }
    // A disabled control loses the focus. Give it back, unless the user has moved on.
    if (document.activeElement === document.body) focused?.focus({ preventScroll: true });
  }
}

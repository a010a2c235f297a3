// Disabled controls. A control is disabled by its panel's rules (`setDisabled`) or by its own request (`whileBusy`).
import { setAttributes } from './update.ts';

export type Control = HTMLButtonElement | HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** Present only while a control is busy: whether it stays disabled afterwards. */
const DISABLED_AFTER = 'data-disabled-after';

/** A disabled control cannot hold the focus. These get it when they are enabled, unless the user has moved on. */
const owedFocus = new WeakSet<HTMLElement>();

function applyDisabled(control: Control, disabled: boolean): void {
  if (disabled && control === document.activeElement) owedFocus.add(control);
  control.toggleAttribute('disabled', disabled);
  if (disabled || !owedFocus.delete(control)) return;
  if (document.activeElement === document.body) control.focus({ preventScroll: true });
}

export function focusWhenEnabled(element: HTMLElement): void {
  if (element.matches(':disabled')) owedFocus.add(element);
  else element.focus();
}

export function isBusy(control: Control): boolean {
  return control.hasAttribute(DISABLED_AFTER);
}

/** Always use this instead of `disabled`: a redraw must not enable a control whose request is still under way. */
export function setDisabled(control: Control, disabled: boolean): void {
  if (isBusy(control)) setAttributes(control, { [DISABLED_AFTER]: disabled });
  else applyDisabled(control, disabled);
}

/** For an action that outlives the screen it was begun on: the control is busy for as long as its owner says so. */
export function setBusy(control: Control, busy: boolean, disabled = false): void {
  setAttributes(control, { 'aria-busy': busy || null });
  setDisabled(control, busy || disabled);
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
  for (const control of all) {
    setAttributes(control, { [DISABLED_AFTER]: control.disabled, 'aria-busy': true });
    applyDisabled(control, true);
  }
  try {
    return await work();
  } finally {
    for (const control of all) {
      applyDisabled(control, control.getAttribute(DISABLED_AFTER) === 'true');
      setAttributes(control, { [DISABLED_AFTER]: null, 'aria-busy': null });
    }
  }
}

// Builders for the controls that screens, dialogs and list rows share. Their look is in `styles/controls.css`.
import { shellIcon, type IconName } from './icons.ts';
import { shellElement, shellTextElement, type Child } from './shell-element.ts';
import { setAttributes } from './update.ts';

/** The first five are styled for every page part; the others by the screen that uses them. */
export type ButtonVariant =
  | 'secondary'
  | 'primary'
  | 'danger'
  | 'text'
  | 'icon'
  | 'brand'
  | 'quiet'
  | 'selector'
  | 'primary-action'
  | 'choice'
  | 'nav'
  | 'segment'
  | 'language'
  | 'ready'
  | 'history-row';

/** `onClick` reports its own failures. For an action that may reject, pass null and attach a row of `listeners.ts`. */
export function shellButton(
  label: Child,
  onClick: (() => void) | null,
  variant: ButtonVariant = 'secondary',
  disabled = false,
): HTMLButtonElement {
  const button = shellElement('button', `tf-button tf-button--${variant}`, label);
  button.type = 'button';
  button.disabled = disabled;
  if (onClick) button.addEventListener('click', () => onClick());
  return button;
}

export function shellIconButton(label: string, icon: IconName, onClick: () => void): HTMLButtonElement {
  return setAttributes(shellButton(shellIcon(icon), onClick, 'icon'), { title: label, 'aria-label': label });
}

export function shellInput(placeholder = '', value = '', type = 'text'): HTMLInputElement {
  return Object.assign(shellElement('input', 'tf-input'), { type, placeholder, value });
}

export function shellField(label: string, control: HTMLElement, hint = ''): HTMLLabelElement {
  const caption = shellTextElement('span', label, 'tf-field-label');
  return shellElement('label', 'tf-field', caption, control, hint && shellTextElement('small', hint, 'tf-muted'));
}

export function shellToggle(
  label: string,
  checked: boolean,
  onChange: (checked: boolean) => void,
  disabled = false,
): HTMLLabelElement {
  const box = Object.assign(shellElement('input', 'tf-switch-input'), { type: 'checkbox', checked, disabled });
  box.addEventListener('change', () => onChange(box.checked));
  const control = shellElement('span', 'tf-switch', box, shellElement('span', 'tf-switch-track'));
  return shellElement('label', 'tf-toggle', shellTextElement('span', label), control);
}

/** For the outcome of an action. */
export function statusLine(): HTMLElement {
  return setAttributes(shellElement('p', 'tf-message'), { role: 'status' });
}

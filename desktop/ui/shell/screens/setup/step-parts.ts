// What the steps of the preparation share: a heading, and the buttons that move between them.
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { ShellViewContext } from '../../frame/screen.ts';
import { actionButton } from '../../widgets/action-button.ts';

/** All moves share one run key, so that a double click moves once. */
export const MOVE_KEY = 'onboarding';

export function stepHeading(title: string, note = ''): HTMLElement {
  return shellElement('header', '', shellTextElement('h1', title), note && shellTextElement('p', note, 'tf-muted'));
}

export function nextButton(context: ShellViewContext, step: number, disabled: boolean): HTMLElement {
  const move = () => context.facade.setOnboarding(step);
  return withFocusKey(actionButton(context, SHELL_TEXT.next, MOVE_KEY, move, 'primary', disabled), 'setup-next');
}

export function previousButton(context: ShellViewContext, step: number): HTMLElement {
  const button = actionButton(context, SHELL_TEXT.previous, MOVE_KEY, () => context.facade.setOnboarding(step), 'text');
  button.classList.add('tf-back');
  return withFocusKey(button, 'setup-previous');
}

// The rows and cards from which the sections of the settings are made.
import { shellElement, shellTextElement, type Child } from '../../dom/shell-element.ts';
import { setAttributes } from '../../dom/update.ts';
import type { ShellViewContext } from '../frame/screen.ts';
import { createSelector, type PickedSetting } from './selector.ts';

export function section(title: string, ...content: readonly Child[]): HTMLElement {
  return shellElement('section', 'tf-settings-section', shellTextElement('h2', title), ...content);
}

export function rowCard(...rows: readonly Child[]): HTMLElement {
  return shellElement('div', 'tf-card tf-rows', ...rows);
}

export function settingRow(label: string, ...controls: readonly Child[]): HTMLElement {
  return shellElement('div', 'tf-setting-row', shellTextElement('span', label), ...controls);
}

/** The selector's own name is its value, so the row is a group that carries the label. */
export function selectorRow(
  context: ShellViewContext,
  label: string,
  setting: PickedSetting,
  focusKey: string,
  extra?: Child,
): HTMLElement {
  const row = settingRow(label, createSelector(context, setting, focusKey).element, extra);
  return setAttributes(row, { role: 'group', 'aria-label': label });
}

export function note(text: string): HTMLElement {
  return shellTextElement('small', text, 'tf-muted');
}

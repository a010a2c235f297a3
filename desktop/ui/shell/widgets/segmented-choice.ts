// A row of buttons of which one is the current choice.
import { shellButton } from '../../dom/controls.ts';
import { withFocusKey } from '../../dom/focus-key.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { setAttributes } from '../../dom/update.ts';

export interface SegmentedChoice<Value> {
  readonly element: HTMLElement;
  readonly buttons: readonly HTMLButtonElement[];
  mark(current: Value): void;
}

/** A click only calls `onChoose`: the mark moves by `mark`, so it never shows a choice that was not taken. */
export function segmentedChoice<Value extends string | number>(
  label: string,
  segments: readonly (readonly [value: Value, label: string])[],
  current: Value,
  onChoose: (value: Value) => void,
  disabled = false,
): SegmentedChoice<Value> {
  const buttons = segments.map(([value, text]) =>
    withFocusKey(
      shellButton(text, () => onChoose(value), 'segment', disabled),
      `${label}-${value}`,
    ),
  );

  function mark(chosen: Value): void {
    for (const [index, [value]] of segments.entries())
      setAttributes(buttons[index]!, { 'aria-pressed': value === chosen });
  }

  mark(current);
  const element = setAttributes(shellElement('div', 'tf-segments', ...buttons), { role: 'group', 'aria-label': label });
  return { element, buttons, mark };
}

// The microphone's level as six rising bars.
import { clamp } from '../../../src/shared/values.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { setAttributes } from '../../dom/update.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';

/**
 * Builds the meter once and then shows each new level by changing its attributes and classes in
 * place. `showLevel` relies on the bars being the meter's only children.
 */
const BARS = 6;

/** `level` runs from 0 to 1. */
export function microphoneLevelMeter(level = 0): HTMLElement {
  const meter = shellElement('span', 'tf-level', ...Array.from({ length: BARS }, () => shellElement('span')));
  setAttributes(meter, {
    role: 'meter',
    'aria-label': SHELL_TEXT.microphoneLevel,
    'aria-valuemin': 0,
    'aria-valuemax': 100,
  });
  showLevel(meter, level);
  return meter;
}

export function showLevel(meter: HTMLElement, level: number): void {
  setAttributes(meter, { 'aria-valuenow': Math.round(clamp(level, 0, 1) * 100) });
  // The comparison is strict: 0 lights no bar, and 0.5 lights three, as 0.5 is not above 3/6.
  for (const [index, bar] of Array.from(meter.children).entries()) bar.classList.toggle('is-on', level > index / BARS);
}

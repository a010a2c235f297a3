// The control that chooses the light or dark look, with a line that says whether the choice was saved.
import { shellField } from '../../dom/controls.ts';
import { withFocusKey } from '../../dom/focus-key.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { setAttributes, setOptions, setTextOrHide } from '../../dom/update.ts';
import type { EmbeddedView } from '../control/shell-control.ts';
import { appearanceStatusText, type AppearanceState, type AppearanceStore } from '../frame/appearance.ts';

const LABEL = '外观';
/**
 * The ids are the values handed to the store, and are matched against its `preference`.
 */
const CHOICES = [
  { id: 'system', label: '跟随系统' },
  { id: 'light', label: '浅色' },
  { id: 'dark', label: '深色' },
];

/**
 * The store is the only source of what is shown: a choice goes to it, and its notice redraws the
 * control. The owner must call `dispose`, or the store keeps drawing into a removed element.
 */
export function appearanceSelect(store: AppearanceStore, id: string): EmbeddedView {
  const feedback = shellElement('p', 'tf-appearance-feedback');
  // Derived from `id`, which must therefore be unique on the page: 'look' would give
  // 'look-status'.
  setAttributes(feedback, { id: `${id}-status`, role: 'status', 'aria-live': 'polite' });
  const select = withFocusKey(shellElement('select', 'tf-input tf-appearance-select'), id);
  setAttributes(select, { id, 'aria-label': LABEL, 'aria-describedby': feedback.id });
  const element = shellElement('div', 'tf-appearance', setAttributes(shellField(LABEL, select), { for: id }), feedback);

  function draw(state: AppearanceState): void {
    const text = appearanceStatusText(state);
    setOptions(select, CHOICES, state.preference);
    setTextOrHide(feedback, text);
    setAttributes(element, { 'data-save-failed': state.storageStatus === 'failed' });
  }

  select.addEventListener('change', () => store.setPreference(select.value));
  // The first drawing does not rely on the subscription, which is made only afterwards.
  draw(store.getState());
  return { element, dispose: store.subscribe(draw) };
}

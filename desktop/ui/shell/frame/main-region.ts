// The region that holds the screen. Focus, typed text and highlight go over to the next one; the scroll offset stays with its page.
import { focusWhenEnabled } from '../../dom/busy.ts';
import { catchFocus, findByFocusKey } from '../../dom/focus-key.ts';
import { LatestLifetime, runAfter } from '../../dom/lifetime.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { setAttributes } from '../../dom/update.ts';
import type { Screen } from './screen.ts';

/** A press takes a tenth of a second. One whose end the page never hears of must not hold the screen up for good. */
const LONGEST_PRESS_MS = 1000;

export class MainRegion {
  readonly element = setAttributes(shellElement('main', 'tf-main'), { id: 'tf-main', tabindex: -1 });
  #screen: Screen | null = null;
  #page = '';
  #lastFocused: EventTarget | null = null;
  #pressed = false;

  /** `onReleased` runs after the press, and after the click that it became. */
  constructor(onReleased: () => void) {
    this.element.addEventListener('focusin', ({ target }) => (this.#lastFocused = target));
    const presses = new LatestLifetime();
    this.element.addEventListener('pointerdown', () => {
      const signal = presses.renew();
      const release = () => {
        this.#pressed = false;
        runAfter(0, onReleased, { signal });
      };
      this.#pressed = true;
      window.addEventListener('pointerup', release, { signal });
      runAfter(LONGEST_PRESS_MS, release, { signal });
    });
  }

  /** Whether a control of the screen is being pressed. If it were replaced now, the press would not become a click. */
  get pressed(): boolean {
    return this.#pressed && this.#screen !== null;
  }

  get screen(): Screen | null {
    return this.#screen;
  }

  /** Disposes the old screen before `build` runs. Another `page` than before begins at its top. */
  replace(page: string, build: () => Screen): void {
    const focused = this.#focused();
    const typed = focused instanceof HTMLInputElement && focused.type !== 'password' ? focused.value : null;
    // Each look at an offset lays out the whole page, which the first screen would have to wait for.
    const offset = this.#page ? this.element.scrollTop : 0;
    const highlighted = this.element.querySelector<HTMLElement>('[data-highlighted]')?.dataset.focusKey;
    this.#screen?.dispose?.();
    this.#screen = build();
    this.element.replaceChildren(this.#screen.element);
    if (offset > 0) this.element.scrollTop = page === this.#page ? offset : 0;
    this.#page = page;
    if (highlighted) this.highlight(highlighted);
    const successor = findByFocusKey(this.element, focused?.dataset.focusKey);
    if (successor instanceof HTMLInputElement && typed !== null) successor.value = typed;
    if (successor?.matches(':disabled[aria-busy="true"]') && successor.checkVisibility()) {
      // Its action still runs. Whoever pressed it by keyboard goes on from it.
      focusWhenEnabled(successor);
      this.#lastFocused = successor;
      return;
    }
    successor?.focus({ preventScroll: true });
    if (focused) catchFocus(this.element);
  }

  clear(): void {
    if (this.#focused()) this.element.focus({ preventScroll: true });
    this.#screen?.dispose?.();
    this.#screen = null;
    this.element.replaceChildren();
  }

  reveal(focusKey: string): void {
    const target = findByFocusKey(this.element, focusKey);
    target?.scrollIntoView({ block: 'nearest' });
    target?.focus({ preventScroll: true });
  }

  /** Shows the seller where to go on. The screen takes the mark away. */
  highlight(focusKey: string): void {
    const target = findByFocusKey(this.element, focusKey);
    if (!target) return;
    setAttributes(target, { 'data-highlighted': true });
    target.scrollIntoView({ block: 'nearest' });
  }

  /** A button that is disabled while its action runs has lost the focus to the body, but it still counts. */
  #focused(): HTMLElement | null {
    const last = this.#lastFocused;
    if (!(last instanceof HTMLElement) || !this.element.contains(last)) return null;
    const { activeElement, body } = document;
    return last === activeElement || (activeElement === body && last.matches(':disabled')) ? last : null;
  }
}

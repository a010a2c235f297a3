// Keeping the focus when a screen is built anew: a control's stable name finds its successor.

export function withFocusKey<Kind extends HTMLElement>(element: Kind, key: string): Kind {
  element.dataset.focusKey = key;
  return element;
}

/**
 * A press of the space bar, perhaps meant for another window, would otherwise repeat the last click, and a held Enter key
 * its own: they could end the sale.
 */
export function withoutRepeatedClick<Kind extends HTMLElement>(element: Kind): Kind {
  element.addEventListener('mousedown', (event) => {
    event.preventDefault();
    // As a click beside it does. After a mere `blur` of a button, a new screen would still hand the focus to its successor.
    element.closest<HTMLElement>('[tabindex]')?.focus({ preventScroll: true });
  });
  element.addEventListener('keydown', (event) => {
    if (event.repeat && event.key === 'Enter') event.preventDefault();
  });
  return element;
}

export function findByFocusKey(root: ParentNode, key: string | undefined): HTMLElement | null {
  return key ? root.querySelector(`[data-focus-key="${CSS.escape(key)}"]`) : null;
}

/** As long as Windows waits for the second half of a double click. */
const DOUBLE_CLICK_MS = 500;
/** A page has one pointer, and the first half may have built the screen anew. */
let lastClick = { key: '', atMs: -Infinity };

/**
 * Whether it only ends a double click on a control with a focus key. A finger or an unsteady hand misses the spot of its first
 * half, and the browser then counts two single clicks. Call it for each click.
 */
export function endsDoubleClick({ currentTarget, detail: clickCount, timeStamp }: MouseEvent): boolean {
  const key = (currentTarget instanceof HTMLElement && currentTarget.dataset.focusKey) || '';
  const isClose = key === lastClick.key && timeStamp - lastClick.atMs < DOUBLE_CLICK_MS;
  lastClick = { key, atMs: timeStamp };
  return clickCount > 1 || (clickCount === 1 && isClose);
}

/** When the focused control has been removed, hidden or disabled, the keyboard goes on from `region`. */
export function catchFocus(region: HTMLElement): void {
  const focused = document.activeElement;
  const usable = focused && focused !== document.body && focused.checkVisibility() && !focused.matches(':disabled');
  if (!usable) region.focus({ preventScroll: true });
}

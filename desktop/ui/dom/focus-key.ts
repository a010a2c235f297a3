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

/** When the focused control has been removed, hidden or disabled, the keyboard goes on from `region`. */
export function catchFocus(region: HTMLElement): void {
  const focused = document.activeElement;
  const usable = focused && focused !== document.body && focused.checkVisibility() && !focused.matches(':disabled');
  if (!usable) region.focus({ preventScroll: true });
}

// Keeping the focus when a screen is built anew: a control's stable name finds its successor.

export function withFocusKey<Kind extends HTMLElement>(element: Kind, key: string): Kind {
  element.dataset.focusKey = key;
  return element;
}

/** A press of the space bar, perhaps meant for another window, would otherwise repeat the last click: it could end the sale. */
export function withoutClickFocus<Kind extends HTMLElement>(element: Kind): Kind {
  element.addEventListener('mousedown', (event) => {
    event.preventDefault();
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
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

// A stable name for a control, by which its successor is found after its screen was built anew.

export function withFocusKey<Kind extends HTMLElement>(element: Kind, key: string): Kind {
  element.dataset.focusKey = key;
  return element;
}

export function findByFocusKey(root: ParentNode, key: string | undefined): HTMLElement | null {
  return key ? root.querySelector(`[data-focus-key="${CSS.escape(key)}"]`) : null;
}

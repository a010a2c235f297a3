// Finds an element that must exist in the page's own markup.

export function elementById(id: string): HTMLElement;
export function elementById<Kind extends HTMLElement>(id: string, kind: new () => Kind): Kind;
export function elementById(id: string, kind: new () => HTMLElement = HTMLElement): HTMLElement {
  const element = document.getElementById(id);
  if (!(element instanceof kind)) throw new Error(`The page has no ${kind.name} "${id}"`);
  return element;
}

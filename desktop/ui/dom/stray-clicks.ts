// The second click of a double click.

/** It is meant for what the first one pressed. If that has opened or closed a dialog, it would press whatever lies there now. */
export function ignoreStrayClicks(page: Document): void {
  let firstLayer: Element | null = null;
  const ignore = (event: MouseEvent) => {
    const layer = event.target instanceof Element ? event.target.closest('dialog, body > section') : null;
    if (event.detail === 1) firstLayer = layer;
    if (event.detail <= 1 || layer === firstLayer) return;
    event.preventDefault();
    event.stopPropagation();
  };
  // The press alone would already select text, or open a list.
  for (const type of ['mousedown', 'click'] as const) page.addEventListener(type, ignore, { capture: true });
}

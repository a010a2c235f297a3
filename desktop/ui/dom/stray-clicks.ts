// The second click of a double click.

/**
 * It is meant for what the first one pressed. If that has opened or closed a dialog, or has removed itself, it would press
 * whatever lies there now: the next alert, unread, or the next entry of a list.
 */
export function ignoreStrayClicks(page: Document): void {
  let firstLayer: Element | null = null;
  let firstControl: Element | null = null;
  const ignore = (event: MouseEvent) => {
    const target = event.target instanceof Element ? event.target : null;
    const layer = target?.closest('dialog, body > section') ?? null;
    const control = target?.closest('button, label, summary, a') ?? null;
    if (event.detail === 1) [firstLayer, firstControl] = [layer, control];
    // Whoever presses on in the same place is clearing a list.
    const meant = layer === firstLayer && (control === firstControl || event.detail > 2);
    if (event.detail <= 1 || meant) return;
    event.preventDefault();
    event.stopPropagation();
  };
  // The press alone would already select text, or open a list.
  for (const type of ['mousedown', 'click'] as const) page.addEventListener(type, ignore, { capture: true });
}

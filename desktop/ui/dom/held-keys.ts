// A key that is held down.

/** Each repeat would press whatever control has the focus by then, or close one dialog after the other. */
export function ignoreHeldKeys(page: Document): void {
  const ignore = (event: KeyboardEvent) => {
    const acts = event.key === 'Escape' || (event.key === 'Enter' && !(event.target instanceof HTMLTextAreaElement));
    if (!event.repeat || !acts) return;
    event.preventDefault();
    event.stopPropagation();
  };
  page.addEventListener('keydown', ignore, { capture: true });
}

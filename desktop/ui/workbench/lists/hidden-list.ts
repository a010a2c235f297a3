// Under the shell a list waits until it appears: few sellers ever see it, and its rows would hold up the audio.

const isUnderShell = (list: HTMLElement) => list.closest('#legacy-workbench[hidden]') !== null;

/**
 * Returns a function that tells whether the shell covers the list. If it does, `drawAll` runs once the list is displayed.
 */
export function postponerOf(list: HTMLElement, drawAll: () => void, isCovered = isUnderShell): () => boolean {
  // The list has no width until it is displayed. The observer learns of that before the frame is painted.
  const appearance = new ResizeObserver(() => {
    if (list.offsetWidth === 0) return;
    appearance.disconnect();
    drawAll();
  });
  return function postponed(): boolean {
    if (!isCovered(list)) return false;
    appearance.observe(list);
    return true;
  };
}

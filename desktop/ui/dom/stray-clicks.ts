// The second click of a double click.

/** As long as Windows waits for it. */
const LONGEST_PAUSE_MS = 500;
/** As far as a mouse strays before it, and on one button a finger. */
const MOUSE_WAY_PX = 10;
const FINGER_WAY_PX = 60;

interface Click {
  readonly event: MouseEvent;
  readonly count: number;
  /** Its button's focus key: the click may have built the screen anew. */
  readonly key: string | undefined;
}

/** A page has one pointer. */
let last: Click | null = null;

/** Words beside a button that are pressed like it name it in `data-part-of`. */
function buttonKey({ target }: Event): string | undefined {
  const pressed = target instanceof Element ? target.closest<HTMLElement>('button, [data-part-of]') : null;
  return pressed?.dataset.partOf ?? pressed?.dataset.focusKey;
}

function follows(press: MouseEvent, { event, key }: Click): boolean {
  const wayPx = Math.hypot(press.clientX - event.clientX, press.clientY - event.clientY);
  const longestPx = key !== undefined && key === buttonKey(press) ? FINGER_WAY_PX : MOUSE_WAY_PX;
  // On the very same spot, the browser counts by itself.
  return wayPx > 0 && wayPx <= longestPx && press.timeStamp - event.timeStamp < LONGEST_PAUSE_MS;
}

/**
 * How many clicks in a row this one ends, or 0 for a press of a key. The browser counts anew once the mouse has moved by more
 * than two pixels, or a finger by some more.
 */
export function clicksInARow(event: MouseEvent): number {
  if (event.detail === 0) return 0;
  if (event === last?.event) return last.count;
  const count = last && follows(event, last) ? Math.max(event.detail, last.count + 1) : event.detail;
  if (event.type === 'click') last = { event, count, key: buttonKey(event) };
  return count;
}

/**
 * It is meant for what the first one pressed. If that has opened or closed a dialog, or has removed itself, it would press
 * whatever lies there now: the next alert, unread, or the next entry of a list.
 */
export function ignoreStrayClicks(page: Document): void {
  let firstLayer: Element | null = null;
  let firstControl: Element | null = null;
  const ignore = (event: MouseEvent) => {
    const count = clicksInARow(event);
    const target = event.target instanceof Element ? event.target : null;
    const layer = target?.closest('dialog, body > section') ?? null;
    const control = target?.closest('button, label, summary, a') ?? null;
    if (count === 1) [firstLayer, firstControl] = [layer, control];
    // Whoever presses on in the same place is clearing a list.
    const meant = layer === firstLayer && (control === firstControl || count > 2);
    if (count <= 1 || meant) return;
    event.preventDefault();
    event.stopPropagation();
  };
  // The press alone would already select text, or open a list.
  for (const type of ['mousedown', 'click'] as const) page.addEventListener(type, ignore, { capture: true });
}

// Keeps the reader's place in a list that grows at its top, and counts the rows that arrive out of sight.
import { on, type Listener } from '../../dom/listeners.ts';
import { setHidden, setText } from '../../dom/update.ts';

const AT_TOP_PX = 12;

export const isScrolledDown = (list: HTMLElement) => list.scrollTop > AT_TOP_PX;

/** Returns the function that scrolls back to the rows now in view, however many were added above them. */
export function markPlace(list: HTMLElement): () => void {
  const fromEnd = isScrolledDown(list) ? list.scrollHeight - list.scrollTop : null;
  return () => {
    list.scrollTop = fromEnd === null ? 0 : list.scrollHeight - fromEnd;
  };
}

export interface ReadersPlace {
  /** `add` puts one row at the top of the list. */
  addRow(add: () => void): void;
  /** Call it before the list is hidden, which loses its position. The result restores it once the list shows again. */
  leave(): () => void;
  showNewest(): void;
  readonly listeners: readonly Listener[];
}

/**
 * The button leads back to the top, and shows while there are rows that the reader has not seen. A list that also loses
 * or reorders rows brings its own `mark`.
 */
export function createReadersPlace(
  list: HTMLElement,
  button: HTMLElement,
  count: HTMLElement,
  mark = () => markPlace(list),
): ReadersPlace {
  let unseen = 0;
  let left: { readonly scrolledDown: boolean } | null = null;

  function setUnseen(rows: number): void {
    unseen = rows;
    setText(count, String(rows));
    setHidden(button, rows === 0);
  }

  function showNewest(): void {
    setUnseen(0);
    list.scrollTop = 0;
  }

  return {
    showNewest,
    addRow(add) {
      // Measured before anything is written, which saves a layout.
      const restore = left ? null : mark();
      if (left?.scrolledDown ?? isScrolledDown(list)) setUnseen(unseen + 1);
      add();
      restore?.();
    },
    leave() {
      const restore = mark();
      left = { scrolledDown: isScrolledDown(list) };
      return () => {
        left = null;
        restore();
      };
    },
    listeners: [
      on(button, 'click', showNewest),
      on(list, 'scroll', () => {
        if (unseen > 0 && !left && !isScrolledDown(list)) setUnseen(0);
      }),
    ],
  };
}

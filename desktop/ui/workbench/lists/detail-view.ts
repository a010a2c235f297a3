// A card's detail view. It covers the card while it is open, and then gives the reader's place and the focus back.
import { setHidden } from '../../dom/update.ts';

export interface DetailViewParts {
  /** Carries the class `detail-open`. */
  readonly card: HTMLElement;
  readonly view: HTMLElement;
  readonly back: HTMLElement;
  /** Gets the focus when the view is closed from inside. */
  readonly opener?: HTMLElement;
  /** Hides what the view covers. Returns the function that shows it again, as it was. */
  cover(): () => void;
}

export interface DetailView {
  isOpen(): boolean;
  open(): void;
  /** Does nothing unless the view is open. */
  close(): void;
}

export function createDetailView({ card, view, back, opener, cover }: DetailViewParts): DetailView {
  let uncover: (() => void) | null = null;

  function draw(open: boolean): void {
    setHidden(view, !open);
    card.classList.toggle('detail-open', open);
  }

  return {
    isOpen: () => uncover !== null,
    open() {
      uncover ??= cover();
      draw(true);
      back.focus({ preventScroll: true });
    },
    close() {
      if (!uncover) return;
      const hadFocus = view.contains(document.activeElement);
      draw(false);
      uncover();
      uncover = null;
      if (hadFocus) opener?.focus({ preventScroll: true });
    },
  };
}

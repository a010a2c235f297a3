// A dialog that stands in the page's markup. Each opening has its own mark, so that a late answer misses the next one.
import { Generation } from '../../src/shared/generation.ts';
import { on } from '../dom/listeners.ts';

/** `forget` empties the dialog. `closeButtons` may also hold those of other dialogs. */
export function createMarkupDialog(element: HTMLDialogElement, closeButtons: readonly Element[], forget: () => void) {
  const openings = new Generation();
  let closed = Promise.withResolvers<void>();

  function close(): void {
    openings.advance();
    element.close();
    forget();
    closed.resolve();
  }

  return {
    close,
    mark: () => openings.mark(),
    open(): void {
      close();
      closed = Promise.withResolvers();
      element.showModal();
    },
    /** Resolves when the present opening has closed. */
    untilClosed: () => closed.promise,
    listeners: [
      ...closeButtons.filter((button) => element.contains(button)).map((button) => on(button, 'click', close)),
      // For Escape. The event comes a task late, when the dialog may be open again.
      on(element, 'close', () => element.open || close()),
    ],
  };
}

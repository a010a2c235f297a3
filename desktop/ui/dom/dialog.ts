// The modal dialog of the main window, with its focus rules. Each opening builds a new one, and closing removes it.
import { focusWhenEnabled } from './busy.ts';
import { shellIconButton } from './controls.ts';
import { findByFocusKey } from './focus-key.ts';
import { whenEnded } from './lifetime.ts';
import { shellElement, shellTextElement } from './shell-element.ts';
import { setAttributes } from './update.ts';

export interface DialogOptions {
  /** The wider form, for pickers and longer forms. */
  readonly sheet?: boolean;
  /** Called once, however the dialog was closed. */
  readonly onClose?: () => void;
  /** The dialog closes when this lifetime ends. */
  readonly signal?: AbortSignal;
  /** Where it stands in the page; the body by default. */
  readonly parent?: HTMLElement;
  /** Asked before Escape or the close button closes the dialog. */
  readonly mayDismiss?: () => Promise<boolean>;
}

export interface OpenDialog {
  readonly element: HTMLDialogElement;
  /** The dialog's own lifetime, for its listeners and requests. */
  readonly signal: AbortSignal;
  close(): void;
}

// A page has one stack of modal dialogs, so these two belong to the page and not to a panel.
const openDialogs = new Set<OpenDialog>();
let dialogsOpened = 0;

/** The lifetime of the topmost dialog. */
export function topDialogSignal(): AbortSignal | undefined {
  return Array.from(openDialogs).at(-1)?.signal;
}

/** Returns the function that gives the focus back to the control that has it now, or to its successor. */
export function rememberFocus(): () => void {
  const opener = document.activeElement;
  return () => {
    const next = findOpener(opener) ?? document.querySelector<HTMLElement>('#shell-root button');
    if (next) focusWhenEnabled(next);
  };
}

/** Wrap `content` in an element of the class `tf-dialog-content`. */
export function openDialog(title: string, content: HTMLElement, options: DialogOptions = {}): OpenDialog {
  const returnFocus = rememberFocus();
  const lifetime = new AbortController();
  const heading = setAttributes(shellTextElement('h2', title), { id: `tf-dialog-title-${++dialogsOpened}` });
  const closeButton = shellIconButton('关闭', 'close', () => void dismiss());
  const header = shellElement('header', 'tf-dialog-header', heading, closeButton);
  const element = shellElement('dialog', options.sheet ? 'tf-dialog tf-dialog--sheet' : 'tf-dialog', header, content);
  const dialog: OpenDialog = { element, signal: lifetime.signal, close };

  // All at once: the browser's own event comes a task later, when the next dialog may already need the content.
  function close(): void {
    if (!openDialogs.delete(dialog)) return;
    element.close();
    element.remove();
    lifetime.abort();
    options.onClose?.();
    returnFocus();
  }

  async function dismiss(): Promise<void> {
    if (!options.mayDismiss || (await options.mayDismiss())) close();
  }

  // For Escape. A file chooser within the dialog has a cancel event, too.
  element.addEventListener('cancel', ({ target }) => (target === element ? close() : undefined));
  element.addEventListener('close', close);
  element.addEventListener('keydown', (event) => {
    keepTabInside(element, event);
    if (event.key !== 'Escape' || event.isComposing || !options.mayDismiss) return;
    // The browser's own cancel event cannot be stopped twice in a row.
    event.preventDefault();
    void dismiss();
  });
  (options.parent ?? document.body).append(setAttributes(element, { 'aria-labelledby': heading.id }));
  openDialogs.add(dialog);
  element.showModal();
  (usableControls(content, 'input, button, textarea')[0] ?? closeButton).focus();
  whenEnded(lifetime.signal, whenEnded(options.signal, close));
  return dialog;
}

/** From the top down, so that the focus ends where it was before the first one opened. */
export function closeAllDialogs(): void {
  for (const dialog of Array.from(openDialogs).reverse()) dialog.close();
}

/** A choice made in the dialog may have rebuilt the screen behind it, and with it the control that opened it. */
function findOpener(opener: Element | null): HTMLElement | null {
  if (!(opener instanceof HTMLElement)) return null;
  return opener.isConnected ? opener : findByFocusKey(document, opener.dataset.focusKey);
}

function usableControls(root: HTMLElement, selector: string): HTMLElement[] {
  const controls = Array.from(root.querySelectorAll<HTMLElement>(selector));
  return controls.filter((control) => !control.matches(':disabled') && control.checkVisibility());
}

function keepTabInside(dialog: HTMLDialogElement, event: KeyboardEvent): void {
  if (event.key !== 'Tab') return;
  const stops = usableControls(dialog, 'button, input, textarea, select, summary, [tabindex="0"]');
  if (event.shiftKey) stops.reverse();
  if (stops.length > 0 && document.activeElement !== stops.at(-1)) return;
  event.preventDefault();
  stops[0]?.focus();
}

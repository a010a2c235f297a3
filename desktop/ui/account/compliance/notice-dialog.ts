// The dialog that agreements, consents and legal texts share: a text that scrolls, and a footer that stays in view.
import type { Mark } from '../../../src/shared/generation.ts';
import { shellButton, statusLine } from '../../dom/controls.ts';
import { openDialog, type OpenDialog } from '../../dom/dialog.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { markLifetime } from '../panel-action.ts';

export interface NoticeDialog extends OpenDialog {
  readonly content: HTMLElement;
  /** For the outcome of the dialog's actions. */
  readonly line: HTMLElement;
  /** Current while the dialog is open. */
  readonly mark: Mark;
}

interface NoticeOptions {
  readonly signal: AbortSignal;
  /** The label of the button that only closes the dialog. */
  readonly dismiss?: string;
  readonly action?: HTMLButtonElement;
}

/** The focus starts on the close button, so that a stray Enter never agrees to anything. */
export function openNoticeDialog(title: string, { signal, dismiss = '知道了', action }: NoticeOptions): NoticeDialog {
  const content = shellElement('div', 'tf-dialog-content');
  const line = statusLine();
  const dialog = openDialog(title, content, { sheet: true, signal });
  dialog.element.classList.add('notice-dialog');
  dialog.element.append(shellElement('footer', 'tf-dialog-footer', line, shellButton(dismiss, dialog.close), action));
  return { ...dialog, content, line, mark: markLifetime(dialog.signal) };
}

// Dialogs that end in one request. They close when it succeeds, and stay open for another try when it fails.
import { whileBusy } from '../../dom/busy.ts';
import { shellButton } from '../../dom/controls.ts';
import { openDialog, type DialogOptions } from '../../dom/dialog.ts';
import { attachListeners, on } from '../../dom/listeners.ts';
import { askConfirmation } from '../../dom/questions.ts';
import { shellElement, shellTextElement, type Child } from '../../dom/shell-element.ts';
import { setAttributes, setText } from '../../dom/update.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import { userMessage } from '../../messages/user-message.ts';

interface ActionDialog {
  readonly title: string;
  readonly action: () => Promise<unknown>;
  /** Runs after the success, when the dialog has closed. */
  readonly onDone?: () => void;
}

export interface ConfirmDialog extends ActionDialog {
  readonly text?: string;
  /** The danger button's label. */
  readonly confirmLabel: string;
  /** `addLine` tells of the failure inside the dialog. */
  readonly onError: (error: unknown, addLine: (text: string) => void) => void;
}

export interface FormDialog extends ActionDialog {
  readonly content: readonly Child[];
  /** Nothing is sent while one of these holds only blanks. */
  readonly required: readonly (HTMLInputElement | HTMLTextAreaElement)[];
  readonly onError: (error: unknown) => void;
}

const feedbackLine = (text = '') => setAttributes(shellTextElement('p', text, 'tf-message error'), { role: 'alert' });

/** Returns the dialog's row of buttons, and the function that sends its request. */
function openWithAction(
  { title, action, onDone }: ActionDialog,
  content: HTMLElement,
  button: HTMLButtonElement,
  options?: DialogOptions,
) {
  const actions = shellElement(
    'div',
    'tf-actions',
    shellButton(SHELL_TEXT.cancel, () => dialog.close()),
    button,
  );
  content.append(actions);
  const dialog = openDialog(title, content, options);
  const send = () =>
    whileBusy(button, async () => {
      await action();
      dialog.close();
      onDone?.();
    });
  return { actions, send };
}

export function openConfirmDialog(options: ConfirmDialog): void {
  const { text, confirmLabel, onError } = options;
  const confirm = shellButton(confirmLabel, null, 'danger');
  const content = shellElement('div', 'tf-dialog-content', text && shellTextElement('p', text));
  const { actions, send } = openWithAction(options, content, confirm);
  const addLine = (line: string) => actions.before(feedbackLine(line));
  attachListeners([on(confirm, 'click', send)], (error) => onError(error, addLine));
}

export function openFormDialog(options: FormDialog): void {
  const { content, required, onError } = options;
  const save = Object.assign(shellButton(SHELL_TEXT.save, null, 'primary'), { type: 'submit' });
  const feedback = feedbackLine();
  const form = shellElement('form', 'tf-dialog-content tf-form', ...content, feedback);
  const before = required.map(({ value }) => value);
  const { send } = openWithAction(options, form, save, {
    mayDismiss: async () =>
      required.every(({ value }, index) => value === before[index]) || askConfirmation('放弃没有保存的内容？'),
  });

  async function submit(): Promise<void> {
    const blank = required.filter((field) => !field.value.trim());
    for (const field of required) setAttributes(field, { 'aria-invalid': blank.includes(field) || null });
    setText(feedback, blank.length > 0 ? SHELL_TEXT.required : '');
    if (blank[0]) blank[0].focus();
    else await send();
  }

  // The browser's own bubble for an empty field would be in the browser's language.
  form.noValidate = true;
  attachListeners([on(form, 'submit', submit)], (error) => {
    setText(feedback, userMessage(error, SHELL_TEXT.failed));
    onError(error);
  });
}

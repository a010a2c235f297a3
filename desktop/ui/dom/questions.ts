// Questions as page dialogs. `window.confirm` would halt the thread that carries the live audio.
import { shellButton, shellField, shellInput } from './controls.ts';
import { openDialog } from './dialog.ts';
import { attachListeners, onEnter } from './listeners.ts';
import { shellElement, shellTextElement } from './shell-element.ts';

/** Escape, the close button and the end of `signal` all count as "取消". Line breaks in `text` are kept. */
export function askConfirmation(text: string, signal?: AbortSignal): Promise<boolean> {
  return ask('请确认', shellTextElement('p', text), signal).confirmed;
}

/** Gives the answer as it was typed, or null when the question was cancelled. */
export async function askText(text: string, preset = ''): Promise<string | null> {
  const answer = shellInput('', preset);
  const { confirmed, confirm } = ask('请填写', shellField(text, answer));
  attachListeners([onEnter(answer, confirm)], reportError);
  answer.select();
  return (await confirmed) ? answer.value : null;
}

function ask(title: string, question: HTMLElement, signal?: AbortSignal) {
  const { promise: confirmed, resolve } = Promise.withResolvers<boolean>();
  const cancel = () => dialog.close();
  const confirm = () => {
    resolve(true);
    dialog.close();
  };
  const actions = shellElement(
    'div',
    'tf-actions',
    shellButton('取消', cancel),
    shellButton('确定', confirm, 'primary'),
  );
  const content = shellElement('div', 'tf-dialog-content tf-question', question, actions);
  const dialog = openDialog(title, content, { signal, onClose: () => resolve(false) });
  return { confirmed, confirm };
}

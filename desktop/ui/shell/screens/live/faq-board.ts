// The seller's prepared answers, to be read aloud during a session. Nothing is sent anywhere.
import { shellButton } from '../../../dom/controls.ts';
import { openDialog } from '../../../dom/dialog.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes, setText } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { FaqEntry } from '../../control/shell-control.ts';
import type { ShellViewContext } from '../../frame/screen.ts';
import { shellEmptyState, shellLoadingState } from '../../widgets/blocks.ts';

/**
 * The dialog opens at once with a loading state, and the answers replace it when they arrive. An
 * empty list gets a note of its own instead of a blank board.
 */
export function openFaqBoard({ facade, report }: ShellViewContext): void {
  const content = shellElement('div', 'tf-dialog-content tf-faq-board', shellLoadingState());
  const dialog = openDialog(SHELL_TEXT.faq, content, { sheet: true });
  facade.listFaq().then(
    (entries) =>
      content.replaceChildren(
        ...(entries.length > 0 ? board(entries) : [shellEmptyState('edit', SHELL_TEXT.faqEmptyLive)]),
      ),
    (error: unknown) => {
      // Closed first, so that the error is not reported behind a dialog that would go on loading
      // forever.
      dialog.close();
      report(error);
    },
  );
}

function board(entries: readonly FaqEntry[]): HTMLElement[] {
  // One paragraph serves all questions. It holds the invitation to pick one until the first press.
  const answer = shellTextElement('p', SHELL_TEXT.faqPick, 'tf-faq-answer');
  const buttons = entries.map((entry, index) =>
    shellButton(entry.question, () => {
      setText(answer, entry.answer);
      // The one before may have been read to its end.
      answer.scrollTop = 0;
      // Goes through all buttons, so the one pressed before is released: with the second of three
      // chosen, only index 1 is true.
      for (const [other, button] of buttons.entries()) setAttributes(button, { 'aria-pressed': other === index });
    }),
  );
  // The answer takes the focus by its tabindex, so a long one can be scrolled with the keyboard,
  // and a screen reader tells each new text without interrupting.
  return [
    shellElement('div', 'tf-faq-questions', ...buttons),
    setAttributes(answer, { 'aria-live': 'polite', tabindex: 0 }),
  ];
}

// The rows of saved and pending terms, and the questions that their buttons ask first.
import { languageName } from '../../../../src/shared/memory/history-languages.ts';
import type { CandidateDecision } from '../../../../src/shared/memory/memory-types.ts';
import { setDisabled, whileBusy } from '../../../dom/busy.ts';
import { shellButton } from '../../../dom/controls.ts';
import { openDialog } from '../../../dom/dialog.ts';
import type { Row } from '../../../dom/keyed-list.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { PendingTerm, SavedTerm, TermDraft } from '../../control/shell-control.ts';
import type { ShellViewContext } from '../../frame/screen.ts';
import { openConfirmDialog } from '../../widgets/action-dialogs.ts';
import { entryRow } from '../../widgets/entry-list.ts';
import { openTermDialog } from './term-dialog.ts';

/**
 * The panel keeps track of the decisions that are under way, and the rows and the dialog ask it
 * through these two methods.
 */
export interface PendingDecisions {
  mayDecide(term: PendingTerm): boolean;
  /** Resolves with whether the decision was saved. Never rejects. */
  decide(term: PendingTerm, ...decision: [action: CandidateDecision, confirmedHighRisk?: true]): Promise<boolean>;
}

/**
 * A code for which languageName returns the code itself is shown once, not a second time in
 * brackets.
 */
function languageLine({ targetLanguage: code }: SavedTerm | PendingTerm): HTMLElement {
  const name = languageName(code);
  return shellTextElement('small', name === code ? code : `${name}（${code}）`, 'tf-muted');
}

/**
 * Whether the row is read-only is fixed when it is built, since update does nothing. Both editing
 * and deleting end in onChanged, which lets the caller reload its list.
 */
export function savedTermRow(
  context: ShellViewContext,
  term: SavedTerm,
  readOnly: boolean,
  onChanged: () => void,
): Row<SavedTerm> {
  const askToDelete = () =>
    openConfirmDialog({
      title: SHELL_TEXT.deleteTerm,
      text: term.sourceText,
      confirmLabel: SHELL_TEXT.delete,
      action: () => context.attempt(() => context.facade.removeTerm(term.id)),
      onDone: onChanged,
      onError: context.report,
    });
  const edit = shellButton(SHELL_TEXT.edit, () => openTermDialog(context, term, false, onChanged), 'text', readOnly);
  const remove = shellButton(SHELL_TEXT.delete, askToDelete, 'text', readOnly);
  // An empty whyUnused puts an empty string in place of the warning element.
  const lines = [
    ...pairLines(term),
    languageLine(term),
    term.whyUnused && shellTextElement('small', SHELL_TEXT.termUnused(term.whyUnused), 'tf-message warning'),
  ];
  return { element: entryRow(term.sourceText, lines, [edit, remove]), update() {} };
}

/**
 * Approving and rejecting go through decisions.decide, which reports its own failures, so the
 * click handlers can drop the promise.
 */
export function pendingTermRow(term: PendingTerm, decisions: PendingDecisions): Row<PendingTerm> {
  const approve = shellButton(SHELL_TEXT.approveTerm, () => {
    // For a risky term this click sends nothing yet. The dialog sends the approval, together with
    // the confirmation flag.
    if (term.highRisk) openHighRiskDialog(term, decisions);
    else void whileBusy(buttons, () => decisions.decide(term, 'approve'));
  });
  const reject = shellButton(
    SHELL_TEXT.rejectTerm,
    () => void whileBusy(buttons, () => decisions.decide(term, 'reject')),
    'text',
  );
  // Declared after the handlers that use it, which works because they read it at the click. Both
  // buttons are busy together, so that a term can't be approved and rejected at once.
  const buttons: HTMLButtonElement[] = [approve, reject];
  const lines = [
    ...pairLines(term),
    languageLine(term),
    term.replaced && shellTextElement('small', SHELL_TEXT.replacesTerm(term.replaced), 'tf-message warning'),
    term.highRisk && shellTextElement('small', SHELL_TEXT.highRiskTerm, 'tf-message warning'),
  ];
  return {
    element: entryRow(term.sourceText, lines, buttons),
    // The answer of mayDecide changes while a decision on this term is running, so it is asked
    // again at each update.
    update() {
      for (const button of buttons) setDisabled(button, !decisions.mayDecide(term));
    },
  };
}

/**
 * Approving starts out disabled, like the empty tick box, and follows the box from then on.
 */
function openHighRiskDialog(term: PendingTerm, decisions: PendingDecisions): void {
  const checked = Object.assign(shellElement('input'), { type: 'checkbox' });
  // The box is passed along with the button, so that the tick belongs to what is busy while the
  // decision is sent.
  const approve = shellButton(
    SHELL_TEXT.approveTerm,
    () => void whileBusy([approve, checked], decide),
    'primary',
    true,
  );
  const cancel = shellButton(SHELL_TEXT.cancel, () => dialog.close());
  const content = shellElement(
    'div',
    'tf-dialog-content',
    shellTextElement('p', SHELL_TEXT.highRiskTerm, 'tf-muted'),
    shellElement('div', '', ...pairLines(term)),
    shellElement('label', 'tf-check', checked, SHELL_TEXT.highRiskConfirm),
    shellElement('div', 'tf-actions', cancel, approve),
  );
  const dialog = openDialog(SHELL_TEXT.highRiskTitle, content);
  checked.addEventListener('change', () => setDisabled(approve, !checked.checked));

  async function decide(): Promise<void> {
    // After a failure decide resolves with false, and the dialog stays open for another try.
    if (await decisions.decide(term, 'approve', true)) dialog.close();
  }
}

/**
 * The bdi element isolates the direction of the translation, so that an Arabic one, for example,
 * doesn't move the arrow.
 */
function pairLines({ sourceText, targetText }: TermDraft): HTMLElement[] {
  return [shellTextElement('strong', sourceText), shellElement('p', '', '→ ', shellTextElement('bdi', targetText))];
}

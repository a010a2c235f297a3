// The seller's prepared answers to frequent questions. They can also be changed during a session.
import { setDisabled } from '../../../dom/busy.ts';
import { shellButton, shellField, shellInput } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import { FAQ_LIMITS } from '../../control/faq-store.ts';
import type { FaqEntry } from '../../control/shell-control.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import { openConfirmDialog, openFormDialog } from '../../widgets/action-dialogs.ts';
import { createChangeAnnouncer } from '../../widgets/change-announcer.ts';
import { createEntryList, entryRow } from '../../widgets/entry-list.ts';
import { note } from '../../widgets/setting-rows.ts';

/**
 * Draws the settings section in which question and answer pairs are listed, added, edited and
 * deleted. The list read through the facade is kept in `entries` and drawn as rows, and a change
 * builds a whole new list from that copy for saveFaq. Once a save is done, the dialog announces it
 * and the panel's load reads the list again, so what is shown comes from the store and not from
 * the dialog.
 */
const FAQ_PANEL_ENTRY_LIMIT = FAQ_LIMITS.entries;
/**
 * No position in a list is -1, so entries[-1] is undefined, and the dialog takes that as adding.
 */
const NEW_ENTRY = -1;

/**
 * Shared by all renders of the panel: a dialog that outlives its panel can still make the panel
 * that replaced it reload.
 */
const changes = createChangeAnnouncer();

export function renderFaqPanel(context: ShellViewContext): Screen {
  const { facade, report, attempt } = context;
  const lifetime = new AbortController();
  // Null means that no read has succeeded yet, while an empty array is a list that was read and
  // holds nothing. A failed reload keeps the list from before.
  let entries: readonly FaqEntry[] | null = null;
  const list = createEntryList(createRow);
  const add = shellButton(SHELL_TEXT.faqAdd, () => void addEntry(), 'primary');
  const full = Object.assign(note(SHELL_TEXT.faqFull(FAQ_PANEL_ENTRY_LIMIT)), { hidden: true });

  async function load(): Promise<void> {
    try {
      entries = await facade.listFaq();
    } catch (error) {
      if (!lifetime.signal.aborted) report(error);
      return;
    }
    // Entries carry no id and may be equal, so a row knows its entry by position alone.
    list.draw(
      entries.map((entry, index) => ({ ...entry, index })),
      SHELL_TEXT.faqEmpty,
    );
    // With a limit of 30, 29 entries hide the note and enable the button, and 30 do the opposite.
    full.hidden = entries.length < FAQ_PANEL_ENTRY_LIMIT;
    setDisabled(add, !full.hidden);
  }

  async function addEntry(): Promise<void> {
    // A save replaces the whole list, so it must never start from a list that was not read.
    if (!entries) await load();
    // load reports its own failure and returns normally, so the list may still be null here. The
    // panel may also have been disposed during the wait.
    if (entries && !lifetime.signal.aborted) openFaqDialog(context, entries, NEW_ENTRY, changes.announce);
  }

  function createRow({ question, answer, index }: FaqEntry & { readonly index: number }) {
    // Rows are drawn only after load has set the list, hence the assertion.
    const edit = () => openFaqDialog(context, entries!, index, changes.announce);
    const askToDelete = () =>
      openConfirmDialog({
        title: SHELL_TEXT.faqDelete,
        text: question,
        confirmLabel: SHELL_TEXT.delete,
        // toSpliced makes a copy, so a refused save leaves the loaded list as it was.
        action: () => attempt(() => facade.saveFaq(entries!.toSpliced(index, 1))),
        onDone: changes.announce,
        onError: report,
      });
    const lines = [shellTextElement('strong', question), shellTextElement('p', answer, 'tf-muted')];
    const buttons = [shellButton(SHELL_TEXT.edit, edit, 'text'), shellButton(SHELL_TEXT.delete, askToDelete, 'text')];
    return { element: entryRow(question, lines, buttons), update() {} };
  }

  changes.follow(load, lifetime.signal);
  const element = shellElement(
    'section',
    'tf-settings-section',
    shellElement('header', '', shellTextElement('h2', SHELL_TEXT.faq), withFocusKey(add, 'faq-add')),
    note(SHELL_TEXT.faqNote),
    full,
    list.element,
  );
  // Also silences a read error that comes late.
  return { element, dispose: () => lifetime.abort() };
}

export function openFaqDialog(
  { facade, report, attempt }: ShellViewContext,
  entries: readonly FaqEntry[],
  index: number,
  onSaved: () => void,
): void {
  const edited = entries[index];
  // Neither field has a maximum length: it would cut a pasted text without a word. The save refuses one that is too long.
  const question = Object.assign(shellInput(SHELL_TEXT.faqQuestionHint, edited?.question), { required: true });
  const answer = Object.assign(shellElement('textarea', 'tf-input'), {
    rows: 4,
    placeholder: SHELL_TEXT.faqAnswerHint,
    value: edited?.answer ?? '',
  });

  function save(): Promise<void> {
    const entry = { question: question.value.trim(), answer: answer.value.trim() };
    // For [A, B], index 0 sends [new, B], and NEW_ENTRY sends [A, B, new]. The untouched entries
    // must go along, as the save replaces them all.
    return facade.saveFaq(edited ? entries.with(index, entry) : [...entries, entry]);
  }

  openFormDialog({
    title: edited ? SHELL_TEXT.edit : SHELL_TEXT.faqAdd,
    content: [shellField(SHELL_TEXT.faqQuestion, question), shellField(SHELL_TEXT.faqAnswer, answer)],
    required: [question, answer],
    action: () => attempt(save),
    onDone: onSaved,
    onError: report,
  });
}

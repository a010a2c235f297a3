// The sheet in which one of several choices is picked.
import { whileBusy } from '../../dom/busy.ts';
import { shellButton, shellInput } from '../../dom/controls.ts';
import { openDialog } from '../../dom/dialog.ts';
import { shellIcon } from '../../dom/icons.ts';
import { createKeyedList } from '../../dom/keyed-list.ts';
import { attachListeners, onEnter } from '../../dom/listeners.ts';
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { setAttributes, setHidden, type SelectOption } from '../../dom/update.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import { shellEmptyState } from './blocks.ts';

/**
 * Opens a dialog with a search field above a list of choices, and redraws the list on typing or
 * when the caller offers other choices. Both paths end in `drawList`, which reads the current
 * `offered` and the search text, so a new offer keeps what was typed. A click on a row runs the
 * caller's action and closes the dialog only if that succeeds.
 */
const MOST_CHOICES_WITHOUT_SEARCH = 8;

type ChoiceAction = (id: string) => Promise<unknown>;

/**
 * An empty or blank search matches every text.
 */
export function matchesSearch(text: string, search: string): boolean {
  return text.toLocaleLowerCase().includes(search.trim().toLocaleLowerCase());
}

/**
 * The sheet closes once `onSelect` has succeeded, and stays open after a failure. Returns its lifetime, and the function that
 * gives it other choices.
 */
export function openPicker(
  title: string,
  choices: readonly SelectOption[],
  selectedId: string,
  onSelect: ChoiceAction,
  onError: (error: unknown) => void,
  onPreview?: ChoiceAction,
): { signal: AbortSignal; offer: (choices: readonly SelectOption[]) => void } {
  const search = setAttributes(shellInput(SHELL_TEXT.search), { 'aria-label': SHELL_TEXT.search + title });
  const list = shellElement('div', 'tf-picker-list');
  const rows = createKeyedList<SelectOption>(list, {
    // The whole choice is the key, so a changed label or disabled flag gives a new row. That is
    // why `update` has nothing to do.
    keyOf: (choice) => JSON.stringify(choice),
    createRow: (choice) => ({ element: createRow(choice), update() {} }),
    placeholder: shellEmptyState('globe', SHELL_TEXT.noResults),
  });
  let offered = choices;

  function createRow({ id, label, disabled }: SelectOption): HTMLElement {
    const choose = async () => {
      // A rejection skips the close and reaches `onError` through the click handler. `dialog` is
      // assigned further down, but before anyone can click.
      await onSelect(id);
      dialog.close();
    };
    const button = shellButton(
      choiceText(label),
      () => void whileBusy(button, choose).catch(onError),
      'choice',
      disabled,
    );
    setAttributes(button, { 'aria-pressed': id === selectedId, title: label });
    if (id === selectedId) button.append(shellIcon('check'));
    const preview = onPreview && previewButton(label, () => void onPreview(id).catch(onError));
    return shellElement('div', 'tf-picker-row', button, preview);
  }

  function drawList(): void {
    // A search with text in it stays visible even when the offer shrinks to eight or fewer.
    // Otherwise the list would be filtered by a field that can't be seen or cleared.
    setHidden(search, !search.value && offered.length <= MOST_CHOICES_WITHOUT_SEARCH);
    const matching = (wanted: string) =>
      offered.filter(({ label, otherNames = '' }) => matchesSearch(`${label} ${otherNames}`, wanted));
    const found = matching(search.value);
    // "泰文" and "泰国话" are "泰语", too.
    rows.draw(found.length > 0 ? found : matching(search.value.trim().replace(/(?<=.)[语文话]$/, '')));
  }

  // Whoever has typed until one is left confirms it so.
  function chooseOnlyOne(): void {
    // Only choice buttons carry `aria-pressed`, so preview buttons don't count. With no match or
    // several, Enter does nothing.
    const [only, another] = list.querySelectorAll<HTMLButtonElement>('[aria-pressed]');
    if (!another) only?.click();
  }

  search.addEventListener('input', drawList);
  attachListeners([onEnter(search, chooseOnlyOne)], onError);
  drawList();
  const dialog = openDialog(title, shellElement('div', 'tf-dialog-content tf-picker', search, list), { sheet: true });
  // Has to follow `openDialog`: a list that is not yet in the page can't be scrolled.
  list.querySelector('[aria-pressed="true"]')?.scrollIntoView({ block: 'center' });
  const offer = (next: readonly SelectOption[]) => {
    offered = next;
    drawList();
  };
  return { signal: dialog.signal, offer };
}

/** A label such as "Tina · 温暖甜美" is a name and a description. */
function choiceText(label: string): HTMLElement {
  // The lookahead splits before each separator and keeps it: "Tina · 温暖甜美" gives "Tina" and " ·
  // 温暖甜美", so the joined text reads as the label did.
  const [name = '', ...description] = label.split(/(?= · )/);
  return shellElement('span', 'tf-ellipsis', shellTextElement('b', name), description.join(''));
}

function previewButton(label: string, onClick: () => void): HTMLElement {
  const button = shellButton(shellIcon('play'), onClick);
  button.append(SHELL_TEXT.preview);
  return setAttributes(button, { 'aria-description': label });
}

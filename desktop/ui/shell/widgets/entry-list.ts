// A card of entries with their actions at the right, as for terms and questions.
import { createKeyedList, setChildren, type Row } from '../../dom/keyed-list.ts';
import { shellElement, type Child } from '../../dom/shell-element.ts';
import { setAttributes } from '../../dom/update.ts';
import { shellEmptyState, shellLoadingState } from './blocks.ts';

export interface EntryList<Entry> {
  /** Shows the loading state until the first draw. */
  readonly element: HTMLElement;
  draw(entries: readonly Entry[], emptyText: string): void;
  showFailure(text: string): void;
}

/** An entry is plain data. Its row stays, with its focus, for as long as the entry is unchanged. */
export function createEntryList<Entry>(createRow: (entry: Entry) => Row<Entry>): EntryList<Entry> {
  const element = shellElement('div', 'tf-card tf-rows tf-entry-list', shellLoadingState());
  const rows = createKeyedList(element, { keyOf: (entry: Entry) => JSON.stringify(entry), createRow });
  return {
    element: setAttributes(element, { tabindex: -1 }),
    draw(entries, emptyText) {
      const hadFocus = element.contains(document.activeElement);
      rows.draw(entries);
      if (entries.length === 0) setChildren(element, [shellEmptyState('edit', emptyText)]);
      // The focused row is gone. Keep the keyboard here, and not at the top of the page.
      if (hadFocus && !element.contains(document.activeElement)) element.focus({ preventScroll: true });
    },
    showFailure: (text) => setChildren(element, [shellEmptyState('alert', text)]),
  };
}

/** `name` tells a screen reader which entry a button belongs to. */
export function entryRow(name: string, lines: readonly Child[], buttons: readonly HTMLElement[]): HTMLElement {
  for (const button of buttons) setAttributes(button, { 'aria-description': name });
  return shellElement('div', 'tf-entry', shellElement('div', '', ...lines), ...buttons);
}

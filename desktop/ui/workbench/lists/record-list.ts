// The list of a panel's records: terms, documents, products, rules. Each row is a title, some lines and its buttons.
import { setDisabled, type Control } from '../../dom/busy.ts';
import { shellButton } from '../../dom/controls.ts';
import { createKeyedList, setChildren, type Row } from '../../dom/keyed-list.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { setAttributes, setText } from '../../dom/update.ts';
import { postponerOf } from './hidden-list.ts';
import type { RowButton, RowLine, RowView } from './row-view.ts';

/**
 * `Action` ties the two sides together: a button that `view` names must have its handler in
 * `actions`, if handlers are given at all.
 */
export interface RecordListOptions<Item, Action extends string> {
  readonly keyOf: (item: Item) => string;
  readonly view: (item: Item) => RowView<Action>;
  /** Each gets the item as its row shows it at the press, and the row's buttons. It reports its own failure. */
  readonly actions?: Readonly<Record<Action, (item: Item, buttons: readonly Control[]) => unknown>>;
  /** A tick box before the title. */
  readonly createBox?: () => Row<Item> & { readonly element: HTMLInputElement };
  /** What stands under the row, at its whole width. */
  readonly createDetail?: () => Row<Item>;
  /** The line that stands in an empty list, if the markup has one. */
  readonly placeholder?: HTMLElement;
}

/**
 * Reuses the paragraphs by position. Going from three lines to two removes the last paragraph and
 * rewrites the first two; going from one to two keeps the first and appends one.
 */
function drawLines(container: HTMLElement, lines: readonly RowLine[]): void {
  while (container.childElementCount > lines.length) container.lastElementChild?.remove();
  for (const [index, { text, warning }] of lines.entries()) {
    // The lines are taken in order and `children` is live, so an appended paragraph always lands
    // at `index`.
    const line = container.children[index] ?? container.appendChild(shellElement('p'));
    setText(setAttributes(line, { 'data-state': warning ? 'warning' : null }), text);
  }
}

export function createRecordList<Item, Action extends string = never>(
  container: HTMLElement,
  options: RecordListOptions<Item, Action>,
) {
  const { keyOf, view, actions, placeholder = shellElement('p', 'record-empty') } = options;
  // Kept apart from `locked`, so that unlocking the list does not enable a button that its own row
  // declares unavailable. The set is weak and does not keep the controls of removed rows alive.
  const unavailable = new WeakSet<Control>();
  let locked = false;

  const applyLock = (control: Control) => setDisabled(control, locked || unavailable.has(control));

  // Builds the elements once; the title, lines and buttons stay empty until `update` runs. Later
  // updates write into the same elements.
  function createRow(item: Item): Row<Item> {
    const [box, detail] = [options.createBox?.(), options.createDetail?.()];
    const title = shellElement('strong', 'record-title tf-ellipsis');
    const lines = shellElement('div', 'record-lines');
    const bar = shellElement('div', 'record-buttons');
    const text = shellElement('div', 'record-text', title, lines);
    const element = shellElement('div', 'record', box?.element, text, bar, detail?.element);
    const buttons = new Map<Action, HTMLButtonElement>();
    // The press handlers read this variable and not `item`, so a button made for the first version
    // of an item passes on the latest one.
    let shown = item;

    // Keeps one button per action for the life of the row. The label, the name and the
    // availability follow each update, while the handler and the danger style come from the first
    // drawing.
    function drawButton({ action, label, name, danger, ...button }: RowButton<Action>): HTMLButtonElement {
      const press = () => actions?.[action](shown, Array.from(buttons.values()));
      const control = buttons.get(action) ?? shellButton(label, press, danger ? 'danger' : 'secondary');
      buttons.set(action, control);
      setText(setAttributes(control, { 'aria-label': name ?? null }), label);
      if (button.unavailable) unavailable.add(control);
      else unavailable.delete(control);
      // A button drawn while the list is locked must take the lock here, because `lock` reaches
      // only the controls that exist when it is called.
      applyLock(control);
      return control;
    }

    function update(next: Item): void {
      shown = next;
      const row = view(next);
      // With `||` an empty state counts as no state, just like a missing one.
      setAttributes(element, { 'data-state': row.state || null });
      setText(setAttributes(title, { title: row.title }), row.title);
      drawLines(lines, row.lines);
      setChildren(bar, row.buttons?.map(drawButton) ?? []);
      detail?.update(next);
      box?.update(next);
      if (box) applyLock(box.element);
    }

    return { element, update };
  }

  const list = createKeyedList(container, { keyOf, createRow, placeholder });
  // Holds the newest items while drawing is postponed, so that the list starts with these and not
  // with the ones from the first postponed call.
  let latest: readonly Item[] = [];
  const postponed = postponerOf(container, () => list.draw(latest));

  return {
    draw(items: readonly Item[], emptyText = ''): void {
      latest = items;
      setText(placeholder, emptyText);
      if (!postponed()) list.draw(items);
    },
    /** Costs nothing unless the lock changes. */
    lock(wanted: boolean): void {
      if (locked === wanted) return;
      // Set before the loop, because `applyLock` reads it.
      locked = wanted;
      // The selector takes in all descendants, so the tick boxes and any controls inside a row's
      // detail are locked too.
      container.querySelectorAll<Control>('button, input').forEach(applyLock);
    },
  };
}

// A list of orders, refunds or wallet entries.
import { shellButton } from '../../dom/controls.ts';
import { createKeyedList, type KeyedList, type Row } from '../../dom/keyed-list.ts';
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { setAttributes, setText, setTextOrHide } from '../../dom/update.ts';

/**
 * One row, whichever kind of record it stands for. `id` is the key of the list, so a record must
 * keep it while its status or amount changes.
 */
export interface MoneyRecord {
  readonly id: string;
  readonly title: string;
  readonly detail: string;
  readonly status?: { readonly label: string; readonly good: boolean };
  readonly amount?: string;
  /** `run` reports its own failures. */
  readonly action?: { readonly label: string; run(button: HTMLButtonElement): unknown } | false;
}

/**
 * Takes only the action from `first`; the texts are written by `update`.
 */
function recordRow(first: MoneyRecord): Row<MoneyRecord> {
  // Reassigned on each update. The button gets its handler once, so the handler must read this
  // variable, or a press would run the action of an outdated record.
  let { action } = first;
  const title = shellElement('span', 'money-row-title');
  const detail = setAttributes(shellElement('small', 'tf-ellipsis'), { translate: 'no' });
  const [status, amount] = [shellElement('span', 'tf-tag'), shellElement('span', 'money-row-amount')];
  const button = shellButton('', () => action && action.run(button), 'text');
  const main = shellElement('div', 'membership-record-main', title, detail);
  return {
    element: shellElement('div', 'money-row', main, amount, button, status),
    update(record) {
      action = record.action;
      setText(title, record.title);
      setText(detail, record.detail);
      setTextOrHide(amount, record.amount ?? '');
      // A record without a status passes null and an empty label, so nothing of an earlier status
      // stays in the row.
      setTextOrHide(setAttributes(status, { 'data-active': record.status?.good ?? null }), record.status?.label ?? '');
      setTextOrHide(button, action ? action.label : '');
    },
  };
}

export function createMoneyList(container: HTMLElement, emptyText: string): KeyedList<MoneyRecord> {
  container.classList.add('money-list');
  const placeholder = shellTextElement('p', emptyText, 'money-row tf-muted');
  // The placeholder carries the row class too, so the empty text is laid out like a record.
  return createKeyedList(container, { keyOf: ({ id }) => id, createRow: recordRow, placeholder });
}

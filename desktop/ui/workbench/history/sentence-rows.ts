// The rows of a list of sentences, the newest first. Adding one costs the same however many there are.
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { setAttributes, setText } from '../../dom/update.ts';

/** The browser visits every child of a box that changed. So the list has two: the newest block, and all full ones. */
const ROWS_PER_BLOCK = 50;

export interface ListedSentence {
  readonly key: string;
  /** As shown: a fixed text stands in for a missing one. */
  readonly source: string;
  readonly translation: string;
}

export interface SentenceRows {
  /** A known key updates its row; any other gets a row at the top. */
  draw(sentence: ListedSentence): void;
  clear(): void;
}

/** What a list shows while it has no rows. */
export function emptyListNote(text: string): HTMLElement {
  return setAttributes(shellTextElement('p', text, 'list-empty'), { role: 'listitem' });
}

/** Owns the children of `list`. The placeholder stands there while it has no rows. */
export function createSentenceRows(list: HTMLElement, placeholder: HTMLElement): SentenceRows {
  const rows = new Map<string, Record<'source' | 'translation', HTMLElement>>();
  let newest = shellElement('div');
  const older = shellElement('div', 'older-sentences');

  function startBlock(): void {
    older.prepend(newest);
    newest = shellElement('div');
    list.prepend(newest);
  }

  function addRow(key: string) {
    if (rows.size === 0) list.replaceChildren(newest, older);
    else if (rows.size % ROWS_PER_BLOCK === 0) startBlock();
    const source = shellTextElement('p', '', 'sentence-source');
    const translation = shellTextElement('p', '', 'sentence-translation');
    const row = shellElement('div', 'sentence-row', source, translation);
    newest.prepend(setAttributes(row, { role: 'listitem' }));
    rows.set(key, { source, translation });
    return { source, translation };
  }

  return {
    draw({ key, source, translation }) {
      const row = rows.get(key) ?? addRow(key);
      setText(row.source, source);
      setText(row.translation, translation);
    },
    clear() {
      rows.clear();
      newest.replaceChildren();
      older.replaceChildren();
      list.replaceChildren(placeholder);
    },
  };
}

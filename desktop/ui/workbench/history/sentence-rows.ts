// The rows of a list of sentences, the newest first. Adding one costs the same however many there are.
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { setAttributes, setText } from '../../dom/update.ts';

/** The browser lays out every child of a box that changed. In blocks, it only lays out the newest block's rows. */
const ROWS_PER_BLOCK = 50;

export interface Sentence {
  readonly key: string;
  /** As shown: a fixed text stands in for a missing one. */
  readonly source: string;
  readonly translation: string;
}

export interface SentenceRows {
  /** A known key updates its row; any other gets a row at the top. */
  draw(sentence: Sentence): void;
  clear(): void;
}

/** What a list shows while it has no rows. */
export function emptyListNote(text: string): HTMLElement {
  return setAttributes(shellTextElement('p', text, 'list-empty'), { role: 'listitem' });
}

/** Owns the children of `list`. The placeholder stands there while it has no rows. */
export function createSentenceRows(list: HTMLElement, placeholder: HTMLElement): SentenceRows {
  const rows = new Map<string, Record<'source' | 'translation', HTMLElement>>();

  function addRow(key: string) {
    if (rows.size === 0) list.replaceChildren();
    if (rows.size % ROWS_PER_BLOCK === 0) list.prepend(shellElement('div', 'sentence-block'));
    const source = shellTextElement('p', '', 'sentence-source');
    const translation = shellTextElement('p', '', 'sentence-translation');
    const row = shellElement('div', 'sentence-row', source, translation);
    list.firstElementChild!.prepend(setAttributes(row, { role: 'listitem' }));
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
      list.replaceChildren(placeholder);
    },
  };
}

// The cards of a chat list, drawn in place.
import { recordOf } from '../../../src/shared/values.ts';
import { setDisabled } from '../../dom/busy.ts';
import { createKeyedList, type Row } from '../../dom/keyed-list.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { setAttributes, setText, setTextOrHide } from '../../dom/update.ts';
import { isScrolledDown } from '../lists/readers-place.ts';
import type { ChatCardView } from './chat-card-view.ts';

/**
 * Also the order in which the lines stand in the card.
 */
const LINES = ['title', 'source', 'progress', 'failure', 'reason', 'meta'] as const;

/** A waiting question is a button. */
export interface Choosing {
  isAllowed(): boolean;
  choose(messageId: string): void;
}

/**
 * Whether the card is a button is settled here for good. That holds because rows are reused only
 * for views of the same state.
 */
function createCard(first: ChatCardView, choosing: Choosing): Row<ChatCardView> {
  // Reassigned at every update, so that a click chooses the group's present message and not the
  // one the card was made with.
  let { messageId } = first;
  const lines = recordOf(LINES, (line) => shellElement('span', `chat-card-${line}`));
  const badge = shellElement('span', 'tf-tag');
  const button = first.state === 'waiting' ? setAttributes(shellElement('button'), { type: 'button' }) : null;
  button?.addEventListener('click', () => choosing.choose(messageId));
  const element = button ?? setAttributes(shellElement('div'), { role: 'listitem' });
  element.className = 'chat-card';
  element.append(...Object.values(lines), badge);
  return {
    element,
    update(view) {
      ({ messageId } = view);
      for (const line of LINES) setTextOrHide(lines[line], view.lines[line]);
      setText(badge, view.badge.text);
      setAttributes(badge, { 'data-state': view.badge.state });
      if (!button) return;
      setAttributes(button, { 'aria-pressed': view.selected });
      // Permission is read when the card is drawn, so a change of it shows only after another
      // draw.
      setDisabled(button, !choosing.isAllowed());
    },
  };
}

export function createChatCards(list: HTMLElement, choosing: Choosing) {
  const placeholder = shellElement('p', 'chat-empty');
  /** The row of each group that is shown, by the group's key. */
  let rowKeys = new Map<string, string>();
  const cards = createKeyedList<ChatCardView>(list, {
    // Reads the map that draw fills, so the map must be complete before the keyed list draws.
    keyOf: ({ key }) => rowKeys.get(key)!,
    createRow: (view) => createCard(view, choosing),
    placeholder,
  });
  let rowsMade = 0;
  let shown: readonly ChatCardView[] = [];

  const edgesOf = (key: string) => cards.elementOf(rowKeys.get(key) ?? '')?.getBoundingClientRect();

  /** A translation changes its group's key. The card stays, or a click that has just begun on it would be lost. */
  function rowKeyOf(view: ChatCardView, views: readonly ChatCardView[]): string {
    // The old key must be gone from the new views. If other viewers still hold that question, its
    // row remains with them.
    const isRenamed = ({ key, state, messageId }: ChatCardView) =>
      messageId === view.messageId && state === view.state && !views.some((other) => other.key === key);
    // Say the group "waiting:combien" has "row 3" and its message x is translated. The new key is
    // unknown, but the old view with message x and the same state has vanished, so "row 3" is
    // taken over. Otherwise a new number is used, and numbers are not given out twice.
    return rowKeys.get(view.key) ?? rowKeys.get(shown.find(isRenamed)?.key ?? '') ?? `row ${rowsMade++}`;
  }

  function cardBeingRead() {
    const listTop = list.getBoundingClientRect().top;
    // The first card that reaches more than one pixel below the list's top edge.
    const card = shown.find(({ key }) => edgesOf(key)!.bottom > listTop + 1);
    return card && { key: card.key, offset: edgesOf(card.key)!.top - listTop };
  }

  return {
    draw(views: readonly ChatCardView[], emptyText: string): void {
      // rowKeyOf needs the former map and the former views. The map is therefore replaced only
      // after all keys are found, and the views after that.
      rowKeys = new Map(views.map((view) => [view.key, rowKeyOf(view, views)]));
      shown = views;
      setText(placeholder, emptyText);
      setAttributes(list, { role: views.some(({ state }) => state !== 'waiting') ? 'list' : 'group' });
      cards.draw(views);
    },

    /** Returns the function that scrolls back to the card now being read, or, if that is gone, to this position. */
    markPlace(): () => void {
      const position = list.scrollTop;
      const read = isScrolledDown(list) ? cardBeingRead() : undefined;
      return () => {
        const edges = read && edgesOf(read.key);
        // With the list's top at 100 and the card at 90, the offset is -10. If a draw pushes the
        // card to 150, 150 - 100 + 10 = 60 is added to the scroll position, and the card is at 90
        // again.
        if (edges) list.scrollTop += edges.top - list.getBoundingClientRect().top - read.offset;
        else list.scrollTop = position;
      };
    },
  };
}

// The viewers' comments beside the stage. The list follows the newest one, unless the seller has scrolled up to read.
import { shellButton } from '../../dom/controls.ts';
import { shellIcon } from '../../dom/icons.ts';
import { createKeyedList, type Row } from '../../dom/keyed-list.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { setForeignText } from '../../dom/text-script.ts';
import { setAttributes, setHidden, setText } from '../../dom/update.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import type { ChatNotice } from '../../workbench/chat/chat-notice.ts';
import type { ShellComment } from '../snapshot/shell-snapshot.ts';
import { shellBanner, shellEmptyState } from './blocks.ts';

const FOLLOW_WITHIN_PX = 40;

/**
 * How many new comments a draw adds; older ones wait for the next. Characters without a font take the browser a hundred
 * times as long as others, and the sound waits for it: with all at once, viewers could stop the translation.
 */
const MOST_NEW = 2;

/**
 * More rows would slow the page down. The seller keeps what he has scrolled up to read, however many comments follow: once
 * there are so many, new ones wait until he returns to the latest.
 */
const MOST_READ = 100;

export interface CommentsPanel {
  readonly element: HTMLElement;
  update(comments: readonly ShellComment[], notice: ChatNotice | null): void;
}

export function createCommentsPanel(): CommentsPanel {
  const list = shellElement('div', 'tf-comment-list');
  setAttributes(list, { role: 'log', 'aria-label': SHELL_TEXT.publicChat, 'aria-live': 'off', tabindex: 0 });
  const banner = shellBanner('', 'info');
  const latest = shellButton(SHELL_TEXT.latest, returnToLatest);
  const rows = createKeyedList(list, {
    keyOf: ({ id }: ShellComment) => id,
    createRow,
    placeholder: shellEmptyState('chat', SHELL_TEXT.chatEmpty),
  });
  let following = true;
  let shown: readonly ShellComment[] = [];
  /** Empty while a comment waits for the next draw. */
  let drawn = '';
  /** A new panel shows at once what there is. */
  let mostNew = Infinity;
  /** The offset that this code set or saw last. Any other offset is the seller's doing. */
  let knownOffset = 0;

  function setFollowing(follows: boolean): void {
    // The latest may not be in the list yet. While it is followed, a draw would undo the first pixels of a slow scroll.
    if (follows && !following) drawn = '';
    following = follows;
    setHidden(latest, follows);
  }

  function scrollTo(offset: number): void {
    list.scrollTop = offset;
    knownOffset = list.scrollTop;
  }

  function noteScroll(): void {
    if (list.scrollTop === knownOffset) return;
    knownOffset = list.scrollTop;
    setFollowing(list.scrollHeight - list.scrollTop - list.clientHeight < FOLLOW_WITHIN_PX);
  }

  function returnToLatest(): void {
    // The button is about to hide, and would drop the focus.
    list.focus({ preventScroll: true });
    setFollowing(true);
    scrollTo(list.scrollHeight);
  }

  function showNotice({ tone, text }: ChatNotice): void {
    for (const other of ['info', 'warning'] as const) banner.classList.toggle(`tf-banner--${other}`, other === tone);
    setText(banner.querySelector('p')!, text);
  }

  /** With what has left the snapshot while the seller reads. */
  function readable(comments: readonly ShellComment[]): readonly ShellComment[] {
    if (following) return comments;
    const gone = shown.filter(({ id }) => !comments.some((comment) => comment.id === id));
    return [...gone, ...comments].slice(0, MOST_READ);
  }

  /** Also lays them out, and keeps the seller's place. */
  function draw(comments: readonly ShellComment[]): void {
    shown = comments;
    if (following) {
      rows.draw(shown);
      return scrollTo(list.scrollHeight);
    }
    const offset = list.scrollTop;
    const anchor = Array.from(list.querySelectorAll('article')).find(({ offsetTop }) => offsetTop >= offset);
    const distance = (anchor?.offsetTop ?? 0) - offset;
    rows.draw(shown);
    scrollTo(anchor?.isConnected ? anchor.offsetTop - distance : offset);
  }

  function update(comments: readonly ShellComment[], notice: ChatNotice | null): void {
    if (notice) showNotice(notice);
    setHidden(banner, !notice);
    const text = JSON.stringify(comments);
    if (text === drawn) return;
    // The scroll event comes only with the next frame.
    noteScroll();
    const wanted = readable(comments);
    const waiting = wanted.filter(({ id }) => !rows.elementOf(id)).slice(0, -mostNew);
    draw(wanted.filter((comment) => !waiting.includes(comment)));
    mostNew = MOST_NEW;
    drawn = waiting.length === 0 ? text : '';
  }

  setFollowing(true);
  list.addEventListener('scroll', noteScroll);
  new ResizeObserver(() => following && scrollTo(list.scrollHeight)).observe(list);
  const heading = shellElement('h2', '', shellIcon('chat'), SHELL_TEXT.publicChat);
  const header = shellElement('header', '', heading, banner);
  return { element: shellElement('aside', 'tf-comments', header, list, latest), update };
}

function createRow({ id }: ShellComment): Row<ShellComment> {
  const author = shellElement('strong', 'tf-ellipsis');
  const text = shellElement('p');
  const original = shellElement('small');
  return {
    element: setAttributes(shellElement('article', 'tf-comment', author, text, original), { 'data-comment-id': id }),
    update(comment) {
      setText(author, comment.author);
      setForeignText(text, comment.translation || comment.source);
      // What to do stands once, in the notice above.
      const reason = comment.translationError?.split('。', 1)[0];
      const failure = reason ? `翻译失败：${reason}` : '';
      setForeignText(original, comment.translation ? comment.source : failure);
      original.classList.toggle('is-failure', !comment.translation);
    },
  };
}

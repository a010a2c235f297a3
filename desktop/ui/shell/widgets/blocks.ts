// The blocks that only show something: banners, marks, check cards, empty states and the heading of a page.
import { shellButton } from '../../dom/controls.ts';
import { withFocusKey } from '../../dom/focus-key.ts';
import { shellIcon, type IconName } from '../../dom/icons.ts';
import { shellElement, shellTextElement, type Child } from '../../dom/shell-element.ts';
import { setAttributes } from '../../dom/update.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import type { ShellCheck } from '../snapshot/shell-snapshot.ts';

export type BannerTone = 'warning' | 'error' | 'info' | 'success';
/**
 * Taken from the keys of the table below, so a new mark there extends the type as well.
 */
export type MarkState = keyof typeof MARKS;

const MARKS = {
  ready: { icon: 'check', label: '已准备' },
  alert: { icon: 'alert', label: '需要处理' },
  pending: { icon: 'alert', label: SHELL_TEXT.unknown },
  neutral: { icon: null, label: '尚未开始' },
} as const;

export function shellBanner(text: string, tone: BannerTone = 'warning', action?: Child): HTMLElement {
  const icon = shellIcon(tone === 'success' ? 'check' : 'alert');
  const banner = shellElement('div', `tf-banner tf-banner--${tone}`, icon, shellTextElement('p', text), action);
  // An alert is read out at once, a status when the screen reader is idle. A warning therefore
  // shares its icon with an error, but not its urgency.
  return setAttributes(banner, { role: tone === 'error' ? 'alert' : 'status' });
}

export function stateMark(state: MarkState): HTMLElement {
  // As an image with a label, the mark has a spoken meaning even in the neutral state, which has
  // no icon.
  const mark = setAttributes(shellElement('span', 'tf-mark'), { role: 'img' });
  showMark(mark, state);
  return mark;
}

export function showMark(mark: HTMLElement, state: MarkState): void {
  // `data-state` remembers what is drawn. Repeating a state leaves the icon in place, while a new
  // mark has no state yet and is always filled.
  if (mark.dataset.state === state) return;
  const { icon, label } = MARKS[state];
  setAttributes(mark, { 'data-state': state, 'aria-label': label });
  // The blank string clears an earlier icon when the new state has none.
  mark.replaceChildren(icon ? shellIcon(icon) : '');
}

export function shellCheckCard(
  icon: IconName,
  title: string,
  detail: string,
  status: ShellCheck['status'],
  ...extras: Child[]
): HTMLElement {
  // The status 'attention' is called 'alert' among the marks, so such a card has the class
  // `tf-check-card--attention` and a mark with `data-state` 'alert'. The other statuses go by the
  // same name in both places.
  return shellElement(
    'div',
    `tf-check-card tf-check-card--${status}`,
    shellElement('span', 'tf-icon-tile', shellIcon(icon)),
    shellElement('div', 'tf-check-text', shellTextElement('h3', title), shellTextElement('p', detail, 'tf-muted')),
    stateMark(status === 'attention' ? 'alert' : status),
    ...extras,
  );
}

/**
 * Without a note, no paragraph is made for it.
 */
export function shellEmptyState(icon: IconName, title: string, note = ''): HTMLElement {
  const disc = shellElement('span', 'tf-empty-disc', shellIcon(icon));
  return shellElement(
    'div',
    'tf-empty',
    disc,
    shellTextElement('h2', title),
    note && shellTextElement('p', note, 'tf-muted'),
  );
}

/** The empty state of a list that is still being read. */
export function shellLoadingState(): HTMLElement {
  // Tells assistive technology that the content is still to come. The caller replaces the whole
  // block when the list has been read.
  return setAttributes(shellEmptyState('edit', SHELL_TEXT.working), { 'aria-busy': true });
}

/** `title` is returned for a page whose title changes. */
export function pageHeading(text: string, onBack: () => void, note = ''): { element: HTMLElement; title: HTMLElement } {
  // The focus key is the same for every heading made here, so a page should hold just one.
  const back = withFocusKey(shellButton(SHELL_TEXT.back, onBack, 'text'), 'page-back');
  back.classList.add('tf-back');
  const title = shellTextElement('h1', text);
  const element = shellElement(
    'div',
    'tf-page-heading',
    back,
    title,
    note && shellTextElement('small', note, 'tf-muted'),
  );
  // `title` is the same node that stands inside `element`; changing its text updates the heading
  // in place and leaves the back button alone.
  return { element, title };
}

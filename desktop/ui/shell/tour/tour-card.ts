// The tour's elements: a spotlight on the target, and the card that explains it.
import { setDisabled } from '../../dom/busy.ts';
import { shellButton } from '../../dom/controls.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { setAttributes, setHidden, setText } from '../../dom/update.ts';
import { CARD_MARGIN, placeTour } from './placement.ts';

/**
 * Shared with the engine, which adds this id to the highlighted control, so that the control and
 * the card are described by the same paragraph.
 */
export const DESCRIPTION_ID = 'onboarding-description';

const HINTS = {
  visible: '可以直接操作高亮区域，再继续下一步。',
  gone: '当前区域已切换。可继续下一步，或点上一步重新定位。',
};

function setPixels({ style }: HTMLElement, lengths: Readonly<Record<string, number>>): void {
  for (const [property, length] of Object.entries(lengths)) style.setProperty(property, `${length}px`);
}

/**
 * Builds the elements without attaching them. The buttons get no handlers here: the caller appends
 * `root` and listens to them.
 */
export function createTourCard() {
  const progress = setAttributes(shellElement('span', 'tf-muted'), { id: 'onboarding-progress' });
  // A tabindex of -1 lets code focus the heading without making it a tab stop.
  const title = setAttributes(shellElement('h2'), { id: 'onboarding-title', tabindex: -1 });
  const description = setAttributes(shellElement('p'), { id: DESCRIPTION_ID });
  const hint = setAttributes(shellElement('p', 'tf-muted'), { id: 'onboarding-hint', role: 'status' });
  const skip = setAttributes(shellButton('跳过指引', null, 'text'), { id: 'onboarding-skip' });
  const previous = setAttributes(shellButton('上一步', null), { id: 'onboarding-previous' });
  const next = setAttributes(shellButton('', null, 'primary'), { id: 'onboarding-next' });
  const head = shellElement('div', 'onboarding-head', progress, skip);
  const actions = shellElement('div', 'tf-actions', previous, next);
  const card = shellElement('div', 'onboarding-card', head, title, description, hint, actions);
  const spotlight = setAttributes(shellElement('div', 'onboarding-spotlight'), { 'aria-hidden': true });
  const root = shellElement('section', '', spotlight, card);
  setAttributes(card, { role: 'dialog', 'aria-labelledby': title.id, 'aria-describedby': DESCRIPTION_ID });
  // A manual popover sits in the top layer and is not closed by the browser on Escape or an
  // outside click. That keeps the page usable, and leaves closing to the engine.
  setAttributes(root, { id: 'onboarding-tour', popover: 'manual', 'aria-label': '新手指引' });

  return {
    root,
    card,
    title,
    skip,
    previous,
    next,
    // `number` counts from 1. Of eight steps, the first has its own button label and no way back,
    // 2 to 7 share one label, and 8 has the closing one.
    fill(step: { readonly title: string; readonly text: string }, number: number, count: number): void {
      setText(title, step.title);
      setText(description, step.text);
      setText(progress, `${number} / ${count} · 新手指引`);
      setDisabled(previous, number === 1);
      const onwards = number === count ? '我知道了' : '下一步';
      setText(next, number === 1 ? '带我看看' : onwards);
    },
    placeBeside(target: Element): void {
      // `clientWidth` leaves out a vertical scrollbar, which `innerWidth` would count.
      const view = { width: document.documentElement.clientWidth || innerWidth, height: innerHeight };
      const measure = () => placeTour(target.getBoundingClientRect(), card.getBoundingClientRect(), view);
      // Must come before measuring, because a narrower card wraps its text and grows taller. A
      // 1000 pixel window allows 976.
      setPixels(card, { 'max-width': view.width - 2 * CARD_MARGIN });
      const lit = measure().spotlight;
      // Without a visible target the spotlight is hidden, and its old lengths no longer matter.
      setHidden(spotlight, !lit);
      if (lit) setPixels(spotlight, { left: lit.x, top: lit.y, width: lit.width, height: lit.height });
      setText(hint, lit ? HINTS.visible : HINTS.gone);
      // Measured again, because the hint may have changed the card's height.
      const { x, y } = measure().card;
      setPixels(card, { left: x, top: y });
    },
  };
}

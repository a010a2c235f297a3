// The engine of a guided tour: one highlighted control at a time, which stays usable.
import { elementById } from '../../dom/element-by-id.ts';
import { LatestLifetime, whenEnded } from '../../dom/lifetime.ts';
import { attachListeners, on } from '../../dom/listeners.ts';
import { readLocalText, writeLocalText } from '../../dom/local-storage.ts';
import { setAttributes, setHidden } from '../../dom/update.ts';
import { createTourCard, DESCRIPTION_ID } from './tour-card.ts';

/**
 * Holds 'seen' from the first step shown, then 'dismissed' or 'completed'. Any of the three stops
 * later offers, but not the button.
 */
export const ONBOARDING_STORAGE_KEY = 'inkriver-light.onboarding.v1';

/** The attributes whose change may move or hide the target. */
const LAYOUT_ATTRIBUTES = ['class', 'hidden', 'open', 'data-workspace-view', 'data-settings-section'];

export interface TourStep {
  /** A selector. */
  readonly target: string;
  readonly title: string;
  readonly text: string;
  /** Brings the page into the right view. Returning false keeps the tour where it is. */
  prepare?(): boolean;
}

export interface OnboardingTour {
  close(state?: 'dismissed' | 'completed', restoreFocus?: boolean): void;
  /** Opens the tour unless it was ever opened before. */
  offer(): void;
}

/**
 * `isBusy` is asked again before each step and each placement, so a session that starts in the
 * middle of a tour closes it.
 */
export function createOnboardingTour(steps: readonly TourStep[], isBusy: () => boolean): OnboardingTour {
  const view = createTourCard();
  const openButton = elementById('onboarding-button');
  // `openings` covers the time from opening to closing, `highlights` a single step. What is bound
  // to their signals is undone when they end.
  const openings = new LatestLifetime();
  const highlights = new LatestLifetime();
  // Null means that the tour is closed. The index counts from 0, while the card shows it from 1.
  let current: { readonly index: number; readonly target: Element } | null = null;
  let opener: Element = openButton;
  let pendingFrame = 0;

  function position(): void {
    if (isBusy()) close('dismissed', false);
    else if (current) view.placeBeside(current.target);
  }

  // Replaces the frame that is still waiting, so a burst of scroll and resize events costs one
  // measurement.
  function requestPosition(): void {
    cancelAnimationFrame(pendingFrame);
    pendingFrame = requestAnimationFrame(position);
  }

  function highlight(target: Element, signal: AbortSignal): void {
    const describedBy = target.getAttribute('aria-describedby');
    const sizes = new ResizeObserver(requestPosition);
    // Adds to a description the control already has: 'app-name' becomes 'app-name
    // onboarding-description'. The old value is kept for the end of the step.
    setAttributes(target, { 'aria-describedby': describedBy ? `${describedBy} ${DESCRIPTION_ID}` : DESCRIPTION_ID });
    sizes.observe(target);
    sizes.observe(view.card);
    whenEnded(signal, () => {
      setAttributes(target, { 'aria-describedby': describedBy });
      sizes.disconnect();
    });
  }

  /** Returns whether the step is shown. */
  function show(index: number, focusTitle = true): boolean {
    const step = steps[index];
    // All refusals come before the first change, so the step on show stays intact. An index of -1
    // finds no step and ends here too.
    if (isBusy() || !step || step.prepare?.() === false) return false;
    // Looked up only after `prepare`, which may have switched the view.
    const target = document.querySelector(step.target);
    if (!target) return false;
    current = { index, target };
    // `renew()` is evaluated before `highlight` reads the attribute, so the previous step has
    // already cleaned up its target.
    highlight(target, highlights.renew());
    view.fill(step, index + 1, steps.length);
    view.root.togglePopover(true);
    // A smooth scroll would still be moving when `position` measures the target on the next line.
    target.scrollIntoView({ block: 'center', inline: 'nearest', behavior: 'instant' });
    position();
    if (focusTitle) view.title.focus({ preventScroll: true });
    return true;
  }

  function closeOnEscape(event: KeyboardEvent): void {
    // An open dialog keeps its Escape. Any other key may have changed the layout, so it only asks
    // for a new placement.
    if (event.key !== 'Escape' || document.querySelector('dialog[open]')) return requestPosition();
    event.preventDefault();
    event.stopPropagation();
    close();
  }

  function followPage(signal: AbortSignal): void {
    const changes = new MutationObserver(requestPosition);
    // Moving the card writes its style, which the filter leaves out, so a move does not trigger
    // another one through this observer.
    changes.observe(document.body, { subtree: true, attributeFilter: LAYOUT_ATTRIBUTES });
    whenEnded(signal, () => changes.disconnect());
    window.addEventListener('resize', requestPosition, { signal });
    // Scroll events of inner elements do not bubble; capturing is what lets the document hear
    // them.
    document.addEventListener('scroll', requestPosition, { signal, capture: true });
    document.addEventListener('keydown', closeOnEscape, { signal });
  }

  function open(byUser: boolean): void {
    if (current) return;
    const focused = document.activeElement;
    // Read before `show`, which may move the focus to the card's title. The body is no useful
    // place to return to, so the button stands in for it.
    opener = focused && focused !== document.body ? focused : openButton;
    // A tour that could not show its first step is not marked as seen, and can be offered again.
    if (!show(0, byUser)) return;
    writeLocalText(ONBOARDING_STORAGE_KEY, 'seen');
    followPage(openings.renew());
  }

  function close(state = 'dismissed', restoreFocus = true): void {
    // Makes a second call harmless: a late 'dismissed' cannot overwrite 'completed'.
    if (!current) return;
    writeLocalText(ONBOARDING_STORAGE_KEY, state);
    current = null;
    highlights.end();
    openings.end();
    cancelAnimationFrame(pendingFrame);
    view.root.togglePopover(false);
    if (restoreFocus && opener instanceof HTMLElement) opener.focus({ preventScroll: true });
  }

  function move(by: number): void {
    if (!current) return;
    // With eight steps, Next on the last has index 7, and 7 + 1 = 8 completes the tour.
    if (current.index + by === steps.length) close('completed');
    else show(current.index + by);
  }

  document.body.append(view.root);
  // Below a shell there is no tour, and the button would do nothing.
  setHidden(openButton, false);
  const buttons = [
    on(openButton, 'click', () => open(true)),
    on(view.previous, 'click', () => move(-1)),
    on(view.next, 'click', () => move(1)),
    on(view.skip, 'click', () => close()),
  ];
  attachListeners(buttons, (error) => reportError(error));
  return {
    close,
    offer() {
      if (!readLocalText(ONBOARDING_STORAGE_KEY).text) open(false);
    },
  };
}

// The round button that starts and stops a session.
import { setDisabled } from '../../dom/busy.ts';
import { shellButton } from '../../dom/controls.ts';
import { withFocusKey, withoutRepeatedClick } from '../../dom/focus-key.ts';
import { shellIcon } from '../../dom/icons.ts';
import { setChildren } from '../../dom/keyed-list.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { clicksInARow } from '../../dom/stray-clicks.ts';
import { setAttributes, setText, setTextOrHide } from '../../dom/update.ts';
import type { ShellViewContext } from '../frame/screen.ts';
import { isSessionActive, type ShellPhase, type ShellSnapshot } from '../snapshot/shell-snapshot.ts';

/**
 * Maps the session's phase to one row of a table that fixes label, icon, tone and what a click
 * does, and draws the button from it. `update` stores the row's action, and the click listeners
 * read it later, so what a click does always matches the last state drawn. Until the first
 * `update` that action is "none" and clicks are ignored. The elements are built once and changed
 * in place. `stopSession` is separate: the click listeners only call `onAction`, and the caller
 * decides what follows.
 */
export interface PrimaryActionState {
  readonly label: string;
  readonly hint: string;
  readonly ariaLabel: string;
  readonly icon: 'play' | 'stop' | 'progress';
  readonly tone: 'start' | 'stop';
  readonly busy: boolean;
  readonly disabled: boolean;
  readonly action: 'start' | 'stop' | 'none';
}

export interface PrimaryAction {
  readonly element: HTMLElement;
  readonly button: HTMLButtonElement;
  /** A start that is `preparing` has no session yet, or none any more. */
  update(snapshot: ShellSnapshot, startBlocked?: boolean, preparing?: boolean): void;
}

/**
 * Shared by the phases without a running session, so that a finished or failed one offers a new
 * start just as the first did.
 */
const IDLE = { label: '开始翻译', hint: '', icon: 'play', tone: 'start', action: 'start' } as const;
const STATES = {
  idle: IDLE,
  summary: IDLE,
  error: IDLE,
  preparing: { ...IDLE, icon: 'progress', action: 'none' },
  starting: { label: '连接中…', hint: '点击取消', icon: 'progress', tone: 'start', action: 'stop' },
  cancelling: { label: '正在取消…', hint: '', icon: 'progress', tone: 'start', action: 'none' },
  live: { label: '结束翻译', hint: '', icon: 'stop', tone: 'stop', action: 'stop' },
  draining: { label: '正在完成剩余翻译…', hint: '点击立即结束', icon: 'progress', tone: 'stop', action: 'stop' },
  stopping: { label: '正在结束…', hint: '', icon: 'progress', tone: 'stop', action: 'none' },
} as const;

type ShownPhase = ShellPhase | 'preparing';

/**
 * Each flag counts in one phase only: `cancelling` while starting, `draining` while stopping.
 * Draining has a row of its own because its action is still "stop", so a second click can end the
 * wait, whereas plain "stopping" accepts none.
 */
function stateKey(phase: ShownPhase, draining: boolean, cancelling: boolean): keyof typeof STATES {
  if (phase === 'starting' && cancelling) return 'cancelling';
  return phase === 'stopping' && draining ? 'draining' : phase;
}

export function primaryActionState(phase: ShownPhase, draining = false, cancelling = false): PrimaryActionState {
  const state = STATES[stateKey(phase, draining, cancelling)];
  // The hint is joined to the label for screen readers: "连接中…，点击取消". Without a hint, no comma is
  // left over.
  const ariaLabel = state.hint ? `${state.label}，${state.hint}` : state.label;
  // Both flags follow from the row. "starting" is busy yet enabled, as its click cancels;
  // "stopping" is busy and disabled.
  return { ...state, ariaLabel, busy: state.icon === 'progress', disabled: state.action === 'none' };
}

/** The key differs by phase: a second click must reach the session while the first stop is still draining. */
export function stopSession({ facade, getSnapshot, run }: ShellViewContext): void {
  void run(`stop-${getSnapshot().phase}`, () => facade.stop());
}

export function createPrimaryAction(onAction: (action: 'start' | 'stop') => void, compact = false): PrimaryAction {
  // Shared by `update`, which writes it, and the click listeners, which read it at the time of the
  // click.
  let action: PrimaryActionState['action'] = 'none';
  // The stop button takes over the focus of the start button.
  const button = withoutRepeatedClick(withFocusKey(shellButton(null, null, 'primary-action'), 'primary-action'));
  const label = shellElement('span', 'tf-primary-label');
  const hint = setAttributes(shellElement('span', 'tf-primary-hint'), { 'data-part-of': 'primary-action' });
  // The hint says "click to cancel", so many click it instead. Without a text, it is hidden.
  for (const target of [button, hint])
    target.addEventListener('click', (event) => {
      // Within a double click the button may already mean "cancel the start" or "drop the last sentences".
      if (action !== 'none' && clicksInARow(event) <= 1) onAction(action);
    });
  const caption = shellElement('div', 'tf-primary-caption', label, hint);
  const square = filledIcon('stop');
  const ring = setAttributes(shellElement('span', 'tf-primary-progress'), { 'aria-hidden': true });
  // "stop" and "progress" use the same square node. An element has one parent at a time, which
  // works here because only one drawing is in the button at once.
  const drawings = { play: [filledIcon('play')], stop: [square], progress: [square, ring] };

  return {
    element: shellElement('div', compact ? 'tf-primary-action is-compact' : 'tf-primary-action', button, caption),
    button,
    update({ phase, session }, startBlocked = false, preparing = false) {
      // An active session wins over `preparing`, so its stop button is never replaced by a
      // disabled one.
      const shownPhase = preparing && !isSessionActive(phase) ? 'preparing' : phase;
      const state = primaryActionState(shownPhase, session.draining, session.cancelling);
      action = state.action;
      // `startBlocked` applies to a start only, so a running session can still be stopped. The
      // hint can't get round the block, because every row that starts has an empty hint and so
      // hides it.
      setDisabled(button, state.disabled || (action === 'start' && startBlocked));
      setAttributes(button, {
        'data-tone': state.tone,
        'aria-label': state.ariaLabel,
        title: state.ariaLabel,
        'aria-busy': state.busy,
      });
      setChildren(button, drawings[state.icon]);
      setText(label, state.label);
      setTextOrHide(hint, state.hint);
    },
  };
}

function filledIcon(icon: 'play' | 'stop'): SVGSVGElement {
  return setAttributes(shellIcon(icon), { fill: 'currentColor', stroke: 'none' });
}

// The readiness card, its detail view, and the buttons that start a session or a check.
import { setDisabled } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { setHidden, setText } from '../../dom/update.ts';
import { writePageMark } from '../../state/page-marks.ts';
import { READINESS_STATES, type ProblemArea, type ReadinessState } from '../../state/view-states.ts';
import { createDetailView } from '../lists/detail-view.ts';
import type { Port, WorkbenchPorts } from '../workbench-ports.ts';
import { CHECK_STATES, membershipLine, readinessView, type CheckLine, type ReadinessView } from './readiness-view.ts';

type Ports = Pick<WorkbenchPorts, 'elements'> &
  Port<'state', 'account' | 'live' | 'probe' | 'settings'> &
  Port<'account', 'membershipAllowsStart'>;

export type ReadinessCard = ReturnType<typeof createReadinessCard>;

/**
 * Toggling each known state leaves exactly one of them on the line and keeps its other classes.
 * The text goes into the line's small element, or replaces the content of the line itself when it
 * has none.
 */
export function setCheckLine(line: HTMLElement, [state, text]: CheckLine): void {
  for (const other of CHECK_STATES) line.classList.toggle(other, other === state);
  setText(line.querySelector('small') ?? line, text);
}

/**
 * The three variables below are the card's memory. setReadiness writes them, the start controls
 * and the returned getters read them, and the action button takes its destination from them.
 */
export function createReadinessCard({ elements, state, account }: Ports) {
  const actionButtons = [elements.readinessAction, elements.readinessDetailAction];
  // Null until the first setReadiness, during which time readinessProblem reports nothing.
  let shownState: ReadinessState | null = null;
  let readinessProblemArea: ProblemArea = 'runtime';
  let readinessNextView: ReadinessView['nextView'] = 'setup';
  const detail = createDetailView({
    card: elements.readiness,
    view: elements.readinessDetailPanel,
    back: elements.readinessDetailBack,
    // The scroll position is read before the detail covers the page. The returned function undoes
    // the cover: it removes the mark and scrolls back to that position.
    cover() {
      const top = window.scrollY;
      writePageMark('readiness-detail-open', 'true');
      return () => {
        writePageMark('readiness-detail-open', null);
        window.scrollTo({ top });
      };
    },
  });

  // Starting also needs the membership's permission, while the check needs only that nothing is
  // running. This reads live state at each call, so it has to be called again after a change in
  // the session, the probe or the membership.
  function renderStartControls(): void {
    const { preflightRunning } = state.probe;
    const { runningOrStarting, runtimeSessionId } = state.live;
    // A failed start has an id until the host has ended its side, and the next one would wait for that without a sign.
    const occupied = runningOrStarting || runtimeSessionId !== '' || preflightRunning;
    setDisabled(elements.preflight, occupied);
    setDisabled(elements.start, occupied || !account.membershipAllowsStart());
    // The action buttons wait for less than the start does: a running session leaves them usable,
    // a check or a connecting membership does not.
    const waiting = shownState === 'checking' || preflightRunning || state.account.membershipConnecting;
    for (const button of actionButtons) setDisabled(button, waiting);
  }

  // This can run without a new readiness state, and then writes the membership line from the
  // snapshot alone.
  function renderReadinessMembership(): void {
    const signedIn = state.account.membershipState?.authenticated;
    setText(elements.headerMembership, signedIn ? '我的会员' : '会员登录');
    setText(elements.readinessMember, signedIn ? '查看会员' : '登录会员');
    setCheckLine(elements.readinessMembership, membershipLine(state.account.membershipState));
  }

  function draw(view: ReadinessView): void {
    renderReadinessMembership();
    setText(elements.readinessKicker, view.kicker);
    setText(elements.readinessTitle, view.title);
    setText(elements.readinessDetail, view.detail);
    setText(elements.readinessDetailFull, view.detail);
    // This must come after renderReadinessMembership, which has just written the plain line. For a
    // failed membership check the view carries its own text, and the later write wins.
    setCheckLine(elements.readinessMembership, view.membershipLine);
    setCheckLine(elements.readinessLocal, view.configurationLine);
    setCheckLine(elements.readinessAudio, view.audioLine);
    setCheckLine(elements.readinessTikTok, ['pending', '观众端待现场确认']);
    for (const button of actionButtons) setText(button, view.action);
    setHidden(elements.readinessAction, !view.actionShown);
    setHidden(elements.readinessMember, !view.memberButtonShown);
  }

  // The view is computed first, then remembered, then drawn. An omitted area means 'runtime', and
  // an empty detail leaves the state's own text in place.
  function setReadiness(readiness: ReadinessState, detailText = '', area: ProblemArea = 'runtime'): void {
    const view = readinessView({
      state: readiness,
      detail: detailText,
      area,
      membership: state.account.membershipState,
      membershipAllowsStart: account.membershipAllowsStart(),
      liveMixEnabled: state.settings.currentSettings?.liveMixEnabled ?? false,
    });
    // All state classes go before the new one is added, so the card never carries two states.
    elements.readiness.classList.remove(...READINESS_STATES);
    elements.readiness.classList.add(readiness);
    shownState = readiness;
    // Views without an area keep the earlier one: after an error in 'audio', 'checking' still
    // remembers 'audio', and 'ready' sets it back to 'runtime'.
    readinessProblemArea = view.area ?? readinessProblemArea;
    readinessNextView = view.nextView;
    draw(view);
    // This reads shownState, so it must follow the assignment above; otherwise the buttons would
    // still go by the previous state.
    renderStartControls();
  }

  // The text is copied again on opening so that an empty detail gets a sentence of its own instead
  // of a blank panel.
  function openReadinessDetail(): void {
    setText(elements.readinessDetailFull, elements.readinessDetail.textContent || '当前没有更多检查信息');
    detail.open();
  }

  return {
    setReadiness,
    renderStartControls,
    renderReadinessMembership,
    closeReadinessDetail: detail.close,
    // Reports an area only while the card shows an error, unlike problemArea, which returns the
    // remembered one in every state.
    readinessProblem: (): ProblemArea | null => (shownState === 'error' ? readinessProblemArea : null),
    problemArea: () => readinessProblemArea,
    nextView: () => readinessNextView,
    // Only the memory is reset; the texts on the card stay until the next setReadiness.
    clearProblemArea(): void {
      readinessProblemArea = 'runtime';
    },
    listeners: [
      on(elements.readinessDetailButton, 'click', openReadinessDetail),
      on(elements.readinessDetailBack, 'click', detail.close),
      on(elements.quickStatus, 'click', () =>
        elements.readiness.scrollIntoView({ behavior: 'smooth', block: 'center' }),
      ),
    ],
  };
}

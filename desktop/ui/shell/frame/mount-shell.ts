// The frame: it holds the snapshot and the route, shows the screen that they choose, and runs the screens' actions.
import { isOnePhysicalMicrophone } from '../../account/devices/device-choice.ts';
import { membershipFeaturesVisible, paymentFeaturesVisible } from '../../account/payment/payment-features.ts';
import { closeAllDialogs, topDialogSignal } from '../../dom/dialog.ts';
import { whenEnded } from '../../dom/lifetime.ts';
import { shellTextElement } from '../../dom/shell-element.ts';
import { setAttributes } from '../../dom/update.ts';
import type { AlertId } from '../../messages/alerts.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import { userMessage } from '../../messages/user-message.ts';
import { openReportDialog } from '../screens/setup/report-dialog.ts';
import { openProblem, type ShellSnapshot } from '../snapshot/shell-snapshot.ts';
import { createAppearanceStore } from './appearance.ts';
import { createHeader } from './header.ts';
import { MainRegion } from './main-region.ts';
import { createNoticeArea, shownNotice } from './notice-area.ts';
import { chooseScreen, FIRST_PLACE, inSetup, renderKey, shownAccountKey } from './screen-choice.ts';
import { SCREENS } from './screen-table.ts';
import type { ShellRoute, ShellViewContext } from './screen.ts';
import type { ShellFacade } from './shell-facade.ts';

/** Returns the function that takes the shell down again. */
export function mountShell(root: HTMLElement, facade: ShellFacade, screens = SCREENS): () => void {
  const theme = createAppearanceStore();
  const runningKeys = new Set<string>();
  let snapshot = facade.getSnapshot();
  let place = FIRST_PLACE;
  let errorText = '';
  let renderedKey = '';
  let disposed = false;

  const context: ShellViewContext = {
    facade,
    theme,
    getSnapshot: () => snapshot,
    report,
    run,
    isRunning: (key) => runningKeys.has(key),
    attempt,
    go,
    highlight: (focusKey) => main.highlight(focusKey),
    finishSummary,
  };
  const header = createHeader(context, openHelp);
  const notices = createNoticeArea(openHelp, confirmAlert);
  const main = new MainRegion(render);

  function receive(next: ShellSnapshot): void {
    if (shownAccountKey(next) !== shownAccountKey(snapshot)) {
      place = FIRST_PLACE;
      errorText = '';
      closeAllDialogs();
      main.clear();
      renderedKey = '';
    }
    if (isOutdated(errorText, snapshot, next)) errorText = '';
    snapshot = next;
    if (next.phase === 'starting') place = { ...place, finishedSummaryId: '' };
    render();
  }

  function render(): void {
    if (disposed) return;
    markPaidFeatures();
    notices.draw(errorText, snapshot);
    header.draw(snapshot, place.route);
    const key = renderKey(snapshot, place);
    if (key !== renderedKey) {
      if (main.pressed) return;
      renderedKey = key;
      const name = chooseScreen(snapshot, place);
      const page = `${name} ${place.section} ${snapshot.onboarding.step}`;
      main.replace(page, () => screens[name](context, place.section));
    }
    main.screen?.update?.(snapshot);
  }

  function showError(text: string): void {
    errorText = text;
    notices.draw(errorText, snapshot);
  }

  function showFailure(error: unknown): void {
    showError(userMessage(error, SHELL_TEXT.failed));
  }

  function report(error: unknown): void {
    showFailure(error);
    const shown = errorText;
    // What failed in a dialog is of no interest once the seller has closed it.
    whenEnded(topDialogSignal(), () => errorText === shown && showError(''));
  }

  function attempt<Result>(action: () => Promise<Result>): Promise<Result> {
    showError('');
    return action();
  }

  async function run(key: string, action: () => Promise<unknown>): Promise<void> {
    if (disposed || runningKeys.has(key)) return;
    const accountId = snapshot.account.id;
    runningKeys.add(key);
    // Not just the screen's `update`: one that stays only for a press must not change under it.
    render();
    try {
      await attempt(action);
    } catch (error) {
      // One account's failure is not shown to the next.
      if (!disposed && snapshot.account.id === accountId) showFailure(error);
    } finally {
      runningKeys.delete(key);
      render();
    }
  }

  function go(route: ShellRoute, section?: string): void {
    place = { ...place, route, section: section ?? place.section };
    renderedKey = '';
    render();
    main.element.focus();
    if (route === 'settings' && section === 'routing') main.reveal('settings-routing');
  }

  function finishSummary(): void {
    place = { ...place, finishedSummaryId: snapshot.session.id };
    go('home');
  }

  function confirmAlert(id: AlertId): void {
    // The button that has the focus is about to go.
    main.element.focus();
    void run('alert', () => facade.confirmAlert(id));
  }

  function openHelp(): void {
    // Otherwise the help is part of the account screen.
    if (inSetup(snapshot, 'account')) return openReportDialog(facade);
    go('account');
    main.reveal('account-help');
  }

  root.classList.add('tf-shell');
  root.replaceChildren(skipLink(main.element), header.element, notices.element, main.element);
  // The facade delivers the first snapshot at once, which draws the first screen.
  const unsubscribe = facade.subscribe(receive);

  return () => {
    disposed = true;
    unsubscribe();
    closeAllDialogs();
    main.clear();
    theme.dispose();
    root.replaceChildren();
  };
}

/** Whether what is shown of the last failure may go, although the seller has done nothing since. */
function isOutdated(errorText: string, before: ShellSnapshot, next: ShellSnapshot): boolean {
  const notice = shownNotice(next);
  const newWarning = notice !== '' && notice !== shownNotice(before) && notice !== errorText;
  // In mid-sale the seller may press nothing for an hour, and an old failure would hide every warning until then.
  if (newWarning && next.phase === 'live') return true;
  // It told why the seller's own try to mend this has failed.
  if (openProblem(before) && !openProblem(next)) return true;
  return errorText === SESSION_REFUSALS.microphoneMissing && next.microphones.some(isOnePhysicalMicrophone);
}

function skipLink(target: HTMLElement): HTMLElement {
  const link = setAttributes(shellTextElement('a', SHELL_TEXT.home, 'tf-skip-link'), { href: `#${target.id}` });
  link.addEventListener('click', (event) => {
    // Following the link would change the page's address, and the host would then refuse the microphone.
    event.preventDefault();
    target.focus();
  });
  return link;
}

function markPaidFeatures(): void {
  setAttributes(document.body, {
    'data-payment-features': paymentFeaturesVisible() ? 'visible' : 'hidden',
    'data-membership-features': membershipFeaturesVisible() ? 'visible' : 'hidden',
  });
}

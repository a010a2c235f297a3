// How the last session went. It stays until the seller returns to the desk.
import { paymentFeaturesVisible } from '../../../account/payment/payment-features.ts';
import { setDisabled } from '../../../dom/busy.ts';
import { shellButton, type ButtonVariant } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes, setHidden, setText, setTextOrHide } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import type { ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import { showMark, stateMark } from '../../widgets/blocks.ts';
import { summaryView } from './summary-view.ts';

/**
 * The card shows the figures in this order. Each key names both a label in SHELL_TEXT and a text
 * in the result of summaryView, so a new figure needs both.
 */
const FIGURES = ['elapsed', 'recapSentences', 'recapRecoveries', 'recapReminders', 'spent', 'remaining'] as const;

/**
 * Builds the elements once; update then writes the texts and states that summaryView derives from
 * each snapshot into them.
 */
export function renderSummaryView({ facade, finishSummary, go, run }: ShellViewContext): Screen {
  const button = (key: string, label: string, onClick: () => void, variant?: ButtonVariant) =>
    withFocusKey(shellButton(label, onClick, variant), `summary-${key}`);
  const mark = setAttributes(stateMark('ready'), { 'aria-hidden': true });
  const heading = shellElement('h1');
  const reason = setAttributes(shellElement('p', 'tf-summary-reason'), { role: 'status' });
  const figures = FIGURES.map((key) => ({ key, ...createFigure(SHELL_TEXT[key]) }));
  const note = shellElement('p', 'tf-message');
  // The label is empty until update fills it in, which happens while the session is settling. A
  // click then asks for the same stop again.
  const retry = button('retry', '', () => void run('settlement', () => facade.stop()));
  const records = button('history', '查看翻译记录', () => go('history'));
  const finish = button('finish', SHELL_TEXT.restart, finishSummary, 'primary');
  const askForHelp = () => void run('session-feedback', () => facade.openHelp());
  const sea = shellElement(
    'div',
    'tf-sea',
    shellElement('dl', 'tf-card tf-summary-figures', ...figures.map((figure) => figure.element)),
    note,
    shellElement('div', 'tf-actions', retry, records, finish),
    button('feedback', '这场翻译有问题？告诉我们', askForHelp, 'text'),
  );
  const element = shellElement(
    'div',
    'tf-summary tf-horizon',
    shellElement('div', 'tf-sky', mark, heading, reason),
    sea,
  );

  function update(snapshot: ShellSnapshot): void {
    const view = summaryView(snapshot, paymentFeaturesVisible());
    setAttributes(element, { 'data-interrupted': view.interrupted });
    showMark(mark, view.interrupted ? 'alert' : 'ready');
    setText(heading, view.heading);
    setText(reason, view.reason);
    for (const { key, draw } of figures) draw(view[key]);
    setText(note, view.note);
    setTextOrHide(retry, view.retry);
    // The session can't be left while its settlement is DRAINING or RECONCILING; in those states
    // the retry button is the one on offer.
    setDisabled(finish, view.settling);
  }

  return { element, update };
}

/** A label over a value whose numbers are large. */
function createFigure(label: string): { element: HTMLElement; draw(text: string): void } {
  const value = shellElement('dd');
  const element = shellElement('div', '', shellTextElement('dt', label), value);
  return {
    element,
    draw(text) {
      // This comes before the early return: on a new figure an empty text equals the empty value,
      // and the figure would stay visible without one.
      setHidden(element, !text);
      // The pieces below join up to the same text again, so textContent can be compared with it
      // and an unchanged figure keeps its nodes.
      if (value.textContent === text) return;
      const pieces = text.split(/(\d[\d,.]*)/);
      // Splitting by a pattern with one group puts the matches at the odd indexes. "862 句" gives
      // "", "862" and " 句", so 862 becomes bold, and a text that begins with a digit needs no
      // special case.
      value.replaceChildren(...pieces.map((piece, index) => (index % 2 === 1 ? shellTextElement('b', piece) : piece)));
    },
  };
}

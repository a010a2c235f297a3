// The parts of the live screen that keep elements of their own: status lines, captions and the billing block.
import { shellButton } from '../../../dom/controls.ts';
import { shellIcon, type IconName } from '../../../dom/icons.ts';
import { createKeyedList, setChildren, type Row } from '../../../dom/keyed-list.ts';
import { shellElement } from '../../../dom/shell-element.ts';
import { setForeignText } from '../../../dom/text-script.ts';
import { setAttributes, setHidden, setText, setTextOrHide } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { ShellViewContext } from '../../frame/screen.ts';
import type { ShellCaption, ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import { shellEmptyState } from '../../widgets/blocks.ts';
import { formatYuan } from '../../widgets/formatters.ts';
import { liveWalletStatusText } from './live-view.ts';

const CAPTIONS_SHOWN = 3;

/**
 * A status line with an icon for some of its states. It is hidden while it has no state. A screen reader tells each new state
 * but the `quiet` ones, and no number that counts on: it would speak all evening, over the voice that the seller listens to.
 */
export function createStatusLine<State extends string>(
  className: string,
  icons: Record<State, IconName | null>,
  quiet: readonly NoInfer<State>[] = [],
) {
  const label = shellElement('span');
  const element = setAttributes(shellElement('p', className, label), { role: 'status' });
  return {
    element,
    draw(state: State | null, text: string): void {
      const isNew = state !== null && state !== element.dataset.state;
      if (text !== label.textContent)
        setAttributes(element, { 'aria-live': isNew && !quiet.includes(state) ? 'polite' : 'off' });
      if (isNew) {
        const icon = icons[state];
        setChildren(element, icon ? [shellIcon(icon), label] : [label]);
      }
      setAttributes(element, { 'data-state': state });
      setText(label, text);
      setHidden(element, !state);
    },
  };
}

type ShownCaption = ShellCaption & { readonly current: boolean };

export function createCaptionArea() {
  const element = setAttributes(shellElement('section', 'tf-captions'), { 'aria-label': SHELL_TEXT.translation });
  const list = createKeyedList(element, {
    keyOf: ({ id }: ShownCaption) => id,
    createRow: createCaptionRow,
    placeholder: shellEmptyState('mic', SHELL_TEXT.waitingCaption, SHELL_TEXT.waitingCaptionNote),
  });
  return {
    element,
    draw(captions: readonly ShellCaption[]): void {
      list.draw(
        captions.slice(-CAPTIONS_SHOWN).map((caption) => ({ ...caption, current: caption === captions.at(-1) })),
      );
    },
  };
}

function createCaptionRow(): Row<ShownCaption> {
  const source = shellElement('p', 'tf-caption-source');
  const translation = shellElement('p', 'tf-caption-translation');
  const element = shellElement('div', 'tf-caption', source, translation);
  return {
    element,
    update(caption) {
      setForeignText(source, caption.source);
      setForeignText(translation, caption.translation);
      element.classList.toggle('is-current', caption.current);
    },
  };
}

export function createBillingBlock({ facade, run }: ShellViewContext) {
  const spent = shellElement('p');
  const wallet = shellElement('p');
  const reminder = setAttributes(shellElement('p', 'tf-live-reminder'), { role: 'status' });
  const topup = shellButton('去充值', () => void run('topup', () => facade.openTopup()));
  return {
    element: shellElement('div', 'tf-live-billing', spent, wallet, reminder, topup),
    draw({ session, liveWallet, walletReminder }: ShellSnapshot): void {
      setTextOrHide(
        spent,
        Number.isFinite(session.costYuan) ? `${SHELL_TEXT.spent} ${formatYuan(session.costYuan)}` : '',
      );
      setTextOrHide(wallet, liveWallet ? liveWalletStatusText(liveWallet) : '');
      // The line before it counts the minutes down. These would still stand there when one is left.
      setText(reminder, walletReminder?.replace(/^余额约还能播 \d+ 分钟，/, '') ?? '');
      for (const element of [reminder, topup]) setHidden(element, !liveWallet);
    },
  };
}

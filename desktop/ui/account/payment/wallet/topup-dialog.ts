// The short way to more balance, also in the middle of a live session.
import { playableText, type PriceItem } from '../../../../src/shared/membership/bean-pricing.ts';
import type { Wallet } from '../../../../src/shared/membership/membership-money-types.ts';
import { shellButton, shellField, shellInput } from '../../../dom/controls.ts';
import { openDialog, type OpenDialog } from '../../../dom/dialog.ts';
import { shellElement } from '../../../dom/shell-element.ts';
import { setAttributes, setText, setValue } from '../../../dom/update.ts';
import { microOfYuan, yuanDigits } from '../amounts.ts';
import { formatBeans } from '../bean-format.ts';
import type { QrOptions } from '../order/payment-code.ts';
import { createTopupCheckout } from './topup-checkout.ts';
import type { WalletHost } from './wallet-host.ts';

interface TopupDialogOptions {
  readonly root: HTMLElement;
  readonly host: WalletHost;
  readonly qr: QrOptions;
  priceItems(): readonly PriceItem[] | null;
  paid(wallet: Wallet, orderId: string): void;
  /** The seller has closed it, and may have paid a moment before. */
  dismissed(): void;
}

function createAmountFields(priceItems: TopupDialogOptions['priceItems']) {
  const input = setAttributes(shellInput(), { inputmode: 'decimal', autocomplete: 'off' });
  const packages = setAttributes(shellElement('div', 'topup-packages'), { role: 'group', 'aria-label': '常用金额' });
  const worth = shellElement('p', 'tf-message success');
  const amountMicro = () => microOfYuan(input.value, 2);

  function draw(): void {
    const micro = amountMicro();
    const parts = micro ? [`到账 ${formatBeans(micro)}`, playableText(micro, priceItems() ?? [])] : [];
    setText(worth, parts.filter(Boolean).join('，'));
    for (const button of packages.querySelectorAll('button'))
      setAttributes(button, { 'aria-pressed': button.value === String(micro) });
  }

  function choose(micro: number): void {
    setValue(input, yuanDigits(micro));
    draw();
  }

  function offer({ packages: offered }: Wallet): void {
    const buttons = offered.map(({ label, amountMicro: micro }) =>
      setAttributes(
        shellButton(label, () => choose(micro)),
        { value: micro },
      ),
    );
    packages.replaceChildren(...buttons);
    if (offered[0] && !input.value) choose(offered[0].amountMicro);
    else draw();
  }

  input.addEventListener('input', draw);
  const typed = shellElement('div', 'topup-amount', shellField('充值金额（元）', input), worth);
  return { amountFields: [packages, typed], amountMicro, walletRead: offer };
}

export function createSimpleTopupDialog({ root, host, qr, priceItems, paid, dismissed }: TopupDialogOptions) {
  let accountId: string | null = null;
  let dialog: OpenDialog | null = null;

  /** Closes it without `dismissed`. */
  function close(): void {
    const closing = dialog;
    dialog = null;
    closing?.close();
  }

  function onClose(): void {
    if (dialog) dismissed();
    dialog = null;
  }

  function finish(wallet: Wallet, orderId: string): void {
    close();
    paid(wallet, orderId);
  }

  return {
    open(): void {
      if (dialog || accountId === null) return;
      const content = shellElement('div', 'tf-dialog-content');
      dialog = openDialog('充值', content, { parent: root, onClose });
      const { signal } = dialog;
      const checkout = createTopupCheckout({ host, signal, qr, paid: finish, ...createAmountFields(priceItems) });
      content.append(checkout.element);
      void checkout.load();
    },

    setAccount(id: string | null): void {
      accountId = id;
      close();
    },

    destroy: close,
  };
}

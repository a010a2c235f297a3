// The short way to more balance, also in the middle of a live session.
import type { PriceItem } from '../../../../src/shared/membership/bean-pricing.ts';
import type { Wallet } from '../../../../src/shared/membership/membership-money-types.ts';
import { shellButton, shellField, shellInput } from '../../../dom/controls.ts';
import { openDialog, type OpenDialog } from '../../../dom/dialog.ts';
import { runAfter } from '../../../dom/lifetime.ts';
import { shellElement } from '../../../dom/shell-element.ts';
import { setAttributes, setText, setValue } from '../../../dom/update.ts';
import { amountRule, microOfYuan, yuanDigits } from '../amounts.ts';
import { MoneyRefusal } from '../money-action.ts';
import type { QrOptions } from '../order/payment-code.ts';
import { POLL_MS } from '../polling.ts';
import { createTopupCheckout, type TopupGoods, type TopupShop } from './topup-checkout.ts';
import { worthText } from './wallet-view.ts';

/**
 * Runs a dialog that tops up by an offered package or a typed amount. `open` needs an account from
 * `setAccount`; it builds the amount fields, gives them to a checkout and loads the wallet. The
 * wallet travels from the checkout to the fields, which redraw, and from there to the caller's
 * `walletRead`. The variable `dialog` is the shared state: it bars a second dialog, and it tells a
 * close by the program from one by the user.
 */
interface TopupDialogOptions {
  readonly root: HTMLElement;
  readonly shop: TopupShop;
  readonly qr: QrOptions;
  priceItems(): readonly PriceItem[] | null;
  walletRead(wallet: Wallet): void;
  /** The seller has closed it, and may have paid a moment before. */
  dismissed(): void;
}

function createAmountFields({ priceItems, walletRead }: TopupDialogOptions): TopupGoods {
  const input = setAttributes(shellInput(), { inputmode: 'decimal', autocomplete: 'off' });
  const packages = setAttributes(shellElement('div', 'topup-packages'), { role: 'group', 'aria-label': '常用金额' });
  const worth = shellElement('p', 'tf-message success');
  // Zero until the first wallet arrives, so a debt is not yet taken off the worth shown.
  let balanceMicro = 0;

  function draw(): void {
    // Null while the text is no valid amount. The worth is then blank, and no package button
    // matches, so none appears pressed.
    const micro = microOfYuan(input.value, 2);
    setText(worth, micro ? worthText(micro, balanceMicro, priceItems() ?? []) : '');
    for (const button of packages.querySelectorAll('button'))
      setAttributes(button, { 'aria-pressed': button.value === String(micro) });
  }

  function choose(micro: number): void {
    // Setting a value by script fires no input event, hence the explicit `draw`.
    setValue(input, yuanDigits(micro));
    draw();
  }

  function offer(wallet: Wallet): void {
    const { packages: offered } = wallet;
    balanceMicro = wallet.availableMicro;
    const buttons = offered.map(({ label, amountMicro: micro }) =>
      setAttributes(
        shellButton(label, () => choose(micro)),
        { value: micro },
      ),
    );
    // `draw` has to follow this, because the new buttons carry no pressed state yet.
    packages.replaceChildren(...buttons);
    // Picks the first package only for an empty field, so a repeated read does not overwrite what
    // was typed.
    if (offered[0] && !input.value) choose(offered[0].amountMicro);
    else draw();
    walletRead(wallet);
  }

  function amountMicro(): number {
    const micro = microOfYuan(input.value, 2);
    // Thrown when the order is placed, so the rule for two decimals is told then and not during
    // typing.
    if (micro === null) throw new MoneyRefusal(amountRule(2));
    return micro;
  }

  input.addEventListener('input', draw);
  const typed = shellElement('div', 'topup-amount', shellField('充值金额（元）', input), worth);
  return { amountFields: [packages, typed], amountMicro, walletRead: offer };
}

export function createSimpleTopupDialog(options: TopupDialogOptions) {
  let accountId: string | null = null;
  let dialog: OpenDialog | null = null;

  /** Closes it without `dismissed`. */
  function close(): void {
    // The variable is emptied before the dialog closes, so that `onClose` finds null and does not
    // report a dismissal.
    const closing = dialog;
    dialog = null;
    closing?.close();
  }

  function onClose(): void {
    // Still set here means that the closing did not come through `close`.
    if (dialog) options.dismissed();
    dialog = null;
  }

  return {
    close,
    /** The one that is open now. */
    current: () => dialog,

    open(): void {
      if (dialog || accountId === null) return;
      const content = shellElement('div', 'tf-dialog-content');
      dialog = openDialog('充值', content, { parent: options.root, onClose });
      const { signal } = dialog;
      // `load` has no result to tell success by, so the arrival of a wallet is the sign.
      let isRead = false;
      const walletRead = (wallet: Wallet): void => {
        isRead = true;
        options.walletRead(wallet);
      };
      // The wrapper must come after the spread to replace the caller's `walletRead`; otherwise
      // `isRead` would stay false and the loading would repeat for as long as the dialog is open.
      const fields = createAmountFields({ ...options, walletRead });
      const checkout = createTopupCheckout(options.shop, options.qr, signal, fields);
      content.append(checkout.element);
      /** Tries until it succeeds: the dialog has no button for that, and the sale may have minutes left. */
      async function load(): Promise<void> {
        await checkout.load();
        // The dialog's signal goes along, so that no further try outlives the dialog.
        if (!isRead) runAfter(POLL_MS, () => void load(), { signal });
      }
      void load();
    },

    setAccount(id: string | null): void {
      // Closes in any case, since an open checkout belongs to the account before. With null,
      // `open` does nothing from now on.
      accountId = id;
      close();
    },
  };
}

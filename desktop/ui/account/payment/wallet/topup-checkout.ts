// The checkout of one top-up. The panel and the dialog each make one whenever they are shown.
import type { TopupOrder, Wallet } from '../../../../src/shared/membership/membership-money-types.ts';
import { attachListeners } from '../../../dom/listeners.ts';
import { markLifetime } from '../../panel-action.ts';
import { formatBeans } from '../bean-format.ts';
import { createCheckout } from '../order/checkout.ts';
import type { OrderKind } from '../order/order-card.ts';
import type { QrOptions } from '../order/payment-code.ts';
import { buildCheckoutParts } from './checkout-parts.ts';
import { askWallet, type WalletHost } from './wallet-host.ts';

export interface TopupGoods {
  readonly amountFields: readonly HTMLElement[];
  /** Fails with a `MoneyRefusal` while the fields hold no valid amount. */
  amountMicro(): number;
  /** Draws what may be chosen. */
  walletRead(wallet: Wallet): void;
}

export interface TopupShop {
  readonly host: WalletHost;
  readonly kind: OrderKind<TopupOrder>;
}

export function createTopupCheckout({ host, kind }: TopupShop, qr: QrOptions, signal: AbortSignal, goods: TopupGoods) {
  const parts = buildCheckoutParts(goods.amountFields);
  const checkout = createCheckout<TopupOrder>({
    parts,
    kind,
    qr,
    signal,
    mark: () => markLifetime(signal),
    closedText: '充值暂未开放，如需帮助请联系客服。',
    unreadText: '余额暂时无法读取，请稍后重试。',

    async readOffer(fresh) {
      const wallet = await fresh(askWallet(host, 'wallet'));
      goods.walletRead(wallet);
      return { agreementVersion: wallet.agreement?.version ?? '', paymentProviders: wallet.paymentProviders };
    },

    chosenGoods() {
      const amountMicro = goods.amountMicro();
      return {
        order: (terms) => askWallet(host, 'createOrder', { amountMicro, ...terms }),
        // The order tells what is credited, which may hold a bonus.
        objectionTo: ({ amountMicro: credited }) =>
          credited < amountMicro
            ? `这笔充值到账 ${formatBeans(credited)}，少于下单时的 ${formatBeans(amountMicro)}`
            : '',
      };
    },
  });
  const { opens, listeners } = checkout;
  const texts = [opens(parts.terms, host.openMembershipTerms), opens(parts.pricing, host.openPricing)];
  attachListeners([...listeners, ...texts], reportError, signal);
  return { element: parts.element, show: checkout.show, load: checkout.load };
}

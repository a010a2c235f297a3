// Applying for the refund of a membership order: first what would be paid back, then the application.
import type { HostBridge } from '../../../../src/shared/bridge/bridge-sides.ts';
import { Generation } from '../../../../src/shared/generation.ts';
import type {
  Order,
  Refund,
  RefundOutcome,
  RefundPreview,
} from '../../../../src/shared/membership/membership-money-types.ts';
import { setDisabled } from '../../../dom/busy.ts';
import { on } from '../../../dom/listeners.ts';
import { setHidden, setOptions, setText } from '../../../dom/update.ts';
import { writeMessage } from '../../../state/message-line.ts';
import { askOrFind } from '../../ask-or-find.ts';
import { createMarkupDialog } from '../../markup-dialog.ts';
import { markAccount, runPanelAction } from '../../panel-action.ts';
import { fenText } from '../amounts.ts';
import { MoneyRefusal, runMoneyAction } from '../money-action.ts';
import type { MoneyPorts } from '../money-ports.ts';
import { orderTitle, refundStands } from './purchase-view.ts';

const REASONS = [
  { id: 'NOT_NEEDED', label: '不再需要' },
  { id: 'SERVICE_PROBLEM', label: '服务有问题' },
  { id: 'OTHER', label: '其他原因' },
];

const QUOTE_CHANGED = '预计退款已变化，请核对新的金额并重新勾选确认说明。';
const ORDER_CHANGED = '订单已变化，请更新订单记录后重试。';

interface OrderHistory {
  offersRefund(orderId: string): boolean;
  submitted(outcome: RefundOutcome): Promise<void>;
}

/** Looks in the service's list for a refund whose answer was lost. */
export function findRefund(host: Pick<HostBridge, 'listMembershipRefunds'>, isWanted: (refund: Refund) => boolean) {
  return async (): Promise<RefundOutcome | undefined> => {
    const refund = (await host.listMembershipRefunds()).find(isWanted);
    return refund && { refund, state: null, statusRefreshRequired: true };
  };
}

export function createRefundDialog({ host, elements, state }: MoneyPorts, history: OrderHistory) {
  const { membershipRefundReason: reason, membershipRefundConfirmation: confirmation } = elements;
  const { membershipRefundPreview: preview, membershipRefundSubmit: submit, membershipRefundMessage: line } = elements;
  const quotes = new Generation();
  let refundOrderId = '';
  let refundQuote: RefundPreview | null = null;
  const dialog = createMarkupDialog(
    elements.membershipRefundDialog,
    elements.membershipDialogCloseButtons,
    forgetQuote,
  );

  const request = () => ({ orderId: refundOrderId, reasonCode: reason.value });

  function draw(): void {
    setHidden(elements.membershipRefundQuote, !refundQuote);
    setText(elements.membershipRefundUsedDays, refundQuote ? `${refundQuote.usedDays} 天` : '');
    setText(elements.membershipRefundAmount, refundQuote ? fenText(refundQuote.amountFen) : '');
    setDisabled(confirmation, !refundQuote);
    setDisabled(submit, !refundQuote || !confirmation.checked);
  }

  function forgetQuote(): void {
    quotes.advance();
    refundQuote = null;
    confirmation.checked = false;
    writeMessage(line, '');
    draw();
  }

  async function previewRefund(): Promise<void> {
    forgetQuote();
    if (!history.offersRefund(refundOrderId)) return writeMessage(line, ORDER_CHANGED, 'error');
    const action = { mark: quotes.mark(), line, controls: preview, failureText: '预计退款计算失败。' };
    return runPanelAction(action, async (fresh) => {
      refundQuote = await fresh(host.previewMembershipRefund(request()));
      draw();
    });
  }

  async function submitRefund(): Promise<void> {
    if (!history.offersRefund(refundOrderId)) return writeMessage(line, ORDER_CHANGED, 'error');
    if (!refundQuote || !confirmation.checked)
      return writeMessage(line, '请先重新计算预计退款并勾选确认说明。', 'error');
    const [mark, account] = [dialog.mark(), markAccount(state.account)];
    const [wanted, previewed] = [request(), refundQuote.amountFen];
    const stands = (refund: Refund) => refund.orderId === wanted.orderId && refundStands(refund);
    await runMoneyAction(
      { mark, line, controls: [submit, preview, reason, confirmation], failureText: '退款申请提交失败。' },
      async (fresh) => {
        const outcome = await askOrFind(
          async () => {
            // Each day that the membership is used lowers it.
            const quote = await fresh(host.previewMembershipRefund(wanted));
            if (quote.amountFen === previewed) return host.submitMembershipRefund(wanted);
            refundQuote = quote;
            confirmation.checked = false;
            draw();
            throw new MoneyRefusal(QUOTE_CHANGED);
          },
          findRefund(host, stands),
        );
        if (mark.isCurrent()) dialog.close();
        // The refund stands even if the dialog was closed meanwhile.
        if (account.isCurrent()) await history.submitted(outcome);
      },
    );
  }

  return {
    close: dialog.close,
    open(order: Order): void {
      dialog.open();
      refundOrderId = order.id;
      setText(elements.membershipRefundOrderLabel, orderTitle(order));
      setOptions(reason, REASONS, 'NOT_NEEDED');
    },
    listeners: [
      ...dialog.listeners,
      on(reason, 'change', forgetQuote),
      on(confirmation, 'change', draw),
      on(preview, 'click', previewRefund),
      on(elements.membershipRefundForm, 'submit', submitRefund),
    ],
  };
}

// The refund of a paid top-up: an amount, what the service would pay back for it, then the request.
import { Generation } from '../../../../src/shared/generation.ts';
import type {
  Refund,
  TopupOrder,
  WalletRefundRequest,
} from '../../../../src/shared/membership/membership-money-types.ts';
import { setDisabled } from '../../../dom/busy.ts';
import { shellButton, shellField, shellInput } from '../../../dom/controls.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes, setText } from '../../../dom/update.ts';
import { openNoticeDialog } from '../../compliance/notice-dialog.ts';
import { amountRule, fenText, microOfYuan, yuanDigits } from '../amounts.ts';
import { formatBeansPrecise } from '../bean-format.ts';
import { MoneyRefusal, runMoneyAction } from '../money-action.ts';
import { askWallet, type WalletHost } from './wallet-host.ts';
import { topupTitle } from './wallet-view.ts';

/**
 * Opens a dialog that refunds a top-up in two steps: a preview asks the service for a quote, and
 * the submission sends the very request that was quoted. `previewed` holds that request and joins
 * the steps; submitting is possible only while it is set. Any edit of the amount discards it, so a
 * new preview is needed. The outcome goes to the caller through `requested`.
 */
interface RefundOptions {
  readonly host: WalletHost;
  readonly signal: AbortSignal;
  readonly order: TopupOrder;
  readonly availableMicro: number;
  /** After every request: without an answer (null) it may still have been carried out. */
  requested(refund: Refund | null): void;
}

export function openTopupRefundDialog({ host, signal, order, availableMicro, requested }: RefundOptions): void {
  const { amountMicro: paidMicro, refundedMicro } = order;
  // Suggests the unrefunded rest, capped by the balance and never below zero. With 100 paid, 30
  // refunded and 50 available it is min(70, 50) = 50; with a balance of -5 it is 0.
  const amount = shellInput('', yuanDigits(Math.max(0, Math.min(paidMicro - refundedMicro, availableMicro))));
  const preview = shellButton('计算预计退款', () => void previewRefund());
  const submit = shellButton('提交退款申请', () => void submitRefund(), 'primary', true);
  const quote = setAttributes(shellElement('p', 'refund-quote'), { role: 'status' });
  const dialog = openNoticeDialog('充值退款', { signal, dismiss: '取消', action: submit });
  const { line } = dialog;
  const quotes = new Generation();
  let previewed: WalletRefundRequest | null = null;

  function forgetQuote(): void {
    // Outdates the mark of a preview still under way, so that its late answer cannot enable the
    // submission for an amount since changed.
    quotes.advance();
    previewed = null;
    setText(quote, '');
    setDisabled(submit, true);
  }

  function previewRefund(): Promise<void> {
    // Must come before `quotes.mark()`, or this preview would outdate itself.
    forgetQuote();
    return runMoneyAction(
      { mark: quotes.mark(), line, controls: preview, failureText: '预计退款计算失败。' },
      async (fresh) => {
        // Six decimals here, where the top-up dialog takes two.
        const amountMicro = microOfYuan(amount.value, 6);
        if (amountMicro === null) throw new MoneyRefusal(amountRule(6));
        const request = { orderId: order.id, amountMicro };
        const answer = await fresh(askWallet(host, 'previewRefund', request));
        // Stored only once the answer is there, so a failed preview leaves nothing to submit.
        previewed = request;
        setText(
          quote,
          `预计原路退回 ${fenText(answer.amountFen)}，余额减少 ${formatBeansPrecise(answer.amountMicro)}。`,
        );
        setDisabled(submit, false);
      },
    );
  }

  async function submitRefund(): Promise<void> {
    const request = previewed;
    if (!request) return;
    // The mark is the dialog's and not that of `quotes`, so `forgetQuote` below does not outdate
    // this action before its error is shown. The amount is locked meanwhile, as an edit would
    // discard the quote.
    const action = { mark: dialog.mark, line, controls: [submit, preview, amount], failureText: '退款申请提交失败。' };
    await runMoneyAction(action, async () => {
      try {
        // Not wrapped in `fresh`, unlike the preview: the caller must hear of the refund even if
        // the dialog is gone by then.
        requested(await askWallet(host, 'requestRefund', { ...request, refundedMicro }));
        dialog.close();
      } catch (error) {
        // Without an answer, the quote stays: the same refund can be asked for again, and is paid once.
        if (error instanceof MoneyRefusal) forgetQuote();
        else requested(null);
        // Passed on so that `runMoneyAction` can report it in the dialog's line.
        throw error;
      }
    });
  }

  amount.addEventListener('input', forgetQuote);
  const row = shellElement('div', 'money-field-row', shellField('退款金额（元）', amount), preview);
  dialog.content.append(shellTextElement('p', `${topupTitle(order)}，只能退还尚未使用的余额。`), row, quote);
}

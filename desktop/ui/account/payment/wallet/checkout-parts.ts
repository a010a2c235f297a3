// The elements of a top-up: the order, and the form.
import { DOCUMENT_NAMES } from '../../../../src/shared/host/agreements.ts';
import { shellButton, shellField, statusLine } from '../../../dom/controls.ts';
import { shellElement } from '../../../dom/shell-element.ts';
import { setAttributes } from '../../../dom/update.ts';
import type { OrderCardParts } from '../order/order-card.ts';

/**
 * Builds the elements of one top-up checkout and returns those that need data or a click handler.
 * `buildCheckoutParts` makes a single status line and shares it: it stands below the form and is
 * also the `line` of the order parts, so both report in one place. The buttons get null for a
 * handler here, because `createTopupCheckout` attaches the listeners afterwards, bound to its
 * signal.
 */
const actions = (...buttons: HTMLElement[]) => shellElement('div', 'tf-actions', ...buttons);

function orderParts(line: HTMLElement): OrderCardParts {
  const title = shellElement('h3');
  const status = shellElement('span', 'tf-tag');
  const code = Object.assign(shellElement('img'), { alt: '付款二维码' });
  const advice = statusLine();
  const countdown = shellElement('small', 'tf-muted');
  const pay = shellButton('打开付款页面', null, 'primary');
  const refresh = shellButton('查询付款结果', null);
  const startOver = shellButton('重新选择金额', null, 'text');
  const buttons = actions(pay, refresh);
  const card = shellElement('div', 'order-card', actions(title, status), code, advice, countdown, buttons, startOver);
  // `line` is handed on but not put into the card; the caller places it.
  return { card, title, status, code, advice, countdown, pay, refresh, startOver, line };
}

export function buildCheckoutParts(amountFields: readonly HTMLElement[]) {
  const line = statusLine();
  const provider = shellElement('select');
  const accepted = Object.assign(shellElement('input'), { type: 'checkbox' });
  const terms = shellButton('查看协议', null, 'text');
  const pricing = shellButton('资费标准', null, 'text');
  // The type makes Enter in a field submit the form too, not just a click.
  const submit = Object.assign(shellButton('去付款', null, 'primary'), { type: 'submit' });
  const agreement = shellElement('label', 'tf-check', accepted, `我已阅读并同意《${DOCUMENT_NAMES.membership}》`);
  const form = shellElement(
    'form',
    'account-form',
    ...amountFields,
    shellField('支付方式', provider),
    shellElement('div', 'checkout-terms', agreement, actions(terms, pricing)),
    submit,
  );
  const order = orderParts(line);
  // `novalidate` keeps the browser's own field checks from holding back the submit event.
  const element = shellElement(
    'div',
    'account-form checkout',
    order.card,
    setAttributes(form, { novalidate: '' }),
    line,
  );
  return { element, form, provider, accepted, terms, pricing, submit, order };
}

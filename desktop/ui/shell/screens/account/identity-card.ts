// Who is signed in, the state of the membership, and the way out.
import { formatBeans } from '../../../account/payment/bean-format.ts';
import { membershipFeaturesVisible, paymentFeaturesVisible } from '../../../account/payment/payment-features.ts';
import { setDisabled } from '../../../dom/busy.ts';
import { shellButton } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellIcon } from '../../../dom/icons.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes, setText } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import type { ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import { actionButton } from '../../widgets/action-button.ts';
import { openConfirmDialog } from '../../widgets/action-dialogs.ts';
import { MEMBERSHIP_STATUS_LABELS, shellMembershipStatusLabel } from '../../widgets/formatters.ts';
import { createProblemLine } from '../../widgets/problem-line.ts';
import { balanceHint, expiryText } from './account-view.ts';

/**
 * Building and updating are separate. Which parts the card has is decided once, from the snapshot
 * at the time of the build: a membership end or a public beta that changes later needs a new card.
 * The name, status, expiry, balance and hint are empty until update has run, so update has to be
 * called with a snapshot before the card says anything.
 */
export function renderIdentityCard(context: ShellViewContext): Screen {
  const { facade } = context;
  const { account, publicBetaEnabled } = context.getSnapshot();
  const name = shellElement('p', 'tf-account-name tf-ellipsis');
  const status = shellElement('p', 'tf-tag');
  const expiry = shellElement('p', 'tf-muted');
  const balance = shellElement('strong');
  const hint = shellElement('small', 'tf-muted');
  const logout = withFocusKey(
    shellButton(SHELL_TEXT.logout, () => askToSignOut(context), 'danger'),
    'logout',
  );

  const moreNote = paymentFeaturesVisible() ? SHELL_TEXT.accountMoreMoneyNote : SHELL_TEXT.accountMoreNote;
  // The link to past memberships needs both the membership features and a known end date. Without
  // a date there is no link, even if the expiry line is there and says that the date is still to
  // be checked.
  const standing = shellElement(
    'div',
    'tf-actions',
    status,
    membershipFeaturesVisible() && expiry,
    membershipFeaturesVisible() &&
      account.membershipEndsAt &&
      actionButton(context, '历史会员与解约管理', 'auto-renew', facade.manageAutoRenew, 'text'),
    publicBetaEnabled && shellTextElement('p', '公测期间免费使用', 'tf-muted'),
  );
  const problem = createProblemLine(context, 'account');
  const element = shellElement(
    'section',
    'tf-card tf-identity',
    shellElement('span', 'tf-icon-tile', shellIcon('user')),
    shellElement('div', 'tf-identity-text', shellTextElement('h2', '账号'), name, standing),
    paymentFeaturesVisible() && walletBlock(context, balance, hint),
    shellElement(
      'div',
      'tf-account-more',
      actionButton(context, SHELL_TEXT.moreAccount, 'account', facade.openMoreAccount, 'text'),
      shellTextElement('small', moreNote, 'tf-muted'),
    ),
    logout,
    problem.element,
  );

  // Writes into the elements that the build made, and replaces none of them. The expiry, balance
  // and hint are written even when the build left them out, which then has no effect on the page.
  function update(snapshot: ShellSnapshot): void {
    const statusLabel = shellMembershipStatusLabel(snapshot.account.status);
    setText(name, snapshot.account.label || SHELL_TEXT.loginRequired);
    // The title holds the full label, which the name may cut off. It stays empty when nobody is
    // signed in, although the visible text then asks for a login.
    setAttributes(name, { title: snapshot.account.label });
    setText(status, statusLabel);
    // The colours follow the label and not the raw status, so statuses that share a label also
    // share a colour. The second argument sets or removes the class: going from active to expired
    // takes the good colour away, and any other label has neither.
    status.classList.toggle('tf-tag--good', statusLabel === MEMBERSHIP_STATUS_LABELS.ACTIVE);
    status.classList.toggle('tf-tag--warning', statusLabel === MEMBERSHIP_STATUS_LABELS.EXPIRED);
    setText(expiry, `${SHELL_TEXT.membership}：${expiryText(snapshot.account)}`);
    setText(balance, formatBeans(snapshot.balance.micro));
    setText(hint, balanceHint(snapshot));
    // Signing out is blocked for as long as the snapshot is locked, and becomes possible again
    // with the first snapshot that is not.
    setDisabled(logout, snapshot.locked);
    problem.update(snapshot);
  }

  return { element, update };
}

/**
 * The balance and hint elements are made by the caller, whose update keeps writing to them; this
 * only places them. During a public beta the figures are left out while the three buttons stay, so
 * a seller can still top up and look at consumption and prices.
 */
function walletBlock(context: ShellViewContext, balance: HTMLElement, hint: HTMLElement): HTMLElement {
  const { facade } = context;
  const figures = shellElement(
    'div',
    'tf-identity-text',
    shellTextElement('h3', SHELL_TEXT.platformBalance),
    balance,
    hint,
    shellTextElement('small', SHELL_TEXT.platformWalletNote, 'tf-muted'),
  );
  return shellElement(
    'div',
    'tf-actions tf-account-wallet',
    !context.getSnapshot().publicBetaEnabled && figures,
    actionButton(context, SHELL_TEXT.topup, 'topup', facade.openTopup, 'primary'),
    actionButton(context, SHELL_TEXT.consumption, 'consumption', facade.openConsumption),
    actionButton(context, '资费标准', 'pricing', facade.openPricing),
  );
}

/**
 * A press only opens the dialog. The logout itself is the action of that dialog, and the way home
 * is taken when it is done; a failure goes to report instead.
 */
function askToSignOut({ facade, go, report }: ShellViewContext): void {
  openConfirmDialog({
    title: SHELL_TEXT.logoutConfirm,
    confirmLabel: SHELL_TEXT.logout,
    action: facade.logout,
    onDone: () => go('home'),
    onError: report,
  });
}

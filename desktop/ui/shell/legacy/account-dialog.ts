// Lends the workbench's account area to a dialog of the shell, and gives it back when that closes.
import { openDialog } from '../../dom/dialog.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { setAttributes } from '../../dom/update.ts';
import { paymentsUiEnabled } from '../../state/payment-flags.ts';
import type { ShellPorts } from '../shell-ports.ts';

type Ports = Pick<ShellPorts, 'elements' | 'state' | 'account'>;

const TITLES = { account: '账号与服务', consumption: '余额与消费记录', help: '联系客服' };
type AccountView = keyof typeof TITLES;

/**
 * The order matters: while payments are hidden, the consumption view ends silently, even for
 * someone signed out. The other views go through the sign-in check before anything on the page is
 * changed.
 */
export function openAccountArea(ports: Ports, view: AccountView): void {
  if (view === 'consumption' && !paymentsUiEnabled()) return;
  ports.state.account.requireSignedIn();
  ports.account.showPaymentView('more');
  openAccountDialog(ports, view);
}

function openAccountDialog({ elements, account }: Ports, view: AccountView): void {
  // A second request leaves the open dialog as it is. A dialog that was just closed no longer
  // matches `[open]`, even if its close event is still to come.
  if (document.querySelector('dialog.shell-legacy-dialog[open]')) return;
  const section = elements.paymentSecondary;
  // Marks the section's place in the page while the dialog holds it.
  const placeholder = new Comment();
  const areas = Object.entries({
    account: elements.membershipAccountPanel,
    'self-service': elements.membershipSelfService,
    wallet: elements.hostedWalletPanel,
  });

  function giveBack(): void {
    placeholder.replaceWith(section);
    // A section reads its content when it opens, so the next dialog shows a report sent since, and the replies to it.
    for (const details of section.querySelectorAll('details')) details.open = false;
    for (const [, element] of areas) setAttributes(element, { 'data-account-area': null });
    account.showPaymentView('home');
  }

  // Must come before the section is moved into `content`, or its old place would be lost.
  section.before(placeholder);
  for (const [area, element] of areas) setAttributes(element, { 'data-account-area': area });
  // Sets every part, so that only the help view starts with the tickets unfolded.
  for (const details of section.querySelectorAll('details'))
    details.open = view === 'help' && details === elements.membershipTicketDetails;
  const content = shellElement('div', 'tf-dialog-content', section);
  const { element } = openDialog(TITLES[view], content, { sheet: true, onClose: giveBack });
  setAttributes(element, { 'data-account-view': view }).classList.add('shell-legacy-dialog');
  element.querySelector<HTMLElement>('.tf-dialog-header button')?.focus();
}

// The bar above every screen: the brand, the balance and the ways to the other screens.
import { formatBeans } from '../../account/payment/bean-format.ts';
import { paymentFeaturesVisible } from '../../account/payment/payment-features.ts';
import { setDisabled } from '../../dom/busy.ts';
import { shellButton, shellIconButton } from '../../dom/controls.ts';
import { shellIcon } from '../../dom/icons.ts';
import { setChildren } from '../../dom/keyed-list.ts';
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { setAttributes, setText } from '../../dom/update.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import type { ShellSnapshot } from '../snapshot/shell-snapshot.ts';
import { inSetup } from './screen-choice.ts';
import type { ShellRoute, ShellViewContext } from './screen.ts';

export interface Header {
  readonly element: HTMLElement;
  draw(snapshot: ShellSnapshot, route: ShellRoute): void;
}

/**
 * Creates each element once. `draw` puts these same elements into the bar and updates them, so
 * their handlers are bound a single time. Until the first `draw` the actions have no children.
 */
export function createHeader({ facade, go, run }: ShellViewContext, openHelp: () => void): Header {
  const logo = setAttributes(shellElement('img'), { src: 'app-icon.png', alt: '', width: 30, height: 30 });
  const brand = shellButton(logo, () => go('home'), 'brand');
  brand.append(shellTextElement('strong', SHELL_TEXT.brand));
  const balance = shellElement('strong');
  const walletLabel = shellTextElement('span', SHELL_TEXT.platformBalance, 'tf-muted');
  const wallet = shellElement('div', 'tf-wallet', shellIcon('wallet'), walletLabel, balance);
  const topup = shellButton(SHELL_TEXT.topup, () => void run('topup', () => facade.openTopup()), 'quiet');
  const records = shellButton('翻译记录', () => go('history'), 'text');
  const help = shellIconButton(SHELL_TEXT.help, 'help', openHelp);
  const settings = shellIconButton(SHELL_TEXT.settings, 'settings', () => go('settings'));
  const account = shellIconButton(SHELL_TEXT.account, 'user', () => go('account'));
  const actions = shellElement('nav', 'tf-header-actions');

  return {
    element: shellElement('header', 'tf-header', brand, actions),
    draw(snapshot, route) {
      // Asked at each `draw`, so the wallet and the top-up button can come and go while the header
      // stays.
      const money = paymentFeaturesVisible() ? [wallet, topup] : [];
      // The translation records are offered only to a signed-in seller; help, settings and account
      // stay in the bar for everyone.
      setChildren(actions, [...money, ...(snapshot.authenticated ? [records] : []), help, settings, account]);
      setText(balance, formatBeans(snapshot.balance.micro));
      // `inSetup` is asked about the route that the button leads to, not the one now shown, so one
      // button can be disabled while its neighbour works. A locked snapshot closes the records as
      // well, but not settings or account.
      setDisabled(records, snapshot.locked || inSetup(snapshot, 'history'));
      setDisabled(settings, inSetup(snapshot, 'settings'));
      setDisabled(account, inSetup(snapshot, 'account'));
      // Marks the button whose route is open; on home or history neither is pressed.
      setAttributes(settings, { 'aria-pressed': route === 'settings' });
      setAttributes(account, { 'aria-pressed': route === 'account' });
    },
  };
}

// "我的": the account, help, and the terms of the service.
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import { actionButton } from '../../widgets/action-button.ts';
import { pageHeading } from '../../widgets/blocks.ts';
import { renderHelpCard } from './help-card.ts';
import { renderIdentityCard } from './identity-card.ts';

/** The label, the run key, and the facade's member that opens the dialog. */
const ABOUT_LINKS = [
  ['关于汀帆同传', 'about', 'openAbout'],
  ['查看协议与同意状态', 'agreements', 'reviewAgreements'],
  ['投诉举报', 'complaints', 'openComplaint'],
  ['个人信息请求', 'privacy-request', 'openPrivacyRequest'],
  ['注销申请进度', 'cancellation-status', 'openCancellationStatus'],
] as const;

/**
 * The identity card is itself a screen. The page puts its element among the others and takes over
 * whatever else the card returns.
 */
export function renderAccountView(context: ShellViewContext): Screen {
  const identity = renderIdentityCard(context);
  const element = shellElement(
    'div',
    'tf-page tf-account-page',
    pageHeading(SHELL_TEXT.account, () => context.go('home')).element,
    identity.element,
    renderHelpCard(context),
    renderAboutCard(context),
  );
  // The order matters: `element` must come after the spread, or the card alone would be returned
  // as the whole page.
  return { ...identity, element };
}

function renderAboutCard(context: ShellViewContext): HTMLElement {
  // The facade's member is handed over as a bare function, so it must work without `this`. The
  // constant table lets the compiler reject a misspelt member.
  const links = ABOUT_LINKS.map(([label, key, member]) =>
    actionButton(context, label, key, context.facade[member], 'text'),
  );
  // The credit depends on the snapshot at the time of rendering. Without the virtual audio the
  // last child is `false` instead of an element.
  return shellElement(
    'section',
    'tf-card tf-account-card',
    shellTextElement('h2', '关于与条款'),
    shellElement('div', 'tf-about-links', ...links),
    shellTextElement('small', `由${SHELL_TEXT.company}提供服务`, 'tf-muted'),
    context.getSnapshot().virtualAudio.installed &&
      shellTextElement('small', SHELL_TEXT.virtualAudioCredit, 'tf-muted'),
  );
}

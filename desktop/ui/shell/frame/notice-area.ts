// The one banner of the frame: the last failed action, or else the snapshot's notice.
import { shellButton } from '../../dom/controls.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { isTopupSuccess } from '../../messages/known-messages.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import { shellBanner } from '../widgets/blocks.ts';

export interface NoticeArea {
  readonly element: HTMLElement;
  draw(errorText: string, notice: string): void;
}

export function createNoticeArea(openHelp: () => void): NoticeArea {
  const element = shellElement('div', 'tf-notice');
  let drawn = '';
  return {
    element,
    draw(errorText, notice) {
      // A banner that is built again is also read aloud again.
      const content = errorText ? `error:${errorText}` : `notice:${notice}`;
      if (content === drawn) return;
      drawn = content;
      element.replaceChildren();
      if (errorText) element.append(shellBanner(errorText, 'error', shellButton(SHELL_TEXT.help, openHelp, 'text')));
      else if (notice) element.append(shellBanner(notice, isTopupSuccess(notice) ? 'success' : 'warning'));
    },
  };
}

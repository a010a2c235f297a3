// The banners of the frame: the last failed action or else the snapshot's news, and below it an alert to confirm.
import { shellButton } from '../../dom/controls.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { ALERT_MESSAGES, MEMORY_ALERTS, type AlertId } from '../../messages/alerts.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import type { ShellSnapshot } from '../snapshot/shell-snapshot.ts';
import { shellBanner } from '../widgets/blocks.ts';

export interface NoticeArea {
  readonly element: HTMLElement;
  draw(errorText: string, snapshot: Pick<ShellSnapshot, 'authenticated' | 'notice' | 'success' | 'alert'>): void;
}

/** A banner that is built again is also read aloud again, so it stays for as long as its content does. */
function bannerSlot(put: (banner: HTMLElement) => void) {
  let drawn = '';
  let banner: HTMLElement | null = null;
  return (content: string, build: () => HTMLElement): void => {
    if (content === drawn) return;
    drawn = content;
    banner?.remove();
    banner = content ? build() : null;
    if (banner) put(banner);
  };
}

export function createNoticeArea(openHelp: () => void, confirmAlert: (id: AlertId) => void): NoticeArea {
  const element = shellElement('div', 'tf-notice');
  const drawNotice = bannerSlot((banner) => element.prepend(banner));
  const drawAlert = bannerSlot((banner) => element.append(banner));

  function alertBanner(id: AlertId): HTMLElement {
    const label = MEMORY_ALERTS.includes(id) ? '我已知晓，允许译音' : '知道了';
    return shellBanner(
      ALERT_MESSAGES[id],
      'warning',
      shellButton(label, () => confirmAlert(id), 'text'),
    );
  }

  return {
    element,
    draw(errorText, { authenticated, notice, success, alert }) {
      if (errorText)
        drawNotice(`error:${errorText}`, () =>
          // The help is part of the account screen.
          shellBanner(errorText, 'error', authenticated && shellButton(SHELL_TEXT.help, openHelp, 'text')),
        );
      else if (notice) drawNotice(notice, () => shellBanner(notice, 'warning'));
      else drawNotice(success, () => shellBanner(success, 'success'));
      drawAlert(alert ?? '', () => alertBanner(alert!));
    },
  };
}

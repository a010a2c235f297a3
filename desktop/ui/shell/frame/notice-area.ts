// The banners of the frame: the last failed action or else the news, a warning that still holds, and an alert to confirm.
import { shellButton } from '../../dom/controls.ts';
import { setChildren } from '../../dom/keyed-list.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { ALERT_MESSAGES, MEMORY_ALERTS, type AlertId } from '../../messages/alerts.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import type { ShellSnapshot } from '../snapshot/shell-snapshot.ts';
import { shellBanner } from '../widgets/blocks.ts';

type ShownFields = Pick<ShellSnapshot, 'standingWarning' | 'notice' | 'success' | 'alert'>;

export interface NoticeArea {
  readonly element: HTMLElement;
  draw(errorText: string, snapshot: ShownFields): void;
}

/** A banner that is built again is also read aloud again, so it stays for as long as its content does. */
function bannerSlot() {
  let drawn = '';
  let banner: HTMLElement | null = null;
  return (content: string, build: () => HTMLElement): HTMLElement[] => {
    if (content !== drawn) banner = content ? build() : null;
    drawn = content;
    return banner ? [banner] : [];
  };
}

type News = [text: string, tone: 'error' | 'warning' | 'success'];

/** A standing warning is more urgent, and leaves room only for the seller's own failure. */
export function shownNotice({ standingWarning, notice }: Pick<ShellSnapshot, 'standingWarning' | 'notice'>): string {
  return standingWarning ? '' : notice;
}

function newsOf(errorText: string, snapshot: ShownFields): News {
  if (errorText) return [errorText, 'error'];
  const notice = shownNotice(snapshot);
  if (notice || snapshot.standingWarning) return [notice, 'warning'];
  return [snapshot.success, 'success'];
}

export function createNoticeArea(openHelp: () => void, confirmAlert: (id: AlertId) => void): NoticeArea {
  const element = shellElement('div', 'tf-notice');
  const [warningSlot, newsSlot, alertSlot] = [bannerSlot(), bannerSlot(), bannerSlot()];

  function buildAlert(id: AlertId): HTMLElement {
    const label = MEMORY_ALERTS.includes(id) ? '我已知晓，允许译音' : '知道了';
    return shellBanner(
      ALERT_MESSAGES[id],
      'warning',
      shellButton(label, () => confirmAlert(id), 'text'),
    );
  }

  return {
    element,
    draw(errorText, snapshot) {
      const { standingWarning, alert } = snapshot;
      const [text, tone] = newsOf(errorText, snapshot);
      setChildren(element, [
        // First, because an open dialog may cover all others, and it may be the dialog that failed.
        ...newsSlot(text && `${tone}:${text}`, () =>
          shellBanner(text, tone, tone === 'error' && shellButton(SHELL_TEXT.help, openHelp, 'text')),
        ),
        ...warningSlot(standingWarning, () => shellBanner(standingWarning, 'warning')),
        ...alertSlot(alert ?? '', () => buildAlert(alert!)),
      ]);
    },
  };
}

// The problem report, customer service, and the version with its update check.
import { whileBusy } from '../../../dom/busy.ts';
import { shellButton, statusLine } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes, setHidden, setText } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import { writeOwnMessage } from '../../../state/message-line.ts';
import type { ShellViewContext } from '../../frame/screen.ts';
import { actionButton } from '../../widgets/action-button.ts';
import { updateActions } from '../../widgets/update-notice.ts';
import { openReportDialog } from '../setup/report-dialog.ts';
import { createTapCounter, updateCheckText } from './account-view.ts';

/**
 * Returns a bare element and no update function: the card does not follow later snapshots by
 * itself. Its two message lines are written by the handlers of the buttons, and what must be
 * current at a press is read from the snapshot at that moment.
 */
export function renderHelpCard(context: ShellViewContext): HTMLElement {
  const { facade, report, attempt } = context;
  const status = statusLine();
  // The callback can name the button that it belongs to, because it runs only on a press, when the
  // constant has long been set.
  const send = shellButton(SHELL_TEXT.sendReport, () => void whileBusy(send, sendReport), 'primary');

  // The argument is awaited before the line is written, so the working text stands until the host
  // answers. The success text is the host's own answer. A failure shows the general text here, and
  // passes the error itself on to report.
  async function sendReport(): Promise<void> {
    writeOwnMessage(status, SHELL_TEXT.working);
    try {
      writeOwnMessage(status, await attempt(facade.sendReport), 'success');
    } catch (error) {
      writeOwnMessage(status, SHELL_TEXT.failed, 'error');
      report(error);
    }
  }

  const card = shellElement(
    'section',
    'tf-card tf-account-card tf-help-card',
    shellTextElement('h2', SHELL_TEXT.supportTitle),
    withFocusKey(send, 'send-report'),
    shellTextElement('small', '仅发送排障所需的设备和运行状态，不含密钥、原始录音或完整直播内容。', 'tf-muted'),
    status,
    actionButton(context, SHELL_TEXT.contact, 'help', facade.openHelp),
    // Several messages ask for it, when nothing can be sent.
    withFocusKey(
      shellButton(SHELL_TEXT.exportReport, () => openReportDialog(facade)),
      'export-report',
    ),
    versionRow(context),
  );
  // With tabindex -1 the card can take the focus from code without becoming a stop for the Tab
  // key. The label gives it a name when that happens.
  return setAttributes(withFocusKey(card, 'account-help'), { tabindex: -1, 'aria-label': SHELL_TEXT.supportTitle });
}

function versionRow(context: ShellViewContext): HTMLElement {
  const { facade, getSnapshot, report, run } = context;
  // The count belongs to this one row. When the row is built anew, a run of taps starts again from
  // zero.
  const completesTaps = createTapCounter();
  const version = shellButton(`${SHELL_TEXT.version} ${getSnapshot().version}`, tap, 'text');
  const check = shellButton('检查更新', () => void whileBusy(check, checkForUpdates));
  const status = setAttributes(shellElement('p', 'tf-message'), { 'aria-live': 'polite' });
  const offer = Object.assign(shellElement('div'), { hidden: true });

  // The first four taps of a run do nothing. The allowance is read at the fifth and not when the
  // row is built, so a change of it takes effect without a new row. Where support mode is not
  // allowed, the same tap reports that instead of staying silent.
  function tap(): void {
    if (!completesTaps(Date.now())) return;
    if (getSnapshot().supportAllowed) void run('support', facade.enterSupportMode);
    else report(new Error(SHELL_TEXT.supportUnavailable));
  }

  // The old offer is emptied and hidden before the request, so a download for an earlier result
  // never stands beside the new one. A failed check becomes null, which has its own text and, like
  // the latest version, ends before an offer is made.
  async function checkForUpdates(): Promise<void> {
    setText(status, '正在检查更新…');
    offer.replaceChildren();
    setHidden(offer, true);
    // The status line tells of a failed check, so the banner does not.
    const update = await facade.checkForUpdates().catch(() => null);
    setText(status, updateCheckText(update));
    if (update?.status !== 'available') return;
    offer.append(updateActions(context, update));
    setHidden(offer, false);
  }

  return shellElement(
    'div',
    'tf-version-row',
    withFocusKey(version, 'version'),
    withFocusKey(check, 'update-check'),
    status,
    offer,
  );
}

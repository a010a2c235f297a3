// The help of a seller whom the service does not reach: the problem report as a file, to be passed on to customer service.
import { whileBusy } from '../../../dom/busy.ts';
import { shellButton, statusLine } from '../../../dom/controls.ts';
import { openDialog } from '../../../dom/dialog.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import { userMessage } from '../../../messages/user-message.ts';
import { writeOwnMessage } from '../../../state/message-line.ts';
import type { ShellFacade } from '../../frame/shell-facade.ts';

export function openReportDialog({ exportReport }: Pick<ShellFacade, 'exportReport'>): void {
  const status = statusLine();
  // The handler names the button that it belongs to. That works because it runs only on a click,
  // when `save` has long been assigned.
  const save = shellButton(SHELL_TEXT.exportReport, () => void whileBusy(save, exportToFile), 'primary');

  async function exportToFile(): Promise<void> {
    // The outcome of an earlier try is wiped first, or an old error would stand there while the
    // new export runs.
    writeOwnMessage(status, '');
    try {
      const saved = await exportReport();
      // A canceled export is no failure: the line stays empty, as the start of the function left
      // it.
      if (!saved.canceled) writeOwnMessage(status, SHELL_TEXT.reportExported(saved.filePath), 'success');
    } catch (error) {
      // The error ends here as text in the dialog. The click handler drops its promise with
      // `void`, so a rethrown error would have nobody to handle it.
      writeOwnMessage(status, userMessage(error, SHELL_TEXT.failed), 'error');
    }
  }

  openDialog(
    SHELL_TEXT.supportTitle,
    shellElement(
      'div',
      'tf-dialog-content',
      shellTextElement('p', '登录不了，或报告发送不了时，可以把问题报告导出到这台电脑，再发给客服。'),
      status,
      shellElement('div', 'tf-actions', save),
    ),
  );
}

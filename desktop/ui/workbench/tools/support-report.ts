// The problem report: sent to the support service, or saved for the seller to pass on.
import { setDisabled } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { setAttributes, setHidden, setText } from '../../dom/update.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import { userMessage } from '../../messages/user-message.ts';
import type { PanelPort, PanelPorts } from '../panel-ports.ts';

export type SupportReportPorts = Pick<PanelPorts, 'elements' | 'actions'> &
  PanelPort<'host', 'submitSupportReport' | 'exportSupportReport'> &
  PanelPort<'state', 'account'> &
  PanelPort<'messages', 'showMemberMessage'>;

/**
 * Also written to the notice as its data-state attribute.
 */
type ReportState = 'none' | 'signed-out' | 'sending' | 'received' | 'error';

export function createSupportReport({ host, elements, state, messages, actions }: SupportReportPorts) {
  const { submitSupportReportButton: submit, supportReportExportFallback: fallback } = elements;

  // Every change of the notice goes through here, so text and buttons stay in step. Retry appears
  // only after an error; the export appears after an error and when signed out.
  function show(report: ReportState, text: string): void {
    setHidden(setAttributes(elements.supportReportNotice, { 'data-state': report }), report === 'none');
    setText(elements.supportReportStatus, text);
    // The disabled button doubles as the mark of a report under way, which the next submit checks.
    setDisabled(submit, report === 'sending');
    setHidden(elements.supportReportRetry, report !== 'error');
    setHidden(fallback, report !== 'error' && report !== 'signed-out');
  }

  /** Never rejects: it writes its outcome into the report's notice. "busy": an earlier report is still being sent. */
  async function submitSupportReportFromWorkbench(): Promise<'received' | 'failed' | 'busy'> {
    if (submit.disabled) return 'busy';
    // Captured before the request and compared again after it. An answer that comes after a
    // sign-out still settles the promise, but draws nothing for the next account.
    const context = state.account.capturePageContext();
    const isCurrent = () => state.account.isPageContextCurrent(context);
    // A context that is not current right after its capture means that nobody is signed in.
    if (!isCurrent()) {
      show('signed-out', '请先登录会员账号再提交，也可以导出报告到本机。');
      return 'failed';
    }
    show('sending', '正在提交脱敏问题报告…');
    try {
      const { ticketNo } = await host.submitSupportReport();
      if (isCurrent()) show('received', `云端已接收，报告编号：${ticketNo}。可在“我的会员”的售后工单中查看处理进度。`);
      return 'received';
    } catch (error) {
      // The sentence below adds its own full stop, so "网络中断。" is first cut to "网络中断".
      const cause = userMessage(error, '提交未完成').replace(/。$/, '');
      if (isCurrent()) show('error', `${cause}。尚未确认云端接收，可重试同一份报告或导出到本机。`);
      return 'failed';
    }
  }

  function exportSupportReportFromWorkbench(): Promise<void> {
    // Two buttons start the same export, so both are named as its controls.
    const controls = [elements.supportReport, fallback];
    return actions.runAction({ controls, failureText: '问题报告导出失败' }, async () => {
      const saved = await host.exportSupportReport();
      if (saved.canceled) return;
      messages.showMemberMessage(SHELL_TEXT.reportExported(saved.filePath), 'success');
    });
  }

  return {
    submitSupportReportFromWorkbench,
    // Frees the submit button too, even if a report is still on its way.
    resetSupportReport: () => show('none', ''),
    listeners: [
      on(submit, 'click', submitSupportReportFromWorkbench),
      on(elements.supportReportRetry, 'click', submitSupportReportFromWorkbench),
      on(elements.supportReport, 'click', exportSupportReportFromWorkbench),
      on(fallback, 'click', exportSupportReportFromWorkbench),
    ],
  };
}

// Signing in and out, the account's dialogs, the legal texts and the problem report.
import { USER_MESSAGES_BY_CODE } from '../../messages/code-messages.ts';
import { monthlyPurchaseEnabled, paymentsUiEnabled } from '../../state/payment-flags.ts';
import { openAccountArea } from '../legacy/account-dialog.ts';
import type { ControlPorts } from './control-ports.ts';
import type { ShellControl } from './shell-control.ts';

/**
 * Turns the shell's account requests into calls of the workbench's account code, the compliance
 * centre, its resources, the host and the panels, and keeps no state of its own. The payment flags
 * are asked at the moment of each call, so a flag that changes later counts without a new control.
 * With its flag off, a payment entry does nothing and reports no error.
 */
export function accountControl(ports: ControlPorts) {
  const { host, state, account, panels } = ports;
  const { complianceCenter, complianceResources: resources } = account;

  return {
    login: (identifier, password) => account.signIn({ identifier, password }),
    openRegistration: () => account.openRegistrationDialog(),
    openPasswordReset: () => account.openPasswordResetDialog(),
    logout: () => account.signOut(),

    async openTopup() {
      if (!paymentsUiEnabled()) return;
      // Only the state `accepted` leads to the dialog. Otherwise the agreements are refreshed, and
      // this call ends without opening the top-up, even if they have been accepted by then.
      if (state.account.agreementState === 'accepted') account.openTopupDialog();
      else await complianceCenter.refreshAgreements(true);
    },
    readBalance: () => account.readBalance(),
    openMoreAccount: async () => openAccountArea(ports, 'account'),
    openConsumption: async () => openAccountArea(ports, 'consumption'),
    openHelp: async () => openAccountArea(ports, 'help'),

    openComplianceSettings: () => complianceCenter.openPrivacySettings(),
    createComplianceSettingsView: () => complianceCenter.createPrivacySettingsView(),
    reviewAgreements: () => complianceCenter.refreshAgreements(true),
    openAbout: () => resources.about(),
    openPricing: async () => paymentsUiEnabled() && resources.pricing(),
    manageAutoRenew: async () => monthlyPurchaseEnabled() && resources.autoRenew(),
    openComplaint: () => resources.complaint(),
    openPrivacyRequest: () => resources.privacyRequest(),
    openCancellationStatus: () => resources.cancellation(),

    exportReport: () => host.exportSupportReport(),
    async sendReport() {
      // The panel tells these two failures by its outcome and not by an error, so `busy` and
      // `failed` are turned into errors below. A further outcome would pass as sent.
      const outcome = await state.account.askForAccount(() => panels.submitSupportReportFromWorkbench());
      if (outcome === 'busy') throw new Error('问题报告正在提交，请稍后再试。');
      if (outcome === 'failed') throw new Error(USER_MESSAGES_BY_CODE.SUPPORT_REPORT_NOT_CONFIRMED);
      return '问题报告已提交，可在“联系客服”中查看处理进度。';
    },
  } satisfies Partial<ShellControl>;
}

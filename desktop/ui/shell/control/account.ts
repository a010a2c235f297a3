// Signing in and out, the account's dialogs, the legal texts and the problem report.
import { setValue } from '../../dom/update.ts';
import { USER_MESSAGES_BY_CODE } from '../../messages/code-messages.ts';
import { userMessage } from '../../messages/user-message.ts';
import { monthlyPurchaseEnabled, paymentsUiEnabled } from '../../state/payment-flags.ts';
import { openAccountArea } from '../legacy/account-dialog.ts';
import type { ControlPorts } from './control-ports.ts';
import type { ShellControl } from './shell-control.ts';

/** The panels' actions never reject: they write a message line. So the outcome is read from the state afterwards. */
export function accountControl(ports: ControlPorts) {
  const { elements, state, account, panels, reader } = ports;
  const { complianceCenter, complianceResources: resources } = account;
  const signedIn = () => state.account.signedInAccountId !== null;

  return {
    async login(identifier, password) {
      setValue(elements.memberIdentifier, identifier);
      setValue(elements.memberPassword, password);
      try {
        await account.loginMembershipFromForm();
      } finally {
        setValue(elements.memberPassword, '');
      }
      if (!signedIn()) throw new Error(userMessage(reader.memberMessage() || '登录未完成，请重试。'));
    },
    openRegistration: () => account.openRegistrationDialog(),
    openPasswordReset: async () => account.openPasswordResetDialog(),
    async logout() {
      await account.logoutMembershipFromWorkbench();
      if (signedIn()) throw new Error(userMessage(reader.message().text || '退出未完成，请重试。'));
    },

    async openTopup() {
      if (!paymentsUiEnabled()) return;
      if (state.account.agreementState === 'accepted') account.openTopupDialog();
      else await complianceCenter.refreshAgreements(true);
    },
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

    async sendReport() {
      if (reader.reportUnderWay()) throw new Error('问题报告正在提交，请稍后再试。');
      await state.account.askForAccount(() => panels.submitSupportReportFromWorkbench());
      if (!reader.reportReceived()) throw new Error(USER_MESSAGES_BY_CODE.SUPPORT_REPORT_NOT_CONFIRMED);
      return '问题报告已提交，可在“联系客服”中查看处理进度。';
    },
  } satisfies Partial<ShellControl>;
}

// Puts together everything about the member: the hub, signing in, the account area, compliance and the payment section.
import { SUPPORT_REPORT_HINT } from '../../messages/known-messages.ts';
import type { AccountPorts, MemberPanels } from '../account-panel-types.ts';
import { createCompliancePanels } from '../compliance/create-compliance-panels.ts';
import { createMoneyScreens } from '../payment/money-screens.ts';
import { createPaymentSection } from '../payment/payment-section.ts';
import { createSelfService } from '../self-service/create-self-service.ts';
import type { SettingsPanels } from '../settings-panel-types.ts';
import { createMembershipHub } from './membership-hub.ts';
import { createMembershipRecheck } from './membership-recheck.ts';
import { createMembershipStatus } from './membership-status.ts';
import { createPasswordResetDialog } from './password-reset-dialog.ts';
import { createRegistrationDialog } from './registration-dialog.ts';
import { createSignIn } from './sign-in.ts';
import { createVerificationCodeSender } from './verification-code-sender.ts';

export function createMemberPanels(ports: AccountPorts, service: SettingsPanels): MemberPanels {
  const { host, state, messages, panels, shell } = ports;
  const { account } = state;
  const sender = createVerificationCodeSender({ send: (request) => host.requestMembershipVerification(request) });
  const { renderMembershipStatus, ...status } = createMembershipStatus({ ...ports, service });
  const payment = createPaymentSection(ports);
  const compliance = createCompliancePanels({ ...ports, service, agreementsChanged });
  const { complianceCenter, complianceResources } = compliance;
  const hub = createMembershipHub({
    ...ports,
    complianceCenter,
    resetAccountScopedUi,
    renderMembership,
    loadMissingProfile: () => selfService.loadMissingProfile(),
    reconnected() {
      state.live.currentSession?.noteNetworkReturned();
      // That of a reconnect, which would stand on the live screen for hours. Any other may tell of a fault that lasts.
      messages.withdrawFailure(SUPPORT_REPORT_HINT);
      loadMissingCatalog();
    },
    sessionEnded: () => money.sessionEnded(),
    walletUsedUp: () => money.walletUsedUp(),
  });
  const recheck = createMembershipRecheck({ ...ports, ...hub });
  const money = createMoneyScreens({
    ...ports,
    ...hub,
    complianceResources,
    currentPriceItems: service.currentPriceItems,
  });
  const selfService = createSelfService({ ...ports, ...hub, sender });
  const signIn = createSignIn({ ...ports, ...hub, ...status, service, reloadAccountPanels, askForOpenAgreements });
  const registration = createRegistrationDialog({ ...ports, ...signIn, sender });
  const passwordReset = createPasswordResetDialog({ ...ports, ...signIn, sender });

  function renderMembership(): void {
    payment.render();
    money.followMembership();
    renderMembershipStatus();
    service.lockConnectionControls();
    recheck.recheckLater();
  }

  function agreementsChanged(): void {
    renderMembership();
    shell.notifyShell();
  }

  function resetAccountScopedUi(): void {
    ports.workbench.forgetLastSession();
    payment.reset();
    money.liveWallet.resetLiveWallet();
    service.resetServicePanels();
    service.resetContextMemoryPanel();
    selfService.reset();
    panels.resetSupportReport();
    panels.forgetTypedChatKeys();
    // Every signed-out snapshot comes here, and must not take away a form that the seller is filling in.
    // The sign-in screen needs no microphone, and the privacy policy promises that it is open only where it is needed.
    if (account.signedInAccountId === null) return service.stopMicrophoneLevelMeter();
    registration.close();
    passwordReset.close();
  }

  function reloadAccountPanels(): void {
    if (service.isPlatformSource()) void service.refreshHostedCatalog();
    void service.loadContextMemoryConfiguration();
    void money.loadMembershipPlans();
  }

  /** A window that opened without a network would otherwise go on saying that no service is set up. */
  function loadMissingCatalog(): void {
    if (service.isPlatformSource() && !state.service.hostedCatalog) void service.refreshHostedCatalog();
  }

  function askForAgreements(): void {
    complianceCenter.refreshAgreements(true).catch(messages.showFailure);
  }

  function askForOpenAgreements(): void {
    if (account.agreementState === 'required') askForAgreements();
  }

  return {
    ...status,
    ...hub,
    ...signIn,
    ...money.liveWallet,
    openRegistrationDialog: registration.openRegistrationDialog,
    openPasswordResetDialog: passwordReset.openPasswordResetDialog,
    showPaymentView: payment.showPaymentView,
    loadMembershipPlans: money.loadMembershipPlans,
    renderPaymentHeader: money.renderPaymentHeader,
    stopOrderTimers: money.stopOrderTimers,
    openTopupDialog: money.openTopupDialog,
    readBalance: money.readBalance,
    complianceCenter,
    complianceResources,
    askForAgreements,
    voiceCloneRequested: complianceCenter.voiceCloneRequested,
    clearVoiceCloneSelection: complianceCenter.clearVoiceCloneSelection,
    listeners: [recheck, signIn, registration, passwordReset, selfService, compliance, payment, money].flatMap(
      (part) => part.listeners,
    ),
  };
}

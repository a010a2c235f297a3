// The form with which a member cancels the account for good.
import { errorMessage } from '../../../src/shared/errors.ts';
import { Generation } from '../../../src/shared/generation.ts';
import { MEMBERSHIP_NOTICES } from '../../../src/shared/membership/membership-notices.ts';
import type { MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { on } from '../../dom/listeners.ts';
import { setHidden, setValue } from '../../dom/update.ts';
import { USER_MESSAGES_BY_CODE } from '../../messages/code-messages.ts';
import { writeMessage } from '../../state/message-line.ts';
import type { AccountPorts } from '../account-panel-types.ts';
import { dayText } from '../date-text.ts';
import { maskedPhone } from '../masked-phone.ts';
import { createCodeField } from '../membership/code-field.ts';
import type { VerificationCodeSender } from '../membership/verification-code-sender.ts';
import { runPanelAction } from '../panel-action.ts';

/**
 * Handles a member's request to cancel the account, proven by a verification code, the password
 * and a ticked confirmation. The code field keeps the challenge; `submitAccountCancellation`
 * collects its proof, checks the rest and sends the request. `fillings` counts the fillings of the
 * form: `resetCancellationForm` starts a new one, which outdates actions begun before it. The new
 * membership state is applied before the form is reset, because the reset draws from the profile.
 */
export interface CancellationPorts extends Omit<AccountPorts, 'panels' | 'shell'> {
  readonly sender: VerificationCodeSender;
  applyMembershipState(snapshot: MembershipSnapshot): void;
}

export function createCancellationForm(ports: CancellationPorts) {
  const { host, elements, state, sender } = ports;
  const { account, live } = state;
  const { membershipCancelMessage: line, membershipCancelChannel: channelSelect } = elements;
  const { membershipCancelTarget: targetField, membershipCancelEmailOption: emailOption } = elements;
  const fillings = new Generation();
  const code = createCodeField({
    sender,
    purpose: 'CANCEL_ACCOUNT',
    channelSelect,
    targetField,
    // A function, so the phone is looked up at each use; the profile can change while the form
    // exists.
    ownPhone: () => account.membershipProfile?.phone,
    codeField: elements.membershipCancelCode,
    button: elements.membershipCancelCodeButton,
    line,
    sendFailureText: '无法获取注销验证码。',
    noChallengeText: '请为当前账号和验证方式重新获取注销验证码，旧验证码不能继续使用。',
  });

  function fillTarget(): void {
    const profile = account.membershipProfile;
    // The phone is masked, the email is shown in full. A missing profile or address gives an empty
    // field.
    setValue(targetField, (channelSelect.value === 'EMAIL' ? profile?.email : maskedPhone(profile?.phone ?? '')) ?? '');
  }

  function showProfile(): void {
    // The strict comparison also covers a missing profile, so email is offered only when it is
    // known to be verified.
    const verified = account.membershipProfile?.emailVerified === true;
    emailOption.disabled = !verified;
    setHidden(emailOption, !verified);
    // Must precede `fillTarget`, which reads the channel; otherwise the field could show an
    // address for a channel no longer offered.
    if (!verified) setValue(channelSelect, 'SMS');
    fillTarget();
  }

  function resetCancellationForm(): void {
    fillings.advance();
    code.forget();
    // Sets the channel and the target back to their initial values too, so `showProfile` has to
    // run afterwards.
    elements.membershipCancelForm.reset();
    writeMessage(line, '');
    showProfile();
  }

  async function requestCancellationCode(): Promise<void> {
    if (live.stoppable) return writeMessage(line, '请先停止翻译，再申请账号注销。', 'error');
    // The mark ties the request to this filling, so a reset in the meantime makes it stale.
    await code.requestCode(fillings.mark());
  }

  async function submitAccountCancellation(): Promise<void> {
    if (live.stoppable) return writeMessage(line, '请先停止翻译，再注销账号。', 'error');
    const proof = code.readProof();
    if (!proof) return;
    const password = elements.membershipCancelPassword.value;
    if (!password) return writeMessage(line, '请输入当前的登录密码。', 'warning');
    if (!elements.membershipCancelConfirmed.checked) return writeMessage(line, '请先勾选确认注销。', 'warning');
    const { channel, challengeId, verificationCode } = proof;
    // `confirmed` can be a constant because the unticked case has returned above.
    const request = { confirmed: true, password, channel, challengeId, verificationCode } as const;
    // Taken before the request, so that a reset while waiting can be noticed afterwards.
    const mark = fillings.mark();
    const action = { mark, line, controls: elements.membershipCancelSubmit, failureText: '账号注销未完成，请重试。' };
    await runPanelAction(action, async () => {
      const { cancellation, ...snapshot } = await host.cancelMembershipAccount(request).catch((error: unknown) => {
        // Its code may be used up, and a second try would then look refused.
        if (mark.isCurrent() && errorMessage(error) === MEMBERSHIP_NOTICES.cancellationUnconfirmed) code.forget();
        // Rethrown in either case, so that `runPanelAction` still reports the failure.
        throw error;
      });
      // A completed cancellation has signed the window out already, by its event; the mark is stale then.
      const signedOutByIt = cancellation.cancelled && account.signedInAccountId === null;
      // A stale answer counts only if it cancelled the account and nobody is signed in. If the
      // form was reset while the same account, or another, is signed in, the answer is dropped and
      // its snapshot does not overwrite the state.
      if (!mark.isCurrent() && !signedOutByIt) return;
      ports.applyMembershipState(snapshot);
      ports.workbench.invalidatePreflight();
      // Comes before the message below, because the reset empties the same line.
      resetCancellationForm();
      // As a warning, because the sign-in screen that the seller now sees shows no success.
      if (cancellation.cancelled) ports.messages.showMemberMessage(USER_MESSAGES_BY_CODE.ACCOUNT_CANCELLED, 'warning');
      else writeMessage(line, `注销申请已提交，将在 ${dayText(cancellation.completionDueAt)}前完成。`, 'success');
    });
  }

  return {
    showProfile,
    reset: resetCancellationForm,
    listeners: [
      on(channelSelect, 'change', fillTarget),
      on(elements.membershipCancelCodeButton, 'click', requestCancellationCode),
      on(elements.membershipCancelForm, 'submit', submitAccountCancellation),
    ],
  };
}

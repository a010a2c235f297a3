// The dialog in which a seller who is signed out sets a new password.
import { on } from '../../dom/listeners.ts';
import { USER_MESSAGES_BY_CODE } from '../../messages/code-messages.ts';
import { writeMessage } from '../../state/message-line.ts';
import type { AccountPorts, SignInHint } from '../account-panel-types.ts';
import { createMarkupDialog } from '../markup-dialog.ts';
import { runPanelAction } from '../panel-action.ts';
import { createCodeField } from './code-field.ts';
import type { VerificationCodeSender } from './verification-code-sender.ts';

interface PasswordResetPorts extends Pick<AccountPorts, 'host' | 'elements'> {
  readonly sender: VerificationCodeSender;
  /**
   * Gets null when the dialog closes without a reset, so the receiver must accept that.
   */
  showSignInHint(hint: SignInHint | null): void;
}

export function createPasswordResetDialog({ host, elements, sender, showSignInHint }: PasswordResetPorts) {
  const { membershipPasswordResetMessage: line, membershipPasswordResetDialog: element } = elements;
  const code = createCodeField({
    sender,
    purpose: 'RESET_PASSWORD',
    channelSelect: elements.membershipPasswordResetChannel,
    targetField: elements.membershipPasswordResetTarget,
    codeField: elements.membershipPasswordResetCode,
    button: elements.membershipPasswordResetCodeButton,
    line,
    sendFailureText: '验证码发送失败。',
    noChallengeText: '请先获取验证码。',
  });
  // Drops the challenge, the typed values and the message together, so no password stays behind in
  // the form. `hint` is left alone, because openPasswordResetDialog reads it after closing.
  const dialog = createMarkupDialog(element, elements.membershipDialogCloseButtons, () => {
    code.forget();
    elements.membershipPasswordResetForm.reset();
    writeMessage(line, '');
  });

  // Carries the result from resetPassword, which the form's submit runs, to the
  // openPasswordResetDialog call that is still waiting.
  let hint: SignInHint | null = null;

  async function openPasswordResetDialog(): Promise<SignInHint | null> {
    dialog.open();
    // Cleared at each opening; otherwise a cancelled second visit would return the success of the
    // first.
    hint = null;
    elements.membershipPasswordResetTarget.focus();
    await dialog.untilClosed();
    return hint;
  }

  async function resetPassword(): Promise<void> {
    const proof = code.readProof();
    if (!proof) return;
    // Taken as typed, without trimming, since spaces may belong to a password. Just an empty one
    // is refused here.
    const newPassword = elements.membershipPasswordResetNewPassword.value;
    if (!newPassword) return writeMessage(line, USER_MESSAGES_BY_CODE.INVALID_PASSWORD, 'error');
    const controls = elements.membershipPasswordResetSubmit;
    await runPanelAction({ mark: dialog.mark(), line, controls, failureText: '密码重置失败。' }, async (fresh) => {
      // If this rejects, the two steps below are skipped: the dialog is not closed from here and
      // `hint` stays null.
      await fresh(host.resetMembershipPassword({ ...proof, newPassword }));
      // Set before closing, which ends the wait in openPasswordResetDialog. The identifier is the
      // target that the code was proved for, so the sign-in form can be filled with it.
      hint = { identifier: proof.target, text: '密码已重置，请用新密码登录。', tone: 'success' };
      dialog.close();
    });
  }

  return {
    openPasswordResetDialog,
    close: dialog.close,
    listeners: [
      ...dialog.listeners,
      on(elements.memberForgotPassword, 'click', () => openPasswordResetDialog().then(showSignInHint)),
      on(elements.membershipPasswordResetCodeButton, 'click', () => code.requestCode(dialog.mark())),
      on(elements.membershipPasswordResetForm, 'submit', resetPassword),
    ],
  };
}

// The verification code of one form: its button, its field, and the challenge that the code answers.
import type { Mark } from '../../../src/shared/generation.ts';
import type { VerificationChannel, VerificationRequest } from '../../../src/shared/membership/membership-types.ts';
import { VERIFICATION_CODE_FORM, VERIFICATION_TARGETS } from '../../../src/shared/membership/verification-rules.ts';
import { plainIdentifier } from '../../../src/shared/text.ts';
import { setDisabled } from '../../dom/busy.ts';
import { setText } from '../../dom/update.ts';
import { writeMessage } from '../../state/message-line.ts';
import { maskedPhone } from '../masked-phone.ts';
import { runPanelAction } from '../panel-action.ts';
import type { VerificationCodeSender } from './verification-code-sender.ts';

interface CodeFieldOptions {
  readonly sender: VerificationCodeSender;
  readonly purpose: VerificationRequest['purpose'];
  /** Without it, the code goes by SMS. */
  readonly channelSelect?: HTMLSelectElement;
  readonly targetField: HTMLInputElement;
  /** The member's own number, which the form fills in masked. */
  readonly ownPhone?: () => string | undefined;
  readonly codeField: HTMLInputElement;
  readonly button: HTMLButtonElement;
  readonly line: HTMLElement;
  readonly sendFailureText: string;
  /** Shown when no code was sent to the target that the form names now. */
  readonly noChallengeText: string;
}

export function createCodeField(options: CodeFieldOptions) {
  const { sender, purpose, channelSelect, targetField, codeField, button, line } = options;
  const shownTarget = () => plainIdentifier(targetField.value);
  let sent: { channel: VerificationChannel; target: string; challengeId: string } | null = null;

  sender.subscribe(() => {
    const { busy, secondsLeft } = sender.snapshot();
    const waiting = secondsLeft > 0 ? `${secondsLeft} 秒后重发` : '获取验证码';
    setText(button, busy ? '正在发送…' : waiting);
    setDisabled(button, busy || secondsLeft > 0);
  });

  function refuse(field: HTMLElement, text: string, tone: 'error' | 'warning'): null {
    writeMessage(line, text, tone);
    field.focus();
    return null;
  }

  function readRecipient(): { channel: VerificationChannel; target: string } | null {
    const channel = channelSelect?.value === 'EMAIL' ? 'EMAIL' : 'SMS';
    const ownPhone = plainIdentifier(options.ownPhone?.() ?? '');
    const target = shownTarget() === maskedPhone(ownPhone) ? ownPhone : shownTarget();
    if (VERIFICATION_TARGETS[channel].test(target)) return { channel, target };
    if (channel === 'SMS') return refuse(targetField, '请输入正确的 11 位手机号。', 'error');
    return refuse(targetField, '请输入正确的邮箱地址。', 'warning');
  }

  return {
    /** Never rejects. */
    async requestCode(mark: Mark): Promise<void> {
      const recipient = readRecipient();
      if (!recipient) return;
      const shown = shownTarget();
      await runPanelAction({ mark, line, failureText: options.sendFailureText }, async (fresh) => {
        const { challengeId } = await fresh(sender.request({ ...recipient, purpose }));
        sent = { ...recipient, challengeId };
        writeMessage(line, `验证码已发送至 ${shown}，请查收。`, 'success');
        // The disabled button has lost the focus. A seller who is typing elsewhere keeps it.
        if ([button, document.body].includes(document.activeElement as HTMLElement)) codeField.focus();
      });
    },

    /** Returns null, and tells the seller why, unless a code is typed and was sent to the target that the form names. */
    readProof() {
      const recipient = readRecipient();
      if (!recipient) return null;
      if (sent?.channel !== recipient.channel || sent.target !== recipient.target)
        return refuse(button, options.noChallengeText, 'error');
      const verificationCode = plainIdentifier(codeField.value);
      if (!VERIFICATION_CODE_FORM.test(verificationCode))
        return refuse(codeField, '请输入收到的数字验证码。', 'warning');
      return { ...sent, verificationCode };
    },

    forget(): void {
      sent = null;
    },
  };
}

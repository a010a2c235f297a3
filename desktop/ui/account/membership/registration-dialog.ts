// The dialog in which a seller registers with a phone number, and is then signed in.
import { errorMessage } from '../../../src/shared/errors.ts';
import { DOCUMENT_KINDS } from '../../../src/shared/host/agreements.ts';
import type { LoginRequest, RegistrationPolicy } from '../../../src/shared/membership/membership-types.ts';
import { on } from '../../dom/listeners.ts';
import { setText } from '../../dom/update.ts';
import { agreementVersionLabel } from '../../messages/agreement-version.ts';
import { USER_MESSAGES_BY_CODE } from '../../messages/code-messages.ts';
import { writeMessage } from '../../state/message-line.ts';
import type { AccountPorts, SignInHint } from '../account-panel-types.ts';
import { acceptances, isVersionMismatch, openAgreement } from '../compliance/agreement-documents.ts';
import { createMarkupDialog } from '../markup-dialog.ts';
import { runPanelAction } from '../panel-action.ts';
import { createCodeField } from './code-field.ts';
import type { VerificationCodeSender } from './verification-code-sender.ts';

interface RegistrationPorts extends Pick<AccountPorts, 'host' | 'elements'> {
  readonly sender: VerificationCodeSender;
  /**
   * May reject after a successful registration; register turns that into a hint instead of a
   * failure.
   */
  signIn(request: LoginRequest): Promise<void>;
  showSignInHint(hint: SignInHint | null): void;
}

export function createRegistrationDialog(ports: RegistrationPorts) {
  const { host, elements, sender } = ports;
  const { membershipRegistrationMessage: line, membershipRegistrationSubmit: submitButton } = elements;
  // Keyed by document kind. showDocuments and the listeners look up a row for each entry of
  // DOCUMENT_KINDS, so a new kind needs its elements here.
  const rows = {
    user: { version: elements.registrationUserAgreementVersion, open: elements.registrationUserAgreementOpen },
    privacy: { version: elements.registrationPrivacyPolicyVersion, open: elements.registrationPrivacyPolicyOpen },
    membership: {
      version: elements.registrationMembershipAgreementVersion,
      open: elements.registrationMembershipAgreementOpen,
    },
  };
  const code = createCodeField({
    sender,
    purpose: 'REGISTER',
    targetField: elements.membershipRegistrationPhone,
    codeField: elements.membershipRegistrationCode,
    button: elements.membershipRegistrationCodeButton,
    line,
    sendFailureText: '验证码发送失败。',
    noChallengeText: '请先获取短信验证码。',
  });
  const dialog = createMarkupDialog(
    elements.membershipRegistrationDialog,
    elements.membershipDialogCloseButtons,
    () => {
      code.forget();
      elements.membershipRegistrationForm.reset();
      // Empties the version labels and the list, so the next opening reads the policy again
      // instead of offering versions that may have changed meanwhile.
      showDocuments([]);
    },
  );
  // The documents whose versions are on show, and the ones register reports as accepted. Empty
  // means that none have been read. Change it through showDocuments, which keeps labels and tick
  // in step.
  let documents: RegistrationPolicy['documents'] = [];
  let hint: SignInHint | null = null;

  /** The host lets through only a policy with a version and a text for each of the three agreements. */
  function showDocuments(current: RegistrationPolicy['documents']): void {
    documents = current;
    for (const kind of DOCUMENT_KINDS) {
      const row = documents.find((document) => document.kind === kind);
      setText(rows[kind].version, row ? agreementVersionLabel(row.version) : '');
    }
    // A tick that was set before they could be read agrees to nothing.
    elements.registrationAgreementsAccepted.checked = false;
  }

  /** Returns whether there is something to agree to. */
  async function readMissingDocuments(): Promise<boolean> {
    const action = { mark: dialog.mark(), line, failureText: '' };
    // Documents already read are kept, so asking for a code again costs no second policy request.
    if (documents.length === 0)
      await runPanelAction(action, async (fresh) => {
        // The wording travels in the error itself, as the action's `failureText` is empty; the
        // first failure is kept as its cause.
        const policy = await fresh(host.getMembershipRegistrationPolicy()).catch((cause: unknown) => {
          throw new Error('注册协议暂时无法读取，请检查网络后重试。', { cause });
        });
        showDocuments(policy.documents);
      });
    // Judged by the list, not by the action: a read that never reached showDocuments leaves it
    // empty, and the answer is false.
    return documents.length > 0;
  }

  async function openRegistrationDialog(): Promise<SignInHint | null> {
    dialog.open();
    hint = null;
    elements.membershipRegistrationPhone.focus();
    // Not awaited, so the seller can type while the policy loads. If this read fails, requestCode
    // tries it again.
    void readMissingDocuments();
    await dialog.untilClosed();
    return hint;
  }

  /** Without the agreements nobody can register, and the code would be sent for nothing. */
  async function requestCode(): Promise<void> {
    // Taken before the wait, so the code request is tied to the dialog as it stood at the click,
    // not as it is once the policy has arrived.
    const mark = dialog.mark();
    if (await readMissingDocuments()) await code.requestCode(mark);
  }

  // Checks the proof, the password and the tick in that order and stops at the first that is
  // lacking, before the host is asked. Then it registers, signs in with the same phone and
  // password, and closes.
  async function register(): Promise<void> {
    const proof = code.readProof();
    if (!proof) return;
    // The phone is held from the proof, so registration, sign-in and hint use one number even if
    // the field is edited while the requests run.
    const { target: phone, challengeId, verificationCode } = proof;
    const password = elements.membershipRegistrationPassword.value;
    if (!password) return writeMessage(line, USER_MESSAGES_BY_CODE.INVALID_PASSWORD, 'error');
    if (!elements.registrationAgreementsAccepted.checked) {
      // On a small screen it lies below the dialog's edge.
      elements.registrationAgreementsAccepted.focus();
      return writeMessage(line, '请分别阅读并勾选同意《用户协议》和《隐私政策》。', 'error');
    }
    // Built from the list behind the version labels, so what is reported as accepted is what was
    // on show.
    const request = { phone, password, challengeId, verificationCode, agreements: acceptances(documents) };
    const action = { mark: dialog.mark(), line, controls: submitButton, failureText: '注册失败，请稍后重试。' };
    await runPanelAction(action, async (fresh) => {
      try {
        await fresh(host.registerMembership(request));
      } catch (error) {
        // When the agreements have changed, the new versions are shown and the tick is cleared, so
        // the seller has to agree again before the next submit. The error is still rethrown and
        // `hint` stays null. Should this second read fail, its error takes the place of the first.
        if (isVersionMismatch(error)) showDocuments((await fresh(host.getMembershipRegistrationPolicy())).documents);
        throw error;
      }
      try {
        // The account exists by now, so a failed sign-in must not look like a failed registration,
        // which would invite a second one. It is caught and becomes a warning with the phone and
        // the reason, for example when another sign-in is still connecting. On success `hint`
        // stays null and the sign-in form is left as it is.
        await ports.signIn({ identifier: phone, password });
      } catch (error) {
        hint = { identifier: phone, text: `注册成功，但还没有登录。${errorMessage(error)}`, tone: 'warning' };
      }
      // Reached whether or not the sign-in worked; it ends the wait in openRegistrationDialog,
      // which then returns the hint.
      dialog.close();
    });
  }

  return {
    openRegistrationDialog,
    close: dialog.close,
    listeners: [
      ...dialog.listeners,
      on(elements.memberRegister, 'click', () => openRegistrationDialog().then(ports.showSignInHint)),
      on(elements.membershipRegistrationCodeButton, 'click', requestCode),
      on(elements.membershipRegistrationForm, 'submit', register),
      ...DOCUMENT_KINDS.map((kind) =>
        on(rows[kind].open, 'click', () =>
          openAgreement(host, kind, { mark: dialog.mark(), line, controls: rows[kind].open }),
        ),
      ),
    ],
  };
}

// The sign-in form. The password leaves its field as soon as it is sent.
import { plainIdentifier } from '../../../../src/shared/text.ts';
import type { SignInHint } from '../../../account/account-panel-types.ts';
import { setDisabled, whileBusy } from '../../../dom/busy.ts';
import { shellButton, shellField, shellInput } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { attachListeners, on } from '../../../dom/listeners.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes, setClass, setText, setTextOrHide, setValue } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import { actionButton } from '../../widgets/action-button.ts';
import { segmentedChoice } from '../../widgets/segmented-choice.ts';
import { recognizeMode, SIGN_IN_MODES, type SignInMode } from './sign-in-modes.ts';
import { stepHeading } from './step-parts.ts';

export function renderSignIn(context: ShellViewContext): Screen {
  const { facade, report, run } = context;
  const lifetime = new AbortController();
  const identifier = createIdentifierField();
  const password = setAttributes(shellInput('', '', 'password'), { required: '', autocomplete: 'current-password' });
  const login = Object.assign(shellButton(SHELL_TEXT.login, null, 'primary'), { type: 'submit' });
  const outcome = setAttributes(shellElement('p'), { role: 'status', hidden: '' });
  const links = [
    actionButton(context, SHELL_TEXT.register, 'register', () => facade.openRegistration().then(follow), 'text'),
    actionButton(
      context,
      SHELL_TEXT.forgotPassword,
      'password-reset',
      () => facade.openPasswordReset().then(follow),
      'text',
    ),
  ];
  const identifierCheck = checkedField(identifier.field, identifier.input, () => identifier.input.placeholder);
  const passwordCheck = checkedField(shellField(SHELL_TEXT.password, password), password, () => '请输入密码');
  const controls = [login, ...identifier.modes.buttons, identifier.input, password, ...links];
  const form = shellElement(
    'form',
    'tf-sign-in-form',
    stepHeading(SHELL_TEXT.loginTitle, SHELL_TEXT.loginNote),
    outcome,
    identifier.modes.element,
    identifierCheck.element,
    passwordCheck.element,
    login,
    shellElement('div', 'tf-setup-row', ...links),
  );
  const foot = shellElement(
    'div',
    'tf-setup-row tf-sign-in-foot',
    shellTextElement('p', `投诉举报：${SHELL_TEXT.complaintAddress}`, 'tf-muted'),
    actionButton(context, '关于汀帆同传', 'about', facade.openAbout, 'text'),
  );

  /** Goes on where a registration or a password reset has ended. */
  function follow(hint: SignInHint | null): void {
    if (!hint || lifetime.signal.aborted) return;
    setTextOrHide(outcome, hint.text);
    setClass(outcome, `tf-message ${hint.tone}`);
    setValue(identifier.input, hint.identifier);
    identifier.recognize();
    password.focus();
  }

  async function submit(): Promise<void> {
    setValue(identifier.input, plainIdentifier(identifier.input.value));
    identifier.recognize();
    if (identifierCheck.passes() && passwordCheck.passes()) await run('login', () => whileBusy(controls, signIn));
  }

  async function signIn(): Promise<void> {
    const secret = password.value;
    password.value = '';
    setTextOrHide(outcome, '');
    setAttributes(form, { 'aria-busy': true });
    try {
      await facade.login(identifier.input.value, secret);
      // Also when the form is gone: a successful sign-in is what takes it away.
      if (!facade.getSnapshot().onboarding.completed) await facade.setOnboarding(1);
    } catch (error) {
      if (!lifetime.signal.aborted) report(error);
    } finally {
      password.value = '';
      setAttributes(form, { 'aria-busy': null });
    }
  }

  form.noValidate = true;
  attachListeners([on(form, 'submit', submit)], report);
  return {
    element: shellElement('div', 'tf-sign-in', form, foot),
    // Autofill may change the field without an event.
    update: identifier.recognize,
    dispose() {
      lifetime.abort();
      password.value = '';
      identifier.forget();
      for (const control of controls) setDisabled(control, true);
    },
  };
}

/** Tells under the field what it lacks, until it is edited or left. The browser's own bubble may not be Chinese. */
function checkedField(field: HTMLElement, input: HTMLInputElement, advice: () => string) {
  const line = setAttributes(shellElement('p', 'tf-message error'), { role: 'alert' });

  function tell(text: string): void {
    setText(line, text);
    setAttributes(input, { 'aria-invalid': text ? true : null });
  }

  for (const type of ['input', 'blur']) input.addEventListener(type, () => tell(''));
  return {
    element: shellElement('div', 'tf-checked-field', field, line),
    passes(): boolean {
      if (input.validity.valid) return true;
      input.focus();
      tell(advice());
      return false;
    },
  };
}

/** One input for both modes. Each mode keeps what was typed for it. */
function createIdentifierField() {
  const typed = new Map<SignInMode, string>();
  let mode: SignInMode = 'phone';
  let composing = false;
  const input = withFocusKey(shellInput(), 'login-identifier');
  const field = shellField('', input);
  const segments = (['phone', 'email'] as const).map((id) => [id, SIGN_IN_MODES[id].segment] as const);
  const modes = segmentedChoice<SignInMode>('登录方式', segments, mode, (chosen) => {
    typed.set(mode, input.value);
    show(chosen, typed.get(chosen) ?? '');
    input.focus();
  });

  function show(next: SignInMode, text: string): void {
    const { label, placeholder, pattern, type } = SIGN_IN_MODES[next];
    mode = next;
    modes.mark(mode);
    setText(field.firstElementChild!, label);
    // A change of the type puts the caret at the start. A new value puts it at the end, where typing goes on.
    input.value = '';
    setAttributes(input, { type, inputmode: type, pattern, placeholder });
    input.value = text;
  }

  function recognize(): void {
    // A change of the field's type would cut off what the input method composes, and the rest would follow as a repeat.
    if (input.disabled || composing) return;
    const recognized = recognizeMode(input.value, mode);
    if (recognized === mode) typed.set(mode, input.value);
    else show(recognized, input.value.trim());
  }

  setAttributes(input, { required: '', maxlength: 254, autocomplete: 'username' });
  for (const type of ['input', 'change', 'compositionend'])
    input.addEventListener(type, (event) => {
      composing = event instanceof InputEvent && event.isComposing;
      recognize();
    });
  show(mode, '');
  return { input, field, modes, recognize, forget: () => typed.clear() };
}

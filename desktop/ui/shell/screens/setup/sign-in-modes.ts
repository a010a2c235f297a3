// The two ways to name an account, and which of them a typed text belongs to.
import { SHELL_TEXT } from '../../../messages/shell-text.ts';

export const SIGN_IN_MODES = {
  phone: {
    segment: '手机号登录',
    label: SHELL_TEXT.phone,
    placeholder: '请输入 11 位手机号',
    pattern: '1[3-9][0-9]{9}',
    type: 'tel',
  },
  email: {
    segment: '邮箱登录',
    label: '邮箱',
    placeholder: '请输入已绑定邮箱',
    pattern: String.raw`[^\s@]+@[^\s@]+\.[^\s@]+`,
    type: 'email',
  },
} as const;

export type SignInMode = keyof typeof SIGN_IN_MODES;

/** The mode changes only for a text that is a whole identifier of the other mode. */
export function recognizeMode(text: string, current: SignInMode): SignInMode {
  const other = current === 'phone' ? 'email' : 'phone';
  return new RegExp(`^${SIGN_IN_MODES[other].pattern}$`).test(text.trim()) ? other : current;
}

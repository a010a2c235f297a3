// The window's own wording of known situations. The lookup lets each of these texts pass unchanged.
import { USER_MESSAGES_BY_CODE } from './code-messages.ts';
import { SESSION_REFUSALS } from './session-refusals.ts';
import { SESSION_STOP_MESSAGES } from './session-stop.ts';

export const GENERIC_FAILURE_MESSAGE = '操作暂未完成，请重试；仍失败时请联系客服。';
export const SUPPORT_REPORT_HINT = '仍失败时请导出问题报告联系客服，无需退出账号或重新注册。';

export const SESSION_NOTICES = {
  startedBilled: '本场翻译已开始，按实际用量扣豆。',
  started: '本场翻译已开始。',
  toppedUp: '充值成功，本场继续。',
} as const;

export const WALLET_REMINDERS = {
  tenMinutes: '余额约还能播 10 分钟，请及时充值；直播中充值立即生效。',
  fiveMinutes: '余额约还能播 5 分钟，请及时充值；直播中充值立即生效。',
  grace: '余额已用完，正在使用宽限，请立即充值，否则本场即将停止。',
} as const;

export const KNOWN_USER_MESSAGES: ReadonlySet<string> = new Set(
  [USER_MESSAGES_BY_CODE, SESSION_STOP_MESSAGES, SESSION_NOTICES, SESSION_REFUSALS, WALLET_REMINDERS].flatMap((texts) =>
    Object.values(texts),
  ),
);

/** A looked-up text with the hint behind it, so that it survives the second lookup of the message line. */
export const SUPPORT_HINTED_MESSAGES: ReadonlySet<string> = new Set(
  [GENERIC_FAILURE_MESSAGE, ...KNOWN_USER_MESSAGES].map((text) => text + SUPPORT_REPORT_HINT),
);

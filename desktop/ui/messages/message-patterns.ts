// Messages that only resemble a known situation, and the text to show for each. The first match applies.
import { USER_MESSAGES_BY_CODE } from './code-messages.ts';
import { LOCAL_FAILURE_RULES } from './local-failures.ts';
import { SESSION_REFUSALS } from './session-refusals.ts';
import { START_REFUSAL_RULES } from './start-refusals.ts';
import { WORKBENCH_REFUSAL_RULES } from './workbench-refusals.ts';

/**
 * userMessage comes here once no code, ready-made text or legacy host text has matched, and takes
 * the first row whose pattern fits, so narrow rows must stand above broad ones. "继续翻译失败：网络中断" fits
 * both the first row and the network row at the end, and gets resumeFailed because that row comes
 * first. In the last row \b keeps "networking" out, while the i flag lets "read econnreset" in.
 * The patterns written here carry no g flag: with it, test() would remember its position in a
 * shared RegExp and could miss the next text.
 */
export const MESSAGE_PATTERN_RULES: readonly (readonly [pattern: RegExp, text: string])[] = [
  [/^继续翻译失败：/, SESSION_REFUSALS.resumeFailed],
  [/真实接口在替换握手阶段/, SESSION_REFUSALS.correctionRefused],
  ...LOCAL_FAILURE_RULES,
  ...START_REFUSAL_RULES,
  ...WORKBENCH_REFUSAL_RULES,
  [/资料词对超过 100 条或 32 KiB|原有会话词表超过 100 条或 32 KiB/, '资料内容过多，请拆分资料或移除部分译法后重试。'],
  [/会员未登录|会员尚未登录|未登录会员|未登录，请登录会员账号/, USER_MESSAGES_BY_CODE.MEMBERSHIP_SESSION_REQUIRED],
  [/未保存密钥|密钥尚未保存/, '翻译服务尚未设置，请检查服务设置。'],
  [
    /会员服务返回了无法识别的数据|服务器返回的信息未通过校验|服务返回的信息暂时无法读取/,
    USER_MESSAGES_BY_CODE.MEMBERSHIP_RESPONSE_INVALID,
  ],
  [/账号已在另一台设备登录|本机已退出/, USER_MESSAGES_BY_CODE.SESSION_REPLACED],
  [/会员已到期/, USER_MESSAGES_BY_CODE.MEMBERSHIP_EXPIRED],
  [/当前账号尚未开通会员/, USER_MESSAGES_BY_CODE.MEMBERSHIP_REQUIRED],
  [/登录已失效|登录已过期|请先登录会员账号/, USER_MESSAGES_BY_CODE.SESSION_INVALID],
  [/账号已切换|账号状态已变化/, USER_MESSAGES_BY_CODE.MEMBERSHIP_REQUEST_STALE],
  [/账号或密码不正确/, USER_MESSAGES_BY_CODE.INVALID_CREDENTIALS],
  [/密码错误次数过多/, USER_MESSAGES_BY_CODE.LOGIN_TEMPORARILY_LOCKED],
  [/验证码不正确|验证码.*过期/, USER_MESSAGES_BY_CODE.VERIFICATION_INVALID],
  [/操作过于频繁|访问繁忙/, USER_MESSAGES_BY_CODE.RESOURCE_BUSY],
  [/(?:模型|可用|翻译)余额不足/, USER_MESSAGES_BY_CODE.WALLET_INSUFFICIENT],
  [/报价.*(?:更新|过期)|平台报价与本场配置不一致/, USER_MESSAGES_BY_CODE.QUOTE_EXPIRED],
  [/平台模型连接未准备完成|平台接口尚未开通|平台模型服务尚未开放/, USER_MESSAGES_BY_CODE.HOSTED_UNAVAILABLE],
  [/已取消平台计费确认，尚未建立模型连接/, '已取消本场计费确认，翻译尚未开始。'],
  [/请先选择平台线路/, '请先选择可用的翻译服务。'],
  [
    /暂时无法连接会员服务|网络(?:连接)?(?:已断开|中断|不可用)|网络恢复后|Failed to fetch|NetworkError|\b(?:ECONNRESET|ENOTFOUND|ETIMEDOUT|offline|network)\b/i,
    USER_MESSAGES_BY_CODE.MEMBERSHIP_UNREACHABLE,
  ],
];

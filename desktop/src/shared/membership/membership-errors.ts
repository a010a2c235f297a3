// The membership codes and their texts. Only the text crosses the bridge, and the window finds the code again by it.

export const ERROR_MESSAGES = {
  MEMBERSHIP_NOT_CONFIGURED: '会员服务尚未配置，请联系管理员',
  MEMBERSHIP_UNREACHABLE: '暂时无法连接会员服务，请重试；仍失败时可导出问题报告联系客服',
  MEMBERSHIP_RESPONSE_INVALID: '会员服务返回了无法识别的数据',
  MEMBERSHIP_REQUEST_STALE: '账号已切换，本次旧请求结果已忽略',
  INVALID_REQUEST: '请求内容不正确，请重新操作',
  MEMBERSHIP_SESSION_REQUIRED: '请先登录会员账号',
  MEMBERSHIP_REQUIRED: '当前账号尚未开通会员',
  MEMBERSHIP_EXPIRED: '会员已到期，请续费后再开始翻译',
  INVALID_CREDENTIALS: '账号或密码不正确',
  INVALID_PASSWORD: '密码需为 8～64 位，并同时包含字母和数字',
  RATE_LIMITED: '操作过于频繁，请稍后重试',
  LOGIN_SUSPENDED: '密码错误次数过多，密码登录已暂停 10 分钟；也可以使用忘记密码',
  LOGIN_TEMPORARILY_LOCKED: '密码错误次数过多，请稍后再试或使用忘记密码',
  DEVICE_LIMIT_REACHED: '近期登录的新设备过多，请稍后再试或联系客服',
  SESSION_INVALID: '登录已失效，请重新登录',
  SESSION_EXPIRED: '登录已过期，请重新登录',
  SESSION_REVOKED: '账号已在另一台设备登录，本机已退出',
  SESSION_REPLACED: '账号已在另一台设备登录，本机已退出',
  ACCOUNT_FROZEN: '账号已被冻结，请联系客服',
  ACCOUNT_CANCELLED: '账号已注销',
  ACCOUNT_CANCELLATION_BLOCKED: '仍有有效会员、待确认补款、未完成订单或退款，请先处理后再注销',
  ATTACHMENT_QUOTA_EXCEEDED: '工单图片存储空间已达上限，请联系管理员',
  ACCOUNT_EXISTS: '该手机号已经注册，请直接登录',
  VERIFICATION_INVALID: '验证码不正确、已过期或已经使用，请重新获取',
  VERIFICATION_COOLDOWN: '验证码发送过于频繁，请稍后再试',
  VERIFICATION_RATE_LIMITED: '验证码发送次数已达上限，请稍后再试',
  NOTIFICATION_NOT_CONFIGURED: '短信或邮件发送服务尚未配置，请联系管理员',
  NOTIFICATION_DELIVERY_FAILED: '验证码发送失败，请稍后重试',
  VERIFICATION_SEND_TIMEOUT: '验证码请求没有及时完成，请稍后重试',
  EMAIL_IN_USE: '该邮箱已绑定其他账号',
  EMAIL_ALREADY_BOUND: '当前账号已绑定其他邮箱，如需换绑请重新获取新邮箱验证码',
  AGREEMENT_NOT_CONFIGURED: '会员与充值服务协议尚未配置，暂时不能购买',
  AGREEMENT_REQUIRED: '请先阅读并同意会员与充值服务协议和退款规则',
  AGREEMENT_VERSION_MISMATCH: '会员与充值服务协议已更新，请重新阅读并同意',
  CONSENT_REQUIRED: '请先阅读并完成该功能的单独同意',
  AI_OPENING_REQUIRED: '开场语音提示尚未完成，请重新开始本场同传。',
  AI_OPENING_TTS_NOT_CONFIGURED: '当前线路尚未配置开场语音提示，请联系客服。',
  AI_OPENING_LANGUAGE_UNSUPPORTED: '当前语言的开场语音提示尚未开放。',
  AUTO_RENEW_NOT_CONFIGURED: '自动续费暂未开放。',
  PLAN_NOT_FOUND: '所选套餐不存在，请重新选择',
  PLAN_UNAVAILABLE: '所选套餐尚未开售',
  PAYMENT_NOT_CONFIGURED: '该支付渠道尚未配置，暂时不能生成付款二维码',
  PAYMENT_QR_INVALID: '支付二维码格式校验失败，请勿扫码并联系管理员',
  PAYMENT_CREATION_IN_PROGRESS: '付款二维码正在生成，请稍后重试',
  ORDER_NOT_FOUND: '订单不存在或不属于当前账号',
  ORDER_NOT_PAYABLE: '该订单当前不能继续付款，请重新生成订单',
  ORDER_IDEMPOTENCY_CONFLICT: '本次下单信息已变化，请重新生成订单',
  TICKET_NOT_FOUND: '工单不存在或不属于当前账号',
  TICKET_CLOSED: '工单已经关闭，不能继续回复；如仍需帮助请新建工单',
  TICKET_OPEN_LIMIT: '最多只能同时保留 3 个未关闭工单，请先关闭或等待处理',
  TICKET_CREATE_LIMIT: '24 小时内最多新建 10 个工单，请稍后再试',
  SUPPORT_REPORT_CONFLICT: '本次报告编号已被使用，请重新打开软件后提交，或导出报告联系客服',
  SUPPORT_REPORT_EXPIRED: '这份报告已按保留期限清理，请重新打开软件后提交当前问题，或导出报告',
  SUPPORT_REPORT_INVALID: '报告格式暂不受服务器支持，请导出到本机并联系客服',
  TICKET_ATTACHMENT_INVALID: '图片无效；仅支持 JPEG、PNG、WebP，且每张不超过 5 MB',
  TICKET_ATTACHMENT_LIMIT: '每个工单最多上传 3 张图片',
  TICKET_ATTACHMENT_NOT_FOUND: '工单图片不存在或不属于当前账号',
  TICKET_ATTACHMENT_NOT_CONFIGURED: '工单图片服务尚未配置，请先提交文字说明',
  REFUND_NOT_FOUND: '退款申请不存在或不属于当前账号',
  REFUND_UNAVAILABLE: '该订单当前不符合退款申请条件',
  REFUND_ALREADY_OPEN: '该订单已有未结束的退款申请',
  REFUND_BLOCKED_BY_LATER_ORDER: '请先处理后购买的续费订单，再申请这笔订单退款',
  REFUND_NOT_WITHDRAWABLE: '退款已进入不可撤回阶段',
  MEMBERSHIP_ALREADY_PAUSED: '会员权益已经暂停，不能重复提交退款',
  LEASE_NOT_FOUND: '本场会员授权已失效，翻译将停止',
  LEASE_INACTIVE: '本场会员授权已结束，翻译将停止',
  HOSTED_UNAVAILABLE: '平台接口尚未开通，请使用自备 API 或联系管理员',
  RESOURCE_BUSY: '访问繁忙，请稍后再试',
  ADMISSION_BUSY: '访问繁忙，请稍后再试',
  PRICE_UNAVAILABLE: '当前平台报价不可用，请刷新后重试',
  QUOTE_EXPIRED: '平台报价已更新或过期，请重新确认计费',
  ACTIVE_TASK_CONFLICT: '上一场还在收尾，请约 3 分钟后再开始；如另一台设备正在翻译，请先在那台设备上停止',
  START_REQUEST_CONFLICT: '本次平台启动信息已变化，请重新确认报价',
  WALLET_INSUFFICIENT: '模型余额不足，请先补充模型余额',
  MODEL_CAPABILITY_UNSUPPORTED: '所选平台模型尚不支持当前语言、音色或配置',
  METER_UNAVAILABLE: '该平台模型尚未开放准确计量',
  COMPANY_TEST_FUNDING_REVOKED: '本账号的测试额度已停用，请联系客服',
} as const;

/**
 * Derived from the keys of the table, so a new entry there extends this union by itself, and
 * removing one breaks the compilation wherever its name is still written as this type.
 */
export type MembershipErrorCode = keyof typeof ERROR_MESSAGES;

/**
 * A second text for "PRICE_UNAVAILABLE". It is not in the table above, so `membershipErrorText`
 * never returns it, but `LEGACY_MESSAGE_CODES` has a pair that leads from it to that code.
 */
export const ROUTE_CHANGED_MESSAGE = '直连线路已变化，请刷新服务列表';

/** The service may send codes that this version has no text for. No other text follows, so this one says what to do. */
export function membershipErrorText(code: string): string {
  // The code can be any string, so only own keys count: a plain index with "constructor" would
  // find an inherited member and return a function instead of a text. The check also makes the
  // cast below true. The fallback text has no pair in `LEGACY_MESSAGE_CODES`, so an unknown code
  // cannot be recovered from it.
  return Object.hasOwn(ERROR_MESSAGES, code)
    ? ERROR_MESSAGES[code as MembershipErrorCode]
    : '会员服务暂时无法完成请求，请稍后重试；仍失败时请联系客服。';
}

/**
 * Codes left out of the reverse list: their texts are shown, but lead to no code there. The set is
 * typed as `string` so that `has` accepts the plain keys from `Object.entries`, while `satisfies`
 * still rejects a name that the table does not have.
 */
const NOT_FOUND_BY_TEXT = new Set<string>([
  'VERIFICATION_SEND_TIMEOUT',
  'CONSENT_REQUIRED',
  'AI_OPENING_REQUIRED',
  'AI_OPENING_TTS_NOT_CONFIGURED',
  'AI_OPENING_LANGUAGE_UNSUPPORTED',
  'AUTO_RENEW_NOT_CONFIGURED',
  'COMPANY_TEST_FUNDING_REVOKED',
] satisfies MembershipErrorCode[]);

/** Maps a text back to its code. If two codes share a text, the first pair applies. */
export const LEGACY_MESSAGE_CODES: readonly (readonly [text: string, code: string])[] = Object.entries(ERROR_MESSAGES)
  .filter(([code]) => !NOT_FOUND_BY_TEXT.has(code))
  .flatMap(([code, text]) => {
    // The one code with two texts, which gives two pairs. The other codes that pass the filter
    // give one each.
    const texts = code === 'PRICE_UNAVAILABLE' ? [text, ROUTE_CHANGED_MESSAGE] : [text];
    // `flatMap` removes only the outer array, so each pair stays whole, and `as const` keeps it a
    // tuple of two. Pairs follow the order of the table: the text shared by "SESSION_REVOKED" and
    // "SESSION_REPLACED" yields two pairs, and a search from the start finds "SESSION_REVOKED". A
    // `Map` built from this list would keep the last pair instead, here "SESSION_REPLACED".
    return texts.map((known) => [known, code] as const);
  });

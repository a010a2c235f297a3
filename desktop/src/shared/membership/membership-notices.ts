// Failures of the account's requests that the seller can mend. The main window shows them unchanged.

export const MEMBERSHIP_NOTICES = {
  signInNotRemoved: '已退出登录，但本机保存的登录信息未能删除，请检查本机存储',
  browserNotOpened: '浏览器未能打开，请检查默认浏览器后重试。',
  protocolIsFixed: '已保存的连接不能更换协议，请新建连接',
  noRechargeAddress: '该连接尚未填写充值网址',
} as const;

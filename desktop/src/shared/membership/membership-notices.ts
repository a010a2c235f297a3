// Failures of the account's requests that the seller can mend. The main window shows them unchanged.

export const MEMBERSHIP_NOTICES = {
  signInNotRemoved: '已退出登录，但本机保存的登录信息未能删除，请检查本机存储',
  browserNotOpened: '浏览器未能打开，请检查默认浏览器后重试。',
  wishNotKept: '本机暂时无法保存这次操作的记录，因此没有提交。请检查磁盘空间，或重启软件后再试。',
  cancellationUnconfirmed: '注销申请可能已经提交，但没有收到确认。请先查看“注销申请进度”，不要重复申请。',
  refundUnconfirmed: '退款申请没有得到确认。可以再次提交，不会重复退款；也可以在余额明细中核对。',
  protocolIsFixed: '已保存的连接不能更换协议，请新建连接',
  noRechargeAddress: '该连接尚未填写充值网址',
} as const;

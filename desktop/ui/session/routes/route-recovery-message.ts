// What the seller reads while the platform route replaces its connection.

const RETRYING = '平台账号暂不可用，正在请求同模型的新连接；这段输入会跳过，不会重放。';
const RETRY_READY = '同模型连接已恢复，继续接收新输入；本场费用规则保持不变。';

const MESSAGES: ReadonlyMap<string, string> = new Map([
  ['DIRECT_READY', '平台同传已连接，可以继续说话。'],
  ['DIRECT_RETRYING', RETRYING],
  ['HOSTED_RETRYING', RETRYING],
  ['DIRECT_RETRY_READY', RETRY_READY],
  ['HOSTED_RETRY_READY', RETRY_READY],
]);

export function routeRecoveryMessage(code: string): string | null {
  return MESSAGES.get(code) ?? null;
}

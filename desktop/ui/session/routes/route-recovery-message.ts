// What the seller reads while the platform route replaces its connection.

const RETRYING = '正在请求同模型的新连接；这段时间说的话会暂存，恢复后按顺序补上。';
const RETRY_READY = '同模型连接已恢复，暂存的话正在按顺序补上；本场费用规则保持不变。';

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

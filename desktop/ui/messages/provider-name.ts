// The name under which the seller knows a speech provider.

export function providerDisplayName(provider: string | null | undefined): string {
  if (provider === 'volcengine') return '豆包';
  return provider === 'qwen' ? '千问' : '无';
}

// Which addresses may be trusted with the member's password.
import { isLoopbackHostname } from '../../shared/loopback.ts';

/** The address without a final slash; an empty one stays empty and means "not configured". */
export function serviceAddress(text: string): string {
  if (!text.trim()) return '';
  const url = URL.parse(text.trim());
  if (!url) throw new Error('会员服务地址格式不正确');
  if (url.username || url.password || url.search || url.hash)
    throw new Error('会员服务地址不能包含账号、密码、查询参数或片段');
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && isLoopbackHostname(url.hostname)))
    throw new Error('正式会员服务必须使用 HTTPS；开发环境只允许本机 HTTP');
  return url.origin + url.pathname.replace(/\/+$/, '');
}

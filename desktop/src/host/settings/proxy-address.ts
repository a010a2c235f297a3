// Which addresses an enterprise proxy may have.
import type { ProxyValidation } from '../../shared/host/settings.ts';
import { isLoopbackHostname } from '../../shared/loopback.ts';
import { plainString } from '../../shared/text.ts';

/**
 * An empty address is valid and means no proxy. Anything that fails comes back as a result with a
 * message, not as an exception.
 */
export function validateProxyBaseUrl(address: unknown): ProxyValidation {
  const text = plainString(address, 2048);
  if (!text) return { ok: true, value: '', kind: 'unset' };
  const url = URL.parse(text);
  if (!url) return { ok: false, error: '代理地址格式不正确' };
  if (url.username || url.password) return { ok: false, error: '代理地址不能包含账号或密码' };

  const local = isLoopbackHostname(url.hostname);
  if (url.protocol !== 'https:' && !(local && url.protocol === 'http:'))
    return { ok: false, error: '正式代理必须使用 HTTPS；本机开发只允许 localhost 或 127.0.0.1' };
  return { ok: true, value: url.origin + url.pathname.replace(/\/+$/, ''), kind: local ? 'local' : 'https' };
}

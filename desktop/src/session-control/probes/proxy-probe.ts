// Asks an enterprise proxy for its status. The proxy is outside input: its answer is bounded in time, size and content.
import { boundedRequest } from '../../base/bounded-request.ts';
import { errorMessage } from '../../shared/errors.ts';
import type {
  ProxyProbeResult,
  ProxyProviderStatus,
  ProxyStatus,
} from '../../shared/session-control/connection-probe.ts';
import type { Timers } from '../../shared/timers.ts';
import { asRecord, type PlainRecord } from '../../shared/values.ts';
import type { SessionControlPorts } from '../ports.ts';

const TIMEOUT_MS = 8000;
const MAX_REPLY_BYTES = 1024 * 1024;
const FAILED = '安全代理连接失败';

/**
 * An empty string counts as text and stays empty; the fallback is for values of another type.
 * Longer text is cut, not refused.
 */
const textOr = (value: unknown, maximum: number, fallback = '') =>
  typeof value === 'string' ? value.slice(0, maximum) : fallback;

/**
 * Builds a new object from named fields, so anything else the proxy sends is dropped. The sample
 * rate must be a real number: the string "24000" gives 0.
 */
function providerStatusOf(status: PlainRecord): ProxyProviderStatus {
  return {
    configured: Boolean(status.configured),
    label: textOr(status.label, 80, '未知'),
    detail: textOr(status.detail, 240),
    audioSampleRate: Number.isFinite(status.audioSampleRate) ? Number(status.audioSampleRate) : 0,
    splitTtsConfigured: Boolean(status.splitTtsConfigured),
    splitTtsVoice: textOr(status.splitTtsVoice, 40),
  };
}

/**
 * Fixes the shape of the status before it is logged or returned, so `probeProxy` can read both
 * providers without further checks.
 */
export function sanitizedProviderStatus(reply: unknown): ProxyStatus {
  const { build, qwen, volcengine } = asRecord(reply);
  return {
    build: textOr(build, 80, 'unknown'),
    qwen: providerStatusOf(asRecord(qwen)),
    volcengine: providerStatusOf(asRecord(volcengine)),
  };
}

async function askForStatus(proxyBaseUrl: string, timers: Timers): Promise<ProxyStatus> {
  // The leading slash makes the path start at the host, so a path in the base address is not kept.
  const { body } = await boundedRequest(new URL('/api/providers/status', proxyBaseUrl), {
    fetch,
    headers: { accept: 'application/json', 'cache-control': 'no-store' },
    timers,
    timeoutMs: TIMEOUT_MS,
    timeoutError: () => new Error('安全代理连接超时'),
    maxBytes: MAX_REPLY_BYTES,
    // An error status is refused here, so the body of an error page is not taken for a status.
    checkHead({ ok, status }) {
      if (!ok) throw new Error(`代理状态接口返回 HTTP ${status}`);
    },
  });
  if (!body) throw new Error(FAILED);
  // A reply that is not JSON throws here, and `probeProxy` logs and reports it like a failed
  // connection.
  return sanitizedProviderStatus(JSON.parse(new TextDecoder().decode(body)));
}

export async function probeProxy(
  { settings, timers, log, now }: SessionControlPorts,
  address: unknown,
): Promise<ProxyProbeResult> {
  // Address problems are thrown before the request is sent and before the log is written, so each
  // "proxy.probe" record stands for an attempted request.
  const proxy = settings.validateProxyBaseUrl(address);
  if (!proxy.ok) throw new Error(proxy.error);
  const { value: proxyBaseUrl, kind: proxyKind } = proxy;
  // Validation can succeed with an empty value, and no URL could be built from that.
  if (!proxyBaseUrl) throw new Error('请先填写项目方安全代理地址');

  const sentAt = now();
  // The failure is logged and then thrown again with its cause. An error without a message gets
  // the general text, so the user does not see an empty one.
  const status = await askForStatus(proxyBaseUrl, timers).catch((cause: unknown) => {
    const message = errorMessage(cause) || FAILED;
    log('proxy.probe', { outcome: 'failed', proxyKind, message });
    throw new Error(message, { cause });
  });
  // The time covers the whole exchange, including reading and parsing the reply.
  const latencyMs = now() - sentAt;
  // The record holds the kind of proxy but not its address.
  log('proxy.probe', {
    outcome: 'passed',
    proxyKind,
    latencyMs,
    qwenConfigured: status.qwen.configured,
    volcengineConfigured: status.volcengine.configured,
    build: status.build,
  });
  return { ok: true, latencyMs, proxyBaseUrl, proxyKind, status };
}

// The connection check without a saved connection: a real call to the provider, or only the status of the proxy.
import type { RequestOf } from '../../shared/bridge/bridge-sides.ts';
import { OUTPUT_MODES, type OutputMode } from '../../shared/host/settings.ts';
import type { ConnectionProbeResult } from '../../shared/session-control/connection-probe.ts';
import { isOneOf } from '../../shared/values.ts';
import type { SessionControlPorts } from '../ports.ts';
import { probeProxy } from './proxy-probe.ts';

/**
 * The bridge allows this request to be absent, so a caller has to settle that case before calling
 * the probes.
 */
export type ProbeRequest = NonNullable<RequestOf<'probeConnection'>>;

export interface ProbeSubject {
  readonly targetLanguage: string;
  readonly outputMode: OutputMode;
}

/**
 * Never rejects a request: a language that is not a string gives way to the default, and an
 * unknown or missing mode becomes voice. Only the type of the language is checked, so an empty
 * string is kept as it is. The priority check uses the same rules.
 */
export function probeSubjectOf({ targetLanguage, outputMode }: ProbeRequest, defaultLanguage: string): ProbeSubject {
  return {
    targetLanguage: typeof targetLanguage === 'string' ? targetLanguage : defaultLanguage,
    outputMode: isOneOf(outputMode, OUTPUT_MODES) ? outputMode : 'voice',
  };
}

export async function probeConnection(
  ports: SessionControlPorts,
  request: ProbeRequest,
): Promise<ConnectionProbeResult> {
  const { providers, log } = ports;
  const settings = ports.settings.current();
  const { targetLanguage, outputMode } = probeSubjectOf(request, settings.targetLanguage);
  if (request.connectionMode === 'proxy') {
    // The `||` makes an empty address in the request fall back to the saved one, just like a
    // missing one.
    const proxy = await probeProxy(ports, request.proxyBaseUrl || settings.proxyBaseUrl);
    return { ...proxy, connectionMode: 'proxy', outputMode, actualProviderCall: false };
  }

  // Anything other than the exact word "volcengine", a missing provider included, means Qwen.
  const provider = request.provider === 'volcengine' ? 'volcengine' : 'qwen';
  // A rejected probe leaves through here, so neither the log record nor the result below is
  // produced for it.
  const result = await providers.probe(provider, targetLanguage, outputMode);
  const statuses = await providers.statuses();
  const { actualProviderCall, splitTtsReady, integratedAudioSessionReady, skipped = false } = result;
  // The defaults apply to undefined only. A probe that gives no separate translation time lends
  // its total to it, and a missing voice time becomes null.
  const { translationLatencyMs = result.latencyMs, ttsLatencyMs = null } = result;
  log('connection.probe_completed', {
    speechProvider: provider,
    speechProviderSelection: 'single',
    outputMode,
    targetLanguage,
    translationProbed: !skipped,
    ttsProbed: splitTtsReady,
    actualProviderCall,
    automaticCrossProviderFailover: false,
  });
  // The overall latency is the slower of the two parts, not their sum: 300 ms for translation and
  // 450 ms for voice give 450, and without a voice time the result is 300. The two fields about
  // integrated audio appear only when the probe reported on it.
  return {
    ok: true,
    connectionMode: 'direct',
    outputMode,
    actualProviderCall,
    latencyMs: Math.max(translationLatencyMs, ttsLatencyMs ?? 0),
    translationLatencyMs,
    ttsLatencyMs,
    splitTtsReady,
    ...(integratedAudioSessionReady !== undefined && { integratedAudioSessionReady, audioVerified: false }),
    skipped,
    gatewayBaseUrl: providers.gatewayBaseUrl,
    status: { build: 'desktop-direct-v1', ...statuses },
  };
}

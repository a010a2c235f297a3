// The priority check as a request to the host: on the seller's own keys, logged, and with a status for each provider.
import { PROVIDERS, type DirectStatus, type ProviderId } from '../../shared/providers/provider-types.ts';
import { recordOf } from '../../shared/values.ts';
import type { SessionControlPorts } from '../ports.ts';
import { probeSubjectOf, type ProbeRequest, type ProbeSubject } from './connection-probe.ts';
import { priorityResultOf, probeProviderPriority, UNCHECKED, type ProviderCheck } from './provider-priority.ts';

/**
 * Marks the status of both the refusal and the real answer, so a reader can tell them from a plain
 * connection check.
 */
const BUILD = 'desktop-direct-priority-v1';

/**
 * The log record takes these fields and no others from the result, so latencies and the nested
 * results of each provider stay out of it. A new field of the result is not logged until it is
 * named here.
 */
const LOGGED_FIELDS = [
  'primaryProvider',
  'standbyProvider',
  'activeProvider',
  'fallbackUsed',
  'selectionPhase',
  'reasonCode',
  'primaryReasonCode',
  'standbyReasonCode',
  'outputMode',
  'targetLanguage',
  'actualProviderCall',
  'automaticCrossProviderFailover',
] as const;

/**
 * Answers with an ordinary failed result instead of throwing. Two unchecked providers give the
 * full shape with no active provider, and the later properties then replace its general reason.
 * The primary and standby reason codes stay "none", because neither provider was asked.
 */
function proxyRefusal(subject: ProbeSubject) {
  const reasonCode = 'direct_priority_probe_required';
  return {
    ...priorityResultOf(subject, UNCHECKED, UNCHECKED),
    connectionMode: 'proxy',
    reasonCode,
    reasonCodes: [reasonCode],
    status: { build: BUILD, qwen: null, volcengine: null },
  };
}

/**
 * The order matters, since a check that is ok is also configured in the usual case and must get
 * the first wording. A null `configured` (key not looked up, or lookup failed) shares the last
 * wording with a key that is missing.
 */
function wordsFor({ ok, configured }: ProviderCheck): Pick<DirectStatus, 'label' | 'detail'> {
  if (ok) return { label: '本次真实检查已通过', detail: '当前顺序预检已取得真实厂商响应' };
  if (configured) return { label: '本机密钥已配置', detail: '当前顺序预检未通过' };
  return { label: '本次未检查或未配置', detail: '未向该厂商发起网络检查' };
}

function statusOf(
  { settings, providers }: SessionControlPorts,
  provider: ProviderId,
  check: ProviderCheck,
): DirectStatus {
  const { qwen, volcengine } = settings.current().providerConfigs;
  // The check knows three states, but the status knows two, so null counts as not configured here.
  const configured = check.configured === true;
  return {
    configured,
    ...wordsFor(check),
    audioSampleRate: providers.publicProviderCatalog()[provider].outputSampleRate,
    splitTtsConfigured: check.splitTtsReady === true,
    splitTtsVoice: provider === 'qwen' ? qwen.voice : volcengine.ttsVoice,
    connectionReady: check.ok,
    credentialReady: configured,
  };
}

export async function answerPriorityRequest(ports: SessionControlPorts, request: ProbeRequest) {
  const { providers, settings, log } = ports;
  const subject = probeSubjectOf(request, settings.current().targetLanguage);
  // The refusal comes before any key lookup, provider call or log record.
  if (request.connectionMode === 'proxy') return proxyRefusal(subject);

  // These functions are called without `providers` in front of them, so they must not depend on
  // `this`.
  const { credentialStatus: getCredentialStatus, probe: probeProvider, gatewayBaseUrl } = providers;
  // Failed lookups and failed probes come back as reason codes, so this request needs no catch of
  // its own and a failed check is logged like a passed one.
  const result = await probeProviderPriority({ ...subject, getCredentialStatus, probeProvider });
  const outcome = result.ok ? 'passed' : 'failed';
  log('connection.priority_probe_completed', { outcome, ...recordOf(LOGGED_FIELDS, (field) => result[field]) });
  const statuses = recordOf(PROVIDERS, (provider) => statusOf(ports, provider, result.providerResults[provider]));
  return { ...result, connectionMode: 'direct', gatewayBaseUrl, status: { build: BUILD, ...statuses } };
}

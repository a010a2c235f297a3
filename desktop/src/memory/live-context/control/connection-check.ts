// The real connection test: one call about a made-up product, so that nothing of the seller's is sent.
import { codedError } from '../../../shared/errors.ts';
import type { ContextConnectionCheck, ContextTextConnection } from '../../../shared/memory/context-memory.ts';
import type { LiveContextSource } from '../buffer/records.ts';
import type { TokenUsage } from '../live-context-text-client.ts';
import type { ContextMemory } from './context-memory-control.ts';
import type { ContextMemoryPorts } from './ports.ts';

/**
 * Has the form of speech, with product id and version both empty, so no approved product is
 * needed. The text holds word for word the subject and the material that the check below looks
 * for.
 */
const SAMPLE: LiveContextSource = {
  sourceId: 'connection-check',
  kind: 'speech-final',
  productId: '',
  productVersion: '',
  text: '青云保温杯的杯身是不锈钢，不适用于微波炉。',
};

export interface ConnectionCheckRequest {
  readonly connection: ContextTextConnection;
  /** Throws when the test is no longer wanted. */
  readonly check: () => void;
}

export async function checkConnection(
  { fetchFn, timers, log }: ContextMemoryPorts,
  { textModel, stopSignal }: ContextMemory,
  { connection, check }: ConnectionCheckRequest,
): Promise<ContextConnectionCheck> {
  let usage: TokenUsage | undefined;
  let requestAttempted = false;
  const organize = textModel.createOrganizer({
    getConnection() {
      // Throws in place of handing over the connection once the test is unwanted.
      check();
      return connection;
    },
    fetchFn(url, init) {
      // Set before the call, so a request that fails still counts as attempted in the failure log.
      requestAttempted = true;
      return fetchFn(url, init);
    },
    onUsage: (reported) => (usage = reported),
    timers,
  });

  const startedAt = performance.now();
  try {
    // The signal is fetched at the call, because each stop aborts the current one and puts a new
    // one in its place.
    const { facts } = await organize({ sources: [SAMPLE], signal: stopSignal() });
    // A test cancelled during the call fails here, even if good facts came back.
    check();
    // One fact must meet both conditions; an empty list fails.
    if (!facts.some(({ subject, quote }) => subject === '青云保温杯' && quote.includes('不锈钢')))
      throw codedError('CONTEXT_SAMPLE_NOT_EXTRACTED');
  } catch (cause) {
    log('memory.context_connection_checked', { outcome: 'failed', requestAttempted, rawTextPersisted: false });
    throw new Error('文本接口检查未通过或已取消，请检查区域、模型权限、余额和独立密钥；同传设置未变', { cause });
  }
  // A count that was not reported becomes null, while a reported 0 stays 0.
  const passed = {
    outcome: 'passed',
    actualProviderCall: true,
    latencyMs: Math.round(performance.now() - startedAt),
    promptTokens: usage?.prompt_tokens ?? null,
    completionTokens: usage?.completion_tokens ?? null,
  } as const;
  log('memory.context_connection_checked', passed);
  return passed;
}

// Starts and stops the services around a session. A sale can go on without any of them, so their failures are logged
// and never fail the start.
import { errorMessage } from '../../shared/errors.ts';
import type { ConnectionMode } from '../../shared/host/settings.ts';
import type { CorrectionReview } from '../../shared/memory/session-memory-types.ts';
import type { EndedRuntimeSession, RuntimeSessionRecord } from '../../shared/session-control/runtime-session.ts';
import { deepFreeze, textOf } from '../../shared/values.ts';
import type { SessionControlPorts as Ports } from '../ports.ts';
import type { StartRequest } from './start/start-request.ts';

export function resetBusinessAssistant({ business, push }: Ports): void {
  business.reset();
  push('onBusinessAssistantEvent', { kind: 'session-reset' });
}

export function beginWorkingMemory({ memory, log }: Ports, record: RuntimeSessionRecord, scope: unknown): void {
  const session = { sessionId: record.id, targetLanguage: record.targetLanguage, scope };
  try {
    memory.beginSession(session);
  } catch (error) {
    log('memory.working_session_fallback', { reason: errorMessage(error), blockedLivePath: false });
    tryWorkingMemory(memory, session);
  }
}

export function tryWorkingMemory(memory: Ports['memory'], session: Parameters<Ports['memory']['beginSession']>[0]) {
  try {
    memory.beginSession(session);
  } catch {
    // This was the second attempt, and the first failure is logged. The session runs without working memory.
  }
}

/** Returns null when the memory fails. */
export function endWorkingMemory({ memory, log }: Ports, sessionId: string): CorrectionReview | null {
  try {
    return memory.endSession(sessionId).correctionReview;
  } catch (error) {
    log('memory.working_session_clear_failed', { reason: errorMessage(error) });
    return null;
  }
}

/** Never fails, and nobody waits for it. */
export async function activateLiveContext({ memory, log }: Ports, sessionId: string, keepExisting: boolean) {
  try {
    memory.syncLiveContextProductSources();
    await memory.activateContextMemory(sessionId, keepExisting);
  } catch {
    memory.stopContextMemory('failed');
    log('memory.context_activation_failed', { blockedLivePath: false });
  }
}

export function beginBlindTestSession(
  { blindTest, settings }: Ports,
  record: RuntimeSessionRecord,
  request: StartRequest,
  connectionMode: ConnectionMode,
): void {
  if (!blindTest) return;
  const { provider, targetLanguage, outputMode } = record;
  const running = { ...settings.current(), provider, targetLanguage, outputMode, connectionMode };
  const context = {
    settingsSnapshot: structuredClone(settings.sanitizeSettings(running)),
    preflightProviderCallObserved: request.preflightProviderCallObserved === true,
    priorSegmentBlindSampleMayHaveBeenObserved: request.priorSegmentBlindSampleMayHaveBeenObserved === true,
    publicChatStartDispatchedBeforeFreeze: running.publicChat.enabled,
  };
  blindTest.beginSession(record.id, deepFreeze(context));
}

export function connectPublicChat({ publicChat, settings, log, push }: Ports): void {
  if (!settings.current().publicChat.enabled) return;
  publicChat.start().catch((failure: unknown) => {
    const error = errorMessage(failure) || '公屏双向翻译启动失败';
    const at = new Date().toISOString();
    log('public_chat.start_failed', { reason: error });
    push('onPublicChatEvent', { kind: 'startup-error', at, detail: { error }, status: publicChat.snapshot() });
  });
}

/** Returns false when the session's sentences will not be saved. Original output has none to save. */
export async function beginHistory(ports: Ports, record: RuntimeSessionRecord, request: StartRequest) {
  const { id, startedAt, targetLanguage, outputMode } = record;
  if (outputMode === 'original') return true;
  const sourceLanguage = textOf(request.sourceLanguage) || ports.settings.current().sourceLanguage;
  try {
    await ports.memory.beginHistory(id, { startedAt, sourceLanguage, targetLanguage, rehearsal: false });
    return true;
  } catch {
    ports.log('translation_history.save_unavailable', { rawTextPersisted: false });
    return false;
  }
}

/** Never fails. */
export async function endHistory({ memory, log, push }: Ports, { id, reason }: EndedRuntimeSession): Promise<void> {
  try {
    await memory.endHistory(id, reason);
  } catch {
    log('translation_history.save_unavailable', { rawTextPersisted: false });
    push('onTranslationHistoryWarning', { message: '本场翻译记录未能完整保存，请检查本机存储空间。' });
  }
}

/**
 * Stops what a standby session would have inherited: live context, public chat, comments and current product. Never
 * fails: a store that does must not keep the session's lease open.
 */
export function stopSessionServices(ports: Ports, reason: string): void {
  const { memory, publicChat, business, products, settings, push, log } = ports;
  const steps = {
    liveContext: () => memory.stopContextMemory(settings.current().contextMemoryEnabled ? 'idle' : 'disabled'),
    publicChat: () => publicChat.stop(reason),
    businessAssistant: () => business.reset(),
    currentProduct: () => products.clearCurrentProduct({ reason: 'runtime-stopped' }),
    productKnowledge: () => products.publishProductKnowledge('session-current-product-cleared'),
    window: () => push('onBusinessAssistantEvent', { kind: 'session-reset' }),
  };
  for (const [step, run] of Object.entries(steps)) {
    try {
      run();
    } catch (error) {
      log('runtime.service_stop_failed', { step, message: errorMessage(error) });
    }
  }
}

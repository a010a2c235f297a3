// The state of the context memory ("本场记忆"): whose opt-in holds, when the buffer is on, and through which connection.
// Nothing here fails a session: every failure ends in a state word and a log record.
import { sha256Digest } from '../../../base/digest.ts';
import { codedError } from '../../../shared/errors.ts';
import { Generation, markValue, type Mark } from '../../../shared/generation.ts';
import { CONTEXT_TEXT_MODEL, DEFAULT_CONTEXT_ENDPOINT } from '../../../shared/memory/context-memory.ts';
import type * as Context from '../../../shared/memory/context-memory.ts';
import type { LiveContextOptions } from '../live-context-memory.ts';
import type { ContextMemoryPorts } from './ports.ts';
import { createProductFeed } from './product-feed.ts';
import { checkedContextConfig, createTextModel } from './text-model.ts';

export function createContextMemory(ports: ContextMemoryPorts) {
  const { buffer, optIn, accountScope, liveSessionId, fetchFn, timers, log } = ports;
  const textModel = createTextModel(ports);
  const productFeed = createProductFeed(ports);
  const activations = new Generation();
  let memberEpoch = 0;
  let state: Context.ContextMemoryState = 'disabled';
  /** Set exactly while the buffer is switched on. */
  let running: { readonly connection: Context.ContextTextConnection; readonly account: Mark } | null = null;
  let untilStop = new AbortController();

  /** Empty while signed out. */
  const contextMemoryOwnerHash = () => accountScope() && sha256Digest(`context-memory:${accountScope()}`);

  function contextMemoryEnabledForMember(): boolean {
    const owner = contextMemoryOwnerHash();
    return optIn().contextMemoryEnabled && owner !== '' && owner === optIn().contextMemoryOwnerHash;
  }

  function contextMemoryStatus(): Context.ContextMemoryStatusRecord {
    const status = buffer().getLiveContextStatus(liveSessionId() ?? '');
    const { bufferCount, factCount, inFlight, lastOutcome, omittedSourceCount, failedBatchCount } = status;
    const active = status.enabled && status.sessionActive;
    return { active, state, bufferCount, factCount, inFlight, lastOutcome, omittedSourceCount, failedBatchCount };
  }

  function publishContextMemoryStatus(next = state): void {
    state = next;
    ports.onStatus(contextMemoryStatus());
  }

  function stopContextMemory(next: Context.ContextMemoryState = 'disabled'): void {
    activations.advance();
    productFeed.end();
    untilStop.abort();
    untilStop = new AbortController();
    state = next;
    if (running) buffer().setLiveContextEnabled(false);
    running = null;
    publishContextMemoryStatus();
  }

  /** Stale after a stop, which every change of the member causes too. */
  function markState(): Mark {
    const marks = [activations.mark(), markValue(accountScope)];
    return { isCurrent: () => marks.every((mark) => mark.isCurrent()) };
  }

  async function readConnection(): Promise<Context.ContextTextConnection | null> {
    const stored = await ports.connection.read();
    return stored && Object.freeze({ ...checkedContextConfig(stored), apiKey: stored.apiKey ?? '' });
  }

  function becomeReady(): void {
    productFeed.syncLiveContextProductSources();
    publishContextMemoryStatus('ready');
  }

  /** With `preserve`, a standby session goes on with what the session before it has gathered. */
  async function activateContextMemory(sessionId: string, preserve: boolean): Promise<void> {
    if (!contextMemoryEnabledForMember()) return;
    if (preserve && running?.account.isCurrent() && contextMemoryStatus().active) {
      activations.advance();
      return becomeReady();
    }
    stopContextMemory('preparing');
    const activation = markState();
    try {
      if (!textModel.hasTokenizer()) throw codedError('CONTEXT_NOT_READY');
      const connection = await readConnection();
      if (!activation.isCurrent() || liveSessionId() !== sessionId || !contextMemoryEnabledForMember()) return;
      if (!connection) return publishContextMemoryStatus('unconfigured');
      running = { connection, account: markValue(accountScope) };
      buffer().setLiveContextEnabled(true);
      becomeReady();
    } catch {
      // Whoever overtook this activation has set the state.
      if (!activation.isCurrent()) return;
      stopContextMemory('failed');
      log('memory.context_activation_failed', { blockedLivePath: false, rawTextPersisted: false });
    }
  }

  /** Never fails, because the main window's start waits for it. */
  async function contextMemoryConfiguration(): Promise<Context.ContextMemoryConfigurationRecord> {
    const epoch = memberEpoch;
    const read = accountScope() ? await readConnection().catch(() => 'failed' as const) : null;
    const stored = epoch === memberEpoch ? read : null;
    if (stored === 'failed') state = 'failed';
    const connection = stored === 'failed' ? null : stored;
    return {
      enabled: contextMemoryEnabledForMember(),
      configured: connection !== null,
      endpoint: connection?.endpoint ?? DEFAULT_CONTEXT_ENDPOINT,
      model: CONTEXT_TEXT_MODEL,
      status: contextMemoryStatus(),
    };
  }

  const bufferOptions: LiveContextOptions = {
    countTokens: textModel.countTokens,
    organize: textModel.createOrganizer({
      getConnection() {
        if (!running?.account.isCurrent()) throw codedError('CONTEXT_MEMBER_CHANGED');
        return running.connection;
      },
      onUsage: (usage) => log('memory.context_usage', usage),
      fetchFn,
      timers,
    }),
    onEvent(type, detail) {
      log(type, detail);
      publishContextMemoryStatus();
    },
  };

  try {
    if (optIn().contextMemoryEnabled) textModel.prepareContextTokenizer();
  } catch {
    // The application starts all the same; the settings panel shows the state.
    state = 'failed';
  }

  return Object.freeze({
    /** For the memory store, which carries the buffer. */
    bufferOptions,
    textModel,
    contextMemoryOwnerHash,
    contextMemoryConfiguration,
    publishContextMemoryStatus,
    activateContextMemory,
    stopContextMemory,
    syncLiveContextProductSources: productFeed.syncLiveContextProductSources,
    readConnection,
    markState,
    /** Aborted by the next stop. */
    stopSignal: () => untilStop.signal,
    /** Rises with `endMemberWork` only, not with every stop: the prepared materials last as long as it does. */
    memberEpoch: () => memberEpoch,
    /** For a sign-in, a sign-out, and a stop that the membership service orders. */
    endMemberWork(signedIn: boolean): void {
      memberEpoch++;
      stopContextMemory(signedIn ? 'idle' : 'disabled');
    },
  });
}

export type ContextMemory = ReturnType<typeof createContextMemory>;

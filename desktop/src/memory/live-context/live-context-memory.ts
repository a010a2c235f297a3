// The live context buffer: collects a session's final sentences and product texts, hands them to the organizer in
// batches, and keeps the facts that come back. It holds all of it in memory only, and never throws into the speech path.
import type { LiveContextOutcome } from '../../shared/memory/session-memory-types.ts';
import { systemTimers, type Timers } from '../../shared/timers.ts';
import type { PlainRecord } from '../../shared/values.ts';
import { LiveContextBatch } from './buffer/batch.ts';
import { MAX_SUBJECT_CHARS, readFacts } from './buffer/facts.ts';
import { isWholeUpTo, limitsWith, type LiveContextLimits } from './buffer/limits.ts';
import { CountingFault, createListCounter } from './buffer/list-counter.ts';
import type * as Records from './buffer/records.ts';
import { SessionContents } from './buffer/session-contents.ts';
import * as rules from './buffer/source-rules.ts';

const DEFAULT_TIMEOUT_MS = 15_000;
const MAX_TIMEOUT_MS = 60_000;
const NO_TOKENS = { bufferTokens: 0, factTokens: 0 };
const NO_FACTS: Records.FactSelection = Object.freeze({ facts: [], tokenCount: 0, incomplete: false });

export interface LiveContextOptions {
  /** Without both functions the buffer accepts nothing. */
  readonly organize?: Records.Organize;
  readonly countTokens?: (text: string) => number;
  readonly onEvent?: (type: string, detail: PlainRecord) => unknown;
  readonly limits?: Partial<LiveContextLimits>;
  readonly timeoutMs?: number;
  readonly enabled?: boolean;
  readonly timers?: Timers;
}

export function createLiveContextMemory(options: LiveContextOptions = {}) {
  const { organize, countTokens, onEvent, timeoutMs = DEFAULT_TIMEOUT_MS, timers = systemTimers } = options;
  const limits = limitsWith(options.limits);
  if (!isWholeUpTo(timeoutMs, MAX_TIMEOUT_MS)) throw new Error('Invalid timeoutMs');
  const configured = typeof organize === 'function' && typeof countTokens === 'function';
  const count = createListCounter((text) => countTokens?.(text));

  let switchedOn = options.enabled === true;
  let closed = false;
  /** Set by a counting fault and never cleared: without counts no limit can be kept. */
  let blocked = false;
  let liveSessionId: string | null = null;
  let catalog: rules.ApprovedCatalog = new Map();
  let contents = new SessionContents(limits, count);
  /** Held until the batch's call has settled, also after a timeout or a cancel, so that calls never overlap. */
  let slot: LiveContextBatch | null = null;
  let checkQueued = false;

  const isEnabled = () => switchedOn && configured && !closed && !blocked;
  const isLive = (sessionId: unknown) => liveSessionId !== null && sessionId === liveSessionId;

  function report(outcome: LiveContextOutcome): void {
    const { bufferCount, factCount } = contents.figures();
    // A failing observer, also one that fails later, must not disturb the buffer or the speech path.
    void (async () => onEvent?.('live_context_memory.status', { outcome, bufferCount, factCount }))().catch(() => {});
  }

  /** Returns undefined after a counting fault. */
  function counting<Result>(work: () => Result): Result | undefined {
    try {
      return work();
    } catch (error) {
      if (!(error instanceof CountingFault)) throw error;
      blocked = true;
      cancelBatch();
      contents.noteOutcome('counter_error');
      return undefined;
    }
  }

  function cancelBatch(): void {
    if (!slot || slot.ended) return;
    contents.markAttempted(slot.sources, false);
    slot.abort('cancelled');
  }

  function clearSession(): void {
    cancelBatch();
    contents = new SessionContents(limits, count);
  }

  function isReady(): boolean {
    if (slot || !isEnabled() || liveSessionId === null) return false;
    const tokens = counting(() => count(contents.waiting()));
    if (tokens === undefined) report('counter_error');
    return tokens !== undefined && tokens >= limits.triggerTokens;
  }

  /** The batch starts after the current step, so that a burst of sources goes into one. */
  function requestCheck(): void {
    if (checkQueued || !isReady()) return;
    checkQueued = true;
    queueMicrotask(() => {
      checkQueued = false;
      if (isReady()) startBatch();
    });
  }

  /** Returns null when no source is waiting. */
  function startBatch(): LiveContextBatch | null {
    const sources = contents.waiting();
    if (!organize || sources.length === 0) return null;
    contents.markAttempted(sources, true);
    contents.noteOutcome('running');
    const batch = new LiveContextBatch(sources, {
      timeoutMs,
      timers,
      onEnd(outcome) {
        contents.noteBatchEnd(outcome);
        report(outcome);
      },
    });
    slot = batch;
    void batch.call(organize).then((answer) => {
      slot = null;
      // Every change of session ends the batch first, so a late result never reaches another session.
      if (!batch.ended) batch.end(answer ? commit(sources, answer.result) : 'failed');
      requestCheck();
    });
    return batch;
  }

  function commit(sources: readonly Records.LiveContextSource[], result: unknown): LiveContextOutcome {
    const facts = readFacts(result, sources, limits);
    if (!facts) return 'invalid_result';
    counting(() => contents.commit(sources, facts));
    return blocked ? 'counter_error' : 'completed';
  }

  function ingest(request: Records.IngestRequest): Records.LiveContextIngestResult {
    if (blocked) return contents.refuse('counter_error');
    if (!isEnabled()) return contents.refuse(configured ? 'disabled' : 'unconfigured');
    if (!isLive(request.sessionId)) return contents.refuse('inactive_session');
    const source = rules.readSource(request, catalog, limits.maxSourceChars);
    if (typeof source === 'string') return contents.refuse(source);
    const result = counting(() => contents.add(source)) ?? contents.refuse('counter_error');
    requestCheck();
    return result;
  }

  function getStatus(sessionId: string): Records.LiveContextStatus {
    const sessionActive = isLive(sessionId);
    const tokens = sessionActive && !blocked ? counting(() => contents.tokens()) : undefined;
    const figures = (sessionActive ? contents : new SessionContents(limits, count)).figures();
    return {
      enabled: isEnabled(),
      configured,
      sessionActive,
      ...figures,
      ...(tokens ?? NO_TOKENS),
      inFlight: sessionActive && slot !== null,
      blockedReason: blocked ? 'counter_error' : '',
      lastOutcome: sessionActive ? figures.lastOutcome : 'inactive',
    };
  }

  function getContext(query: Records.FactQuery): Records.FactSelection {
    const { sessionId, subject, productId = contents.currentProductId, maxTokens = limits.contextTokens } = query;
    if (!isEnabled() || !isLive(sessionId) || !isWholeUpTo(maxTokens, Infinity)) return NO_FACTS;
    if (productId !== '' && !catalog.has(productId)) return NO_FACTS;
    if (subject !== undefined && !rules.isText(subject, MAX_SUBJECT_CHARS)) return NO_FACTS;
    const wanted = (fact: Records.LiveContextFact) =>
      fact.productId === productId && (subject === undefined || fact.subject === subject);
    const budget = Math.min(maxTokens, limits.contextTokens);
    return counting(() => contents.takeFacts(wanted, budget)) ?? { ...NO_FACTS, incomplete: true };
  }

  return Object.freeze({
    beginSession({ sessionId }: { readonly sessionId: string }) {
      if (closed || !rules.isIdentifier(sessionId)) return { started: false, reason: 'invalid_session' };
      clearSession();
      liveSessionId = sessionId;
      return { started: true };
    },
    /** Keeps everything. The sources of a batch in flight are sent again. */
    transferSession({ fromSessionId, toSessionId }: { readonly fromSessionId: string; readonly toSessionId: string }) {
      if (!isLive(fromSessionId) || isLive(toSessionId) || !rules.isIdentifier(toSessionId))
        return { transferred: false };
      cancelBatch();
      liveSessionId = toSessionId;
      requestCheck();
      return { transferred: true };
    },
    endSession(sessionId: string) {
      if (!isLive(sessionId)) return { cleared: false };
      clearSession();
      liveSessionId = null;
      return { cleared: true };
    },
    /** Switching off forgets everything but the id of the live session. */
    setEnabled(enabled: boolean) {
      switchedOn = enabled === true;
      if (!switchedOn) {
        clearSession();
        catalog = new Map();
      }
      requestCheck();
      return { enabled: isEnabled(), configured };
    },
    syncProducts(entries: readonly rules.CatalogEntry[]) {
      catalog = rules.readApprovedCatalog(closed ? [] : entries, limits.maxProducts);
      if (slot?.sources.some((source) => !rules.isApproved(source, catalog))) cancelBatch();
      return { productCount: catalog.size, invalidatedCount: contents.dropUnapproved(catalog) };
    },
    /** The empty id selects no product. */
    setCurrentProduct(productId: string) {
      const selected = productId === '' || catalog.has(productId);
      if (selected) contents.selectProduct(productId);
      return { selected };
    },
    ingest,
    getStatus,
    getContext,
    /** Starts a batch without waiting for enough text, or joins the one in flight. */
    async flush(sessionId: string): Promise<{ readonly outcome: LiveContextOutcome }> {
      if (!isEnabled() || !isLive(sessionId)) return { outcome: 'inactive' };
      return (slot ?? startBatch())?.completion ?? { outcome: 'idle' };
    },
    close(): void {
      closed = true;
      clearSession();
      liveSessionId = null;
      catalog = new Map();
    },
  });
}

export type LiveContextMemory = ReturnType<typeof createLiveContextMemory>;

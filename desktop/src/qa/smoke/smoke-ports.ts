// What the two smoke runs need of the host. They use its real services, and no copies.
import type { PageWindow } from '../../platform/platform.ts';
import type { BusinessAssistantDashboard } from '../../shared/business/assistant-dashboard.ts';
import type { BusinessTranslationAnalysis } from '../../shared/business/translation-analysis.ts';
import type {
  PresenterProfile,
  PresenterProfileRemoved,
  PresenterProfileSaved,
  PresenterProfileSnapshot,
  ProxyValidation,
  Settings,
} from '../../shared/host/settings.ts';
import type { MemoryEntryRequest, MemorySnapshot } from '../../shared/memory/memory-types.ts';
import type { MemoryLayer } from '../../shared/memory/session-memory-types.ts';
import type { LiveAcceptanceSummary } from '../../shared/qa/live-acceptance.ts';
import type { ProxyProbeResult } from '../../shared/session-control/connection-probe.ts';
import type { SessionMetricsSnapshot } from '../../shared/session-control/metrics/metrics-snapshot.ts';
import type { EndedRuntimeSession, RuntimeSessionRecord } from '../../shared/session-control/runtime-session.ts';
import type { PlainRecord } from '../../shared/values.ts';
import type { RunPorts } from '../modes/test-run.ts';
import type { PagePorts } from '../modes/watched-pages.ts';

/**
 * The part of a memory entry that the smoke runs use. The `id` is what `remove` takes.
 */
export interface StoredTerm {
  readonly id: string;
  readonly sourceText: string;
  readonly targetText: string;
}

/**
 * Shared by the ports of both smoke runs, so a change here touches the two of them.
 */
export interface TermMemoryPort {
  getSnapshot(): MemorySnapshot;
  /**
   * Takes the wanted state and does not toggle, so a caller that must restore it has to read
   * `getSnapshot().enabled` first.
   */
  setEnabled(enabled: boolean): unknown;
  /** The entry that saving this term would replace. */
  findSameTerm(term: MemoryEntryRequest): StoredTerm | undefined;
  /**
   * Returns the stored entry, whose id the caller keeps for undoing the save.
   */
  upsert(term: MemoryEntryRequest): { readonly entry: StoredTerm };
  remove(id: string): unknown;
  /**
   * Gives the memory as a session for that target language would get it. exerciseTermMemory looks
   * up the rendering in its `phrases` by source text.
   */
  getSessionContext(request: { readonly targetLanguage: string }): MemoryLayer;
}

/**
 * The windows are functions and not values, because a window may be null or change during the run.
 * Callers ask again at each use.
 */
export interface StartupSmokePorts extends RunPorts, PagePorts {
  readonly application: { readonly appName: string; readonly productMode: string };
  /** The built script whose value is what the main page shows. */
  readonly productUiScript: string;
  overlayWindow(): PageWindow | null;
  /** Shows a subtitle, as the live session does. */
  updateOverlay(subtitle: PlainRecord): unknown;
  /** The first launch's agreement, in a hidden window. */
  openAgreement(receiptPath: string): {
    /**
     * Two promises, so the window can be looked at while the decision is still open.
     */
    readonly window: Promise<PageWindow>;
    readonly decision: Promise<{ readonly accepted: boolean }>;
  };
  /**
   * Three views of the same settings, which the run compares: what is in force, what the save
   * returned, and what is read back.
   */
  readonly settings: {
    current(): Settings;
    saveSettings(settings: Settings): Settings;
    readBack(): Settings;
  };
  acceptanceSummary(): LiveAcceptanceSummary;
  readonly assistant: {
    reset(): void;
    ingestComment(comment: { sourceMessageId: string; text: string; category: string; question: string }): unknown;
    /**
     * Narrowed to the message count, which is enough to tell whether the reset left comments
     * behind.
     */
    snapshot(): Pick<BusinessAssistantDashboard, 'windowMessageCount'>;
    checkNumericConsistency(source: string, translation: string): { readonly status: string };
    dashboard(market: string): BusinessAssistantDashboard;
    analyze(
      source: string,
      translation: string,
      options: { market: string; targetLanguage: string },
    ): BusinessTranslationAnalysis;
  };
  readonly termMemory: TermMemoryPort;
  /**
   * `save` gives the id under `profile`, and `get` and `remove` take that id. `snapshot` lists
   * what is left.
   */
  readonly profiles: {
    save(request: { readonly name: string; readonly settings: Settings }): PresenterProfileSaved;
    get(id: string): PresenterProfile;
    remove(id: string): PresenterProfileRemoved;
    snapshot(): PresenterProfileSnapshot;
  };
  /**
   * One start is paired with one stop. `stop` may return null, so its result cannot be used
   * unchecked.
   */
  readonly runtime: {
    start(request: PlainRecord): RuntimeSessionRecord;
    stop(reason: string): EndedRuntimeSession | null;
  };
  /**
   * Both readings may be null. `flush` is awaited before the recent one is read.
   */
  readonly metrics: {
    getCurrent(): SessionMetricsSnapshot | null;
    getRecent(): SessionMetricsSnapshot | null;
    flush(): Promise<unknown>;
  };
  /**
   * `file` is the path that exerciseLog copies and reads. Lines may still be on their way to it
   * until `flush` resolves.
   */
  readonly logger: { readonly file: string; flush(): Promise<void> };
}

/**
 * Extends the run ports without the page ports, so this run's type gives it no windows to watch.
 */
export interface RealApiSmokePorts extends RunPorts {
  readonly termMemory: TermMemoryPort;
  validateProxyBaseUrl(address: string): ProxyValidation;
  probeProxy(address: string): Promise<ProxyProbeResult>;
  isObservedQwenProviderEvent(type: string): boolean;
}

// What goes into the live context buffer and what comes out. The order of the fields is their order on the wire.
import type { LiveContextOutcome } from '../../../shared/memory/session-memory-types.ts';

export const SOURCE_KINDS = ['speech-final', 'product'] as const;
export const FACT_CATEGORIES = ['name', 'model', 'color', 'size', 'material', 'feature', 'usage', 'packaging'] as const;

export type FactCategory = (typeof FACT_CATEGORIES)[number];

export interface SourceIdentity {
  readonly sourceId: string;
  readonly kind: (typeof SOURCE_KINDS)[number];
  /** Empty for speech. */
  readonly productId: string;
  /** Empty exactly when `productId` is. */
  readonly productVersion: string;
}

/** A final sentence of the seller, or an approved text of a product. */
export interface LiveContextSource extends SourceIdentity {
  readonly text: string;
}

export interface LiveContextFact extends SourceIdentity {
  readonly subject: string;
  readonly category: FactCategory;
  /** Like `evidence`, the whole source text: an excerpt could leave out a negation or a condition. */
  readonly quote: string;
  readonly evidence: string;
}

export interface OrganizeRequest {
  readonly sources: readonly LiveContextSource[];
  readonly signal: AbortSignal;
}

/** Its result comes from a text model, so the buffer checks all of it. */
export type Organize = (request: OrganizeRequest) => Promise<unknown>;

export interface IngestRequest {
  readonly sessionId?: unknown;
  readonly sourceId?: unknown;
  readonly kind?: unknown;
  readonly productId?: unknown;
  readonly productVersion?: unknown;
  readonly text?: unknown;
  readonly isFinal?: unknown;
  /** Must be true for a product text. */
  readonly approved?: unknown;
}

export type IngestRefusal =
  | 'counter_error'
  | 'disabled'
  | 'unconfigured'
  | 'inactive_session'
  | 'invalid_source'
  | 'invalid_product'
  | 'excluded_content'
  | 'duplicate_source'
  | 'source_id_conflict'
  | 'source_over_budget';

export interface LiveContextIngestResult {
  readonly accepted: boolean;
  readonly reason: 'buffered' | 'capacity_omitted' | IngestRefusal;
}

export interface FactQuery {
  readonly sessionId: string;
  /** By default the current product; empty asks for the facts from speech. */
  readonly productId?: string;
  readonly subject?: string;
  readonly maxTokens?: number;
}

export interface FactSelection {
  readonly facts: readonly LiveContextFact[];
  readonly tokenCount: number;
  /** Something of the session was left out or failed. */
  readonly incomplete: boolean;
}

export interface LiveContextCounters {
  readonly rejectedCount: number;
  readonly omittedSourceCount: number;
  readonly omittedFactCount: number;
  readonly failedBatchCount: number;
  readonly completedBatchCount: number;
  readonly invalidatedCount: number;
}

export interface LiveContextSizes {
  readonly bufferCount: number;
  readonly bufferChars: number;
  readonly bufferTokens: number;
  readonly factCount: number;
  readonly factTokens: number;
}

export interface LiveContextStatus extends LiveContextSizes, LiveContextCounters {
  /** Switched on, configured, open and free of a counting fault. */
  readonly enabled: boolean;
  readonly configured: boolean;
  readonly sessionActive: boolean;
  readonly inFlight: boolean;
  readonly blockedReason: '' | 'counter_error';
  readonly lastOutcome: LiveContextOutcome;
}

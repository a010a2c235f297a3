// What the term memory gives a live session: its term list, the recall for each sentence, and the live corrections.
import type { MemoryScope } from '../host/settings.ts';
import type { MemoryCategory } from './memory-types.ts';
import type { PhraseMap } from './term-phrases.ts';

export interface SessionContextRequest {
  readonly targetLanguage: string;
  readonly scope?: Partial<MemoryScope>;
  readonly limit?: number;
  readonly maxBytes?: number;
  /** Accepted and not used. */
  readonly sessionId?: string;
}

export interface SessionContextEntry {
  readonly id: string;
  readonly sourceText: string;
  readonly targetText: string;
  readonly priority: number;
  readonly scope: MemoryScope;
  readonly version: number;
  readonly reason: string;
  /** Only on a term of the current product. */
  readonly strictShortTargetMatch?: true;
}

/** The term memory's own share of a session's term list. */
export interface MemoryLayer {
  readonly enabled: boolean;
  readonly revision: number;
  /** The built-in phrases of live selling are not counted. */
  readonly appliedCount: number;
  readonly entries: readonly SessionContextEntry[];
  readonly phrases: PhraseMap;
  /** The translations of memory and product terms; never those of materials or built-in phrases. */
  readonly protectedTargets: readonly string[];
  readonly truncated: boolean;
  readonly scope: MemoryScope;
  readonly retrievalMode: 'scope-priority-snapshot';
  readonly ftsIndexAvailable: boolean;
}

export type ProductContribution =
  | { readonly applied: false; readonly reason: string; readonly termCount: 0 }
  | {
      readonly applied: boolean;
      readonly reason: 'approved-current-product-terms' | 'no-target-language-terms';
      readonly productId: string;
      readonly productName: string;
      readonly productVersion: number;
      readonly termCount: number;
      readonly pronounsAutomaticallyMapped: false;
    };

export interface MaterialContribution {
  readonly revision: number;
  readonly preparedCount: number;
  readonly includedCount: number;
  readonly excludedCount: number;
}

export interface MemorySessionContext extends MemoryLayer {
  readonly productKnowledge: ProductContribution;
  readonly translationMaterials: MaterialContribution;
}

export interface SentenceRecallRequest {
  readonly sessionId?: string;
  readonly targetLanguage: string;
  readonly provider?: string;
  readonly sourceText: string;
  readonly translatedText?: string;
  /** By default that of the session. */
  readonly scope?: Partial<MemoryScope>;
  readonly limit?: number;
  readonly maxBytes?: number;
  readonly recordUsage?: boolean;
}

export interface MemoryRecallEntry {
  readonly id: string;
  readonly sourceText: string;
  readonly targetText: string;
  readonly targetLanguage: string;
  readonly category: MemoryCategory;
  readonly priority: number;
  readonly scope: MemoryScope;
  readonly version: number;
  readonly score: number;
  readonly reasons: readonly string[];
  /** The provider's translation already contains the target text. */
  readonly adopted: boolean;
}

export interface MemoryRecallResult {
  /** False when the memory is switched off, and for a fallback. */
  readonly enabled: boolean;
  readonly revision: number;
  readonly appliedCount: number;
  /** Best first. */
  readonly entries: readonly MemoryRecallEntry[];
  readonly phrases: PhraseMap;
  readonly protectedTargets: readonly string[];
  readonly latencyMs: number;
  /** The recall failed; the session goes on without it. */
  readonly fallback: boolean;
  readonly fallbackReason?: string;
  readonly scope: MemoryScope;
  /** This field and the next two come only with `enabled`. */
  readonly retrievalMode?: 'exact-contains-token-overlap';
  readonly ftsIndexAvailable?: boolean;
  readonly workingContext?: WorkingContextSummary | null;
}

/** One entry that was recalled for one sentence. Of the sentence only a digest is kept. */
export interface MemoryUsage {
  readonly sessionId: string;
  readonly memoryId: string | null;
  readonly queryHash: string;
  readonly reason: string;
  readonly provider: 'qwen' | 'volcengine' | 'unknown';
  readonly adopted: boolean;
  readonly fallback: boolean;
  readonly latencyMs: number;
  readonly createdAt: string;
}

export interface MemoryUsageRequest {
  readonly sessionId?: string;
  readonly limit?: number;
}

/** With the entry's texts as they are now. */
export interface MemoryUsageRecord extends MemoryUsage {
  readonly id: number;
  readonly sourceText: string;
  readonly targetText: string;
  readonly targetLanguage: string;
  readonly rawQueryPersisted: false;
}

/** The optional fields are missing when there is no such session. */
export interface WorkingContextSummary {
  readonly active: boolean;
  readonly sessionId?: string;
  readonly targetLanguage?: string;
  readonly scope?: MemoryScope;
  readonly startedAt?: string;
  readonly updatedAt?: string;
  readonly recentCount: number;
  readonly recentChars: number;
  readonly correctionCount?: number;
  readonly persisted: false;
}

export interface StableSentenceRequest {
  readonly sessionId: string;
  readonly stableSourceText: string;
  readonly sourceId?: string;
  readonly isFinal?: boolean;
}

export interface SessionCorrectionRequest {
  readonly sessionId: string;
  readonly sourceText: string;
  readonly targetText: string;
}

/** A translation that the seller prefers for the rest of one session. After it, the term waits for confirmation. */
export interface SessionCorrection {
  readonly id: string;
  readonly sourceText: string;
  readonly targetText: string;
  readonly targetLanguage: string;
  readonly scope: MemoryScope;
  readonly highRisk: boolean;
  readonly riskReasons: readonly string[];
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly persisted: false;
}

export interface SessionCorrectionResult {
  readonly correction: SessionCorrection;
  /** All corrections of the session, to be merged over its phrases. */
  readonly phrases: PhraseMap;
  readonly correctionCount: number;
  readonly persisted: false;
}

/** What became of a session's corrections at its end: how many wait for the seller's confirmation, and how many do not. */
export interface CorrectionReview {
  readonly saved: number;
  readonly highRiskSkipped: number;
  /** For room among those that wait for the seller. They are kept, and come at a later start of the program. */
  readonly waiting: number;
  readonly failed: number;
}

/** How the last batch of the live context ended. "inactive": the session that was asked about is not the live one. */
export type LiveContextOutcome =
  | 'idle'
  | 'running'
  | 'completed'
  | 'failed'
  | 'timeout'
  | 'invalid_result'
  | 'counter_error'
  | 'cancelled'
  | 'inactive';

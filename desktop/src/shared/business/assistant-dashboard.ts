// What the business assistant shows: the questions that viewers keep asking, each with an approved answer if there is one.
import type { BusinessMarket } from '../host/settings.ts';
import type { ProductReferenceResolution, ProductSummary } from '../product-knowledge/product-context.ts';
import type { BusinessRiskScan } from './translation-analysis.ts';

export interface CommentSample {
  readonly sourceMessageId: string;
  readonly text: string;
  readonly receivedAt: number;
}

export interface HighFrequencyQuestion {
  readonly groupKey: string;
  readonly groupType: 'question' | 'category';
  /** Both come from the comment that opened the group. The category may be empty. */
  readonly category: string;
  readonly question: string;
  readonly sampleCount: number;
  readonly firstAt: number;
  readonly latestAt: number;
  /** The newest comments, oldest of them first. */
  readonly samples: readonly CommentSample[];
}

export interface BusinessAssistantSnapshot {
  readonly windowMs: number;
  readonly highFrequencyThreshold: number;
  readonly windowMessageCount: number;
  readonly sessionUniqueMessageCount: number;
  /** The most asked first. */
  readonly highFrequencyQuestions: readonly HighFrequencyQuestion[];
}

export interface MarketToneHint {
  readonly market: BusinessMarket;
  readonly label: string;
  readonly instruction: string;
  readonly factsMustRemainUnchanged: true;
  readonly allowedChanges: readonly string[];
  readonly forbiddenChanges: readonly string[];
}

export interface ReplySource {
  readonly type: 'approved-fixed-answer' | 'approved-knowledge';
  readonly id: string;
  readonly category: string;
}

/** Without an approved source the text is empty, and `source` and `risk` are null. */
export interface ReplySuggestion {
  readonly status: 'approved-source' | 'no-approved-source';
  readonly text: string;
  readonly source: ReplySource | null;
  readonly message: string;
  readonly tone: MarketToneHint;
  readonly risk: BusinessRiskScan | null;
  readonly requiresReview: true;
  readonly autoSend: false;
}

export interface DashboardQuestion extends HighFrequencyQuestion {
  readonly productResolution: ProductReferenceResolution;
  readonly suggestion: ReplySuggestion;
}

export interface BusinessAssistantDashboard extends BusinessAssistantSnapshot {
  readonly highFrequencyQuestions: readonly DashboardQuestion[];
  readonly market: BusinessMarket;
  readonly tone: MarketToneHint;
  readonly currentProduct: ProductSummary | null;
  readonly autoSend: false;
  readonly persistence: 'session-memory-only';
}

export type BusinessAssistantEvent =
  | { readonly kind: 'comment-ingested'; readonly highFrequency: boolean }
  | { readonly kind: 'session-reset' };

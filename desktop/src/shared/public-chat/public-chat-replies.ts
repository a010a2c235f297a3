// A manual reply on its way to the room: the request, the reviewed preview, and the receipt.
import type { BusinessTranslationAnalysis } from '../business/translation-analysis.ts';
import type { PublicChatStatus } from './public-chat-status.ts';

export interface ManualReplyRequest {
  readonly messageId: string;
  readonly chineseText: string;
  /** Without one, the comment's detected language. */
  readonly targetLanguage?: string;
}

interface ReviewedRisk {
  readonly flagged: boolean;
  readonly severity: string;
  readonly reasons: readonly {
    readonly code: string;
    readonly label: string;
    readonly severity: string;
    readonly message: string;
    readonly matches: readonly string[];
  }[];
  readonly autoSend: false;
}

/** Stands in for an analysis that could not be made. */
interface SubstituteAnalysis {
  readonly numeric: {
    readonly status: string;
    readonly reasons: readonly { readonly code: string; readonly message: string }[];
    readonly message: string;
  };
  readonly sourceRisk: ReviewedRisk;
  readonly translationRisk: ReviewedRisk;
  readonly automaticBlockApplied: false;
  readonly evidenceClass: 'runtime-assistance-only';
  readonly speechGate?: undefined;
}

export type ReplySafetyReview = (BusinessTranslationAnalysis | SubstituteAnalysis) & {
  readonly requiresSafetyConfirmation: boolean;
  readonly automaticSendAllowed: boolean;
  readonly message: string;
};

export interface PublicChatReplyPreview {
  readonly previewId: string;
  /** The comment that it answers. */
  readonly messageId: string;
  readonly nickname: string;
  readonly chineseText: string;
  readonly translatedText: string;
  readonly targetLanguage: string;
  readonly targetLanguageLabel: string;
  readonly expiresAt: string;
  readonly safety: ReplySafetyReview;
}

export interface PreparedReplyRequest {
  readonly previewId: string;
  readonly confirmedSafetyReview?: boolean;
}

export interface ReplyDelivery {
  readonly delivered: true;
  /** The relay's id of the posted reply. */
  readonly messageId: string;
  readonly confirmedVia: string;
}

export interface ManualReplyReceipt extends ReplyDelivery {
  readonly previewId: string;
  readonly status: PublicChatStatus;
}

// The analysis that the host hands out: the text checks, the market rules, and whether it is clear which product is meant.
import type {
  AnalysisOptions,
  BusinessTranslationAnalysis,
  SpeechGate,
} from '../../shared/business/translation-analysis.ts';
import type { Settings } from '../../shared/host/settings.ts';
import type { ProductReferenceResolution } from '../../shared/product-knowledge/product-context.ts';
import { composeGate, gated } from './gate.ts';
import type { RuleChecker } from './market-scope.ts';
import { buildPolicyAwareBusinessAnalysis } from './policy-aware-business-analysis.ts';

/**
 * The settings and the session's language are functions so that each analysis reads the current
 * values. A changed market or language applies to the next sentence without building the analysis
 * anew.
 */
interface AnalysisPorts {
  readonly ruleStore: RuleChecker;
  /** Raises an error for a text that is too long or looks like a credential. */
  readonly resolveProductReference: (text: string) => ProductReferenceResolution;
  readonly settings: () => Pick<Settings, 'businessMarket' | 'targetLanguage'>;
  /** Undefined while no session runs. */
  readonly sessionLanguage: () => string | undefined;
}

const UNCLEAR_SPEECH = {
  warnings: [
    {
      code: 'product-reference-ambiguous-warning',
      message: '主播原话中的商品指代不唯一，已提示复核；翻译链不会猜测或补写商品事实。',
    },
  ],
} as const;

const UNCLEAR_REPLY = {
  reasons: [
    {
      code: 'product-reference-ambiguous',
      message: '主播回复中的商品指代不唯一，已阻止发送；请先在业务助手中确认当前商品。',
    },
  ],
} as const;

/** What the seller has already said only gets a warning; a written reply is held back. */
function withUnclearProduct(gate: SpeechGate, provenance: unknown): SpeechGate {
  // Only this one value counts as speech. Any other, a missing one included, gets the stricter
  // treatment of a written reply.
  const spoken = provenance === 'live-provider-event';
  // For speech the unclear product adds just a warning, so a block can only stem from the earlier
  // gate, and that gate's message is kept. For a reply the product itself is the cause, and the
  // message says so.
  return composeGate([gate, spoken ? UNCLEAR_SPEECH : UNCLEAR_REPLY], {
    decisionSource: 'local-business-approved-market-and-product-context',
    messages: {
      blocked: spoken ? gate.message : '商品指代不唯一，软件不会猜测；公屏回复继续保持人工确认并阻止发送。',
      review: '商品指代需要主播复核，但不会因此中断本句译音或整场会话。',
      passed: gate.message,
    },
  });
}

export function createBusinessAnalysis({
  ruleStore,
  resolveProductReference,
  settings,
  sessionLanguage,
}: AnalysisPorts) {
  function buildBusinessTranslationAnalysis(
    sourceText: string,
    translatedText: string,
    options: Partial<Record<keyof AnalysisOptions, unknown>> = {},
  ): BusinessTranslationAnalysis {
    const { businessMarket, targetLanguage } = settings();
    // Empty values fall through to the next source, not just missing ones. For the language the
    // order is the request, the running session, the settings, then English: an empty request
    // during a session in "ja" is checked as "ja".
    const analysis = buildPolicyAwareBusinessAnalysis({
      ruleStore,
      sourceText,
      translatedText,
      market: options.market || businessMarket,
      targetLanguage: options.targetLanguage || sessionLanguage() || targetLanguage || 'en',
    });
    // Only the source text is resolved, not the translation. An error raised here passes to the
    // caller, who then gets no analysis at all.
    const { status, reason, candidates, resolvedProduct } = resolveProductReference(sourceText);
    const { speechGate } = analysis;
    // The gate fields must come after the spread analysis, because they replace its own gate and
    // its block flag. In the other order an unclear product would have no effect on the verdict.
    return {
      ...analysis,
      ...gated(
        status === 'manual-confirmation-required' ? withUnclearProduct(speechGate, options.provenance) : speechGate,
      ),
      productReference: {
        status,
        reason,
        candidateCount: candidates.length,
        resolvedProductId: resolvedProduct?.id ?? null,
        resolvedProductName: resolvedProduct?.name ?? '',
        automaticRewriteApplied: false,
      },
    };
  }

  return { buildBusinessTranslationAnalysis };
}

export type BusinessAnalysis = ReturnType<typeof createBusinessAnalysis>;

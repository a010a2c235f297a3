// Joins the frequent questions with the product that each one means and that product's approved Chinese phrases.
import type {
  BusinessAssistantDashboard,
  DashboardQuestion,
  HighFrequencyQuestion,
} from '../../shared/business/assistant-dashboard.ts';
import type {
  ApprovedReplyEntry,
  CurrentProductContext,
  PhraseFilters,
  ProductReferenceResolution,
} from '../../shared/product-knowledge/product-context.ts';
import type { BusinessAssistant } from './business-assistant.ts';

export interface DashboardPorts {
  readonly assistant: BusinessAssistant;
  readonly products: {
    resolveHighFrequencyQuestion(question: HighFrequencyQuestion): ProductReferenceResolution;
    getApprovedReplyEntries(productId: string, filters: PhraseFilters): readonly ApprovedReplyEntry[];
    getCurrentContext(): CurrentProductContext;
    containsSecretMaterial(value: unknown): boolean;
  };
}

const PRODUCT_UNCLEAR = '当前商品指代不唯一，请主播先确认商品；软件不会猜价格、库存或商品事实。';
const NO_APPROVED_PHRASE = '当前商品没有这一类已审批话术，请主播人工回复。';

/**
 * The comparison is exact about case and separator: "zh" and "zh-CN" pass, "ZH" and "zh_CN" do
 * not.
 */
const isChinese = ({ language }: { readonly language: string }) => language === 'zh' || language.startsWith('zh-');

export function businessAssistantDashboard(
  { assistant, products }: DashboardPorts,
  market?: unknown,
): BusinessAssistantDashboard {
  // One snapshot serves the whole dashboard, so its totals and its questions describe the same
  // moment.
  const snapshot = assistant.snapshot();
  // An unsupported market raises an error here, before any product is looked up.
  const tone = assistant.getMarketToneHint(market);
  const { currentProduct, contextRevision } = products.getCurrentContext();

  /** The store raises an error for "cookie: how much?". One viewer must not be able to break the dashboard so. */
  function resolveProduct(frequent: HighFrequencyQuestion): ProductReferenceResolution {
    // One refused sample is enough to keep the whole question away from the store.
    if (!frequent.samples.some(({ text }) => products.containsSecretMaterial(text)))
      return products.resolveHighFrequencyQuestion(frequent);
    // Takes the shape of the store's own answer for an unclear product. As it names no product,
    // the question stays on the dashboard without phrases and asks the seller to confirm.
    return {
      status: 'manual-confirmation-required',
      reason: 'question-text-refused',
      resolvedProduct: null,
      candidates: [],
      mayUseForOutwardSpeech: false,
      contextRevision,
    };
  }

  function withSuggestion(frequent: HighFrequencyQuestion): DashboardQuestion {
    const { category, question } = frequent;
    const productResolution = resolveProduct(frequent);
    const product = productResolution.resolvedProduct;
    // Without a resolved product there are no entries, so no phrase of some other product can be
    // suggested. Entries in other languages are dropped before the search, so they cannot win over
    // a Chinese one.
    const knowledgeEntries = product
      ? products.getApprovedReplyEntries(product.id, { category }).filter(isChinese)
      : [];
    // No fixed answers are passed, so a suggestion can only come from these entries. The market is
    // the one already normalized for the tone.
    const suggestion = assistant.suggestReply({ category, question, knowledgeEntries, market: tone.market });
    // Tells apart the two causes of a missing suggestion, since the seller must act differently:
    // confirm the product, or answer by hand. It replaces the general message of the search.
    const whyNone = product ? NO_APPROVED_PHRASE : PRODUCT_UNCLEAR;
    const message = suggestion.status === 'approved-source' ? suggestion.message : whyNone;
    return { ...frequent, productResolution, suggestion: { ...suggestion, message } };
  }

  // The snapshot is spread first, so that the questions with their suggestions replace the plain
  // ones.
  return {
    ...snapshot,
    highFrequencyQuestions: snapshot.highFrequencyQuestions.map(withSuggestion),
    market: tone.market,
    tone,
    currentProduct,
    autoSend: false,
    persistence: 'session-memory-only',
  };
}

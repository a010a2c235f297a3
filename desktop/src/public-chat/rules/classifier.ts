// Sorts a comment into a question category by its keywords, and picks the answer that an automatic reply would give.
import type { PublicChatAnswerId, PublicChatSettings } from '../../shared/public-chat/public-chat-settings.ts';
import { characterLength, collapseWhitespace, plainLine } from '../../shared/text.ts';
import { PUBLIC_CHAT_CATEGORIES } from './question-categories.ts';

export const CONSERVATIVE_PUBLIC_CHAT_REPLY = '请以直播间页面和主播说明为准';

/** A stored answer to these may be out of date, and a wrong one would be a promise to a customer. */
const CONSERVATIVE_CATEGORY_IDS: readonly PublicChatAnswerId[] = ['price', 'stock', 'shipping'];

const SUPPLEMENTAL_SENSITIVE_QUESTION_RULES = [
  { id: 'discount', label: '折扣与优惠', terms: /折扣|优惠券|优惠码|促销|满减|discount|coupon|promo/ },
  { id: 'refund', label: '退款与退货', terms: /退款|退货|售后|refund|return/ },
  { id: 'contact', label: '联系方式', terms: /联系方式|联系电话|手机号|微信|邮箱|contact|phone|whatsapp|wechat|email/ },
  { id: 'payment', label: '支付方式', terms: /怎么支付|如何付款|付款方式|支付方式|payment|how (?:do i )?pay/ },
  {
    id: 'unconfirmed-claim',
    label: '未确认功效',
    terms: /功效|疗效|治愈|效果保证|有效吗|百分之百|guarantee|cure|does it work/,
  },
];

const MULTI_INTENT_CONNECTOR_PATTERN =
  /(?:^|\s)(?:and|or|y|e|et|und|oder|at|o|ou|и|или)(?:\s|$)|和|以及|还有|并且|同时|หรือ|และ|atau|dan|と|または/;

const SIGNS = /[，。！？、；：,.!?;:'"“”‘’()[\]{}<>/\\|~`@#$%^&*+=_-]+/g;

/** The form in which texts are compared. It stays decomposed; only Latin letters lose their accents. */
export function normalizeChatText(text: unknown): string {
  const decomposed = plainLine(text, 500).normalize('NFKC').normalize('NFD');
  const bare = decomposed.replace(/(\p{Script=Latin})\p{M}+/gu, '$1');
  return collapseWhitespace(bare.toLowerCase().replace(SIGNS, ' '));
}

function compileKeyword(keyword: string) {
  const normalized = normalizeChatText(keyword);
  const pattern = /^[a-z0-9 ]+$/.test(normalized) ? new RegExp(`(?<![a-z0-9])${normalized}(?![a-z0-9])`) : null;
  return { keyword, normalized, score: characterLength(normalized.replaceAll(' ', '')), pattern };
}

/** Best keyword first, so that the first match is the category's best. */
const PUBLIC_CHAT_CATEGORY_MATCHERS = PUBLIC_CHAT_CATEGORIES.map(({ id, label, keywords }) => ({
  categoryId: id,
  categoryLabel: label,
  matchers: keywords.map(compileKeyword).sort((a, b) => b.score - a.score),
}));

export interface PublicChatCategoryCandidate {
  readonly categoryId: PublicChatAnswerId;
  readonly categoryLabel: string;
  readonly score: number;
}

export type PublicChatClassification = { readonly candidates: readonly PublicChatCategoryCandidate[] } & (
  | ({
      readonly status: 'matched';
      readonly reason: 'deterministic-local-keyword';
      readonly matchedKeyword: string;
    } & PublicChatCategoryCandidate)
  | { readonly status: 'ambiguous'; readonly reason: 'multiple-category-matches' }
  | { readonly status: 'unclassified'; readonly reason: 'empty' | 'no-category-match' }
);

export interface PublicChatReplyMatch {
  readonly categoryId: string;
  readonly categoryLabel: string;
  readonly score: number;
  readonly replyText: string;
  readonly conservative?: true;
}

const candidateOf = ({ categoryId, categoryLabel, score }: PublicChatCategoryCandidate) => ({
  categoryId,
  categoryLabel,
  score,
});

const isClearlyAhead = (first: number, second: number) => first >= second + Math.max(4, Math.ceil(second / 2));

/** Takes the result of `normalizeChatText`. */
export function classifyMatchingForm(form: string): PublicChatClassification {
  if (!form) return { status: 'unclassified', reason: 'empty', candidates: [] };
  const found = PUBLIC_CHAT_CATEGORY_MATCHERS.flatMap(({ categoryId, categoryLabel, matchers }) => {
    const best = matchers.find(({ normalized, pattern }) => form.includes(normalized) && (pattern?.test(form) ?? true));
    return best ? [{ categoryId, categoryLabel, score: best.score, matchedKeyword: best.keyword }] : [];
  }).sort((a, b) => b.score - a.score || (a.categoryId < b.categoryId ? -1 : 1));

  const [first, second] = found;
  if (!first) return { status: 'unclassified', reason: 'no-category-match', candidates: [] };
  if (second && (MULTI_INTENT_CONNECTOR_PATTERN.test(form) || !isClearlyAhead(first.score, second.score)))
    return { status: 'ambiguous', reason: 'multiple-category-matches', candidates: found.map(candidateOf) };
  return { status: 'matched', reason: 'deterministic-local-keyword', candidates: [], ...first };
}

export const classifyPublicChatQuestionDetailed = (text: unknown) => classifyMatchingForm(normalizeChatText(text));

export function classifyPublicChatQuestion(text: unknown): PublicChatCategoryCandidate | null {
  const classification = classifyPublicChatQuestionDetailed(text);
  return classification.status === 'matched' ? candidateOf(classification) : null;
}

function matchConservativePublicChatQuestion(
  form: string,
  classification: PublicChatClassification,
): PublicChatReplyMatch | null {
  const cautious = { replyText: CONSERVATIVE_PUBLIC_CHAT_REPLY, conservative: true } as const;
  const candidates = classification.status === 'matched' ? [classification] : classification.candidates;
  const category = candidates.find(({ categoryId }) => CONSERVATIVE_CATEGORY_IDS.includes(categoryId));
  if (category) return { ...candidateOf(category), ...cautious };
  const rule = SUPPLEMENTAL_SENSITIVE_QUESTION_RULES.find(({ terms }) => terms.test(form));
  return rule ? { categoryId: rule.id, categoryLabel: rule.label, score: 1, ...cautious } : null;
}

type Answers = Pick<PublicChatSettings, 'answers'>;

/** For a caller that has classified the comment already. A sensitive topic always wins over a stored answer. */
export function replyMatchOf(
  { answers }: Answers,
  form: string,
  classification: PublicChatClassification,
): PublicChatReplyMatch | null {
  const conservative = matchConservativePublicChatQuestion(form, classification);
  if (conservative || classification.status !== 'matched') return conservative;
  const replyText = answers[classification.categoryId];
  return replyText ? { ...candidateOf(classification), replyText } : null;
}

export function bestReplyMatch(settings: Answers, text: unknown): PublicChatReplyMatch | null {
  const form = normalizeChatText(text);
  return replyMatchOf(settings, form, classifyMatchingForm(form));
}

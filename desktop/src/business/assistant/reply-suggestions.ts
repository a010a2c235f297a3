// Proposes a reply to a viewer, only ever from an approved source. It composes no text and sends none.
import type { ReplySource, ReplySuggestion } from '../../shared/business/assistant-dashboard.ts';
import { asRecord, isPlainRecord, textOf, type PlainRecord } from '../../shared/values.ts';
import { scanBusinessRisk } from '../checks/risk-scan.ts';
import { getMarketToneHint } from './market-tones.ts';
import { normalizeKey, optionalText, requiredText } from './text-rules.ts';

interface SuggestionRequest {
  readonly category?: string;
  readonly question?: string;
  readonly market?: string;
  readonly answerId?: string;
  /** A list of records, or a map from a category or id to its answer. Approved unless marked otherwise. */
  readonly approvedAnswers?: unknown;
  readonly knowledgeId?: string;
  /** A list of records. Only those marked as approved count. */
  readonly knowledgeEntries?: unknown;
}

interface Answer {
  readonly text: string;
  readonly source: ReplySource;
}

/**
 * Null and undefined match no key, not even an empty one.
 */
const hasKey = (value: unknown, key: string) => value !== undefined && value !== null && normalizeKey(value) === key;

/** Returns the empty text when there is no answer. */
function answerText(answer: unknown, label: string): string {
  // Only an explicit false withdraws an answer here. The stricter demand for `approved: true` is
  // made by the search through the knowledge entries.
  if (asRecord(answer).approved === false) return '';
  // `text` is read only when `answer` is null or undefined. An empty `answer` still hides it, and
  // the record then counts as having no answer.
  const text = isPlainRecord(answer) ? (answer.answer ?? answer.text) : answer;
  return typeof text === 'string' && text.trim() ? requiredText(text, label, 1000) : '';
}

function fixedAnswerOf(answer: unknown, id: unknown, category: unknown): Answer | undefined {
  const text = answerText(answer, '已审批固定答案');
  if (!text) return undefined;
  return { text, source: { type: 'approved-fixed-answer', id: textOf(id), category: textOf(category) } };
}

/** Only the first entry of that key counts, even if it has no answer. */
function findFixedAnswer(answers: unknown, wanted: string): Answer | undefined {
  if (answers === undefined || answers === null || !wanted) return undefined;
  const key = normalizeKey(wanted);
  if (isPlainRecord(answers)) {
    // Both sides are normalized, so a request for "price" finds the name "Price?". The name found
    // then serves as both id and category of the source.
    const name = Object.keys(answers).find((candidate) => hasKey(candidate, key));
    return name === undefined ? undefined : fixedAnswerOf(answers[name], name, name);
  }
  if (!Array.isArray(answers)) throw new Error('approvedAnswers 必须是对象或数组');
  // Entries marked false are skipped, so a later one with the same key can be found. An entry with
  // an id is compared by that id alone; its category counts only when the id is empty.
  const entry = answers
    .map(asRecord)
    .find(({ approved, id, category }) => approved !== false && hasKey(id || category, key));
  return entry && fixedAnswerOf(entry, entry.id || entry.category || wanted, entry.category || wanted);
}

/**
 * `asked` must already be normalized. A question has to match as a whole, while a keyword may
 * stand anywhere in it: "size" fits "what size is it", but also "oversized". Keywords that
 * normalize to nothing are left out, because every text contains the empty one.
 */
function answersQuestion({ question, keywords }: PlainRecord, asked: string): boolean {
  if (!asked) return false;
  const keys = Array.isArray(keywords) ? keywords.map(normalizeKey) : [];
  return hasKey(question, asked) || keys.some((key) => key !== '' && asked.includes(key));
}

/**
 * The request is read once and yields a test for single entries. An id outranks the category, and
 * the category outranks the question. Only the strongest one given is compared, so a category
 * without a match does not fall back to the question's wording.
 */
function knowledgeTest(request: SuggestionRequest, category: string): (entry: PlainRecord) => boolean {
  const id = optionalText(request.knowledgeId, '知识条目编号', 200);
  const question = optionalText(request.question, '观众问题', 2000);
  const key = normalizeKey(id || category || question);
  if (id) return (entry) => hasKey(entry.id, key);
  return (entry) => (category ? hasKey(entry.category, key) : answersQuestion(entry, key));
}

function findKnowledgeAnswer(request: SuggestionRequest, category: string): Answer | undefined {
  const entries = request.knowledgeEntries;
  if (entries === undefined || entries === null) return undefined;
  if (!Array.isArray(entries)) throw new Error('knowledgeEntries 必须是数组');
  const fits = knowledgeTest(request, category);
  // Unlike the fixed answers, an approved entry that fits but has no usable text does not end the
  // search; the next one gets its turn. The order of the list decides between several that fit.
  for (const entry of entries.map(asRecord)) {
    const text = entry.approved === true && fits(entry) && answerText(entry, '已审批知识答案');
    if (!text) continue;
    const id = textOf(entry.id || entry.category || 'approved-knowledge');
    return { text, source: { type: 'approved-knowledge', id, category: textOf(entry.category || category) } };
  }
  return undefined;
}

export function suggestApprovedReply(request: SuggestionRequest): ReplySuggestion {
  if (!isPlainRecord(request)) throw new Error('建议话术请求必须是对象');
  const category = optionalText(request.category, '问题类别', 100);
  const answerId = optionalText(request.answerId, '固定答案编号', 200);
  // Shared by both outcomes, so an answer from an approved source still demands review and is
  // never marked for sending. An unsupported market raises its error here even if no answer would
  // be found.
  const always = { tone: getMarketToneHint(request.market), requiresReview: true, autoSend: false } as const;
  // A fixed answer wins. The knowledge entries are tried when there is none, and also when the one
  // found has no text.
  const answer =
    findFixedAnswer(request.approvedAnswers, answerId || category) ?? findKnowledgeAnswer(request, category);
  if (!answer) {
    const message = '没有找到已审批的固定答案或知识条目，请人工回复。';
    return { status: 'no-approved-source', text: '', source: null, message, risk: null, ...always };
  }
  const message = '建议话术来自已审批依据，发送前仍需人工确认。';
  // Approval does not replace the scan. Its result goes along for the person who reviews the
  // reply, and a high severity does not withdraw the suggestion.
  return { status: 'approved-source', ...answer, message, risk: scanBusinessRisk(answer.text), ...always };
}

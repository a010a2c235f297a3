// The viewers' comments of the last minutes, grouped by category or wording. Expired ones leave when the time is next read.
import type {
  BusinessAssistantSnapshot,
  CommentSample,
  HighFrequencyQuestion,
} from '../../shared/business/assistant-dashboard.ts';
import { isPlainRecord, type PlainRecord } from '../../shared/values.ts';
import { ArrivalQueue } from './arrival-queue.ts';
import { normalizeKey, optionalText, requiredText } from './text-rules.ts';

export interface CommentWindowOptions {
  readonly now: () => number;
  readonly windowMs: number;
  readonly highFrequencyThreshold: number;
  readonly sampleLimit: number;
}

export interface ChatComment {
  readonly sourceMessageId: string | number | bigint;
  readonly text: string;
  readonly category?: string;
  /** Outranks the category for grouping. */
  readonly questionKey?: string;
  readonly question?: string;
}

export type CommentIngestResult = { readonly sourceMessageId: string } & (
  | { accepted: true; duplicate: false; groupKey: string; sampleCount: number; isHighFrequency: boolean }
  | { accepted: false; duplicate: true; reason: 'duplicate-source-message-id' }
);

/**
 * Taken from the comment that opens a group. Later comments with the same key add to the count but
 * change neither the category nor the question shown.
 */
type Topic = Pick<HighFrequencyQuestion, 'groupKey' | 'groupType' | 'category' | 'question'>;

interface Group {
  readonly topic: Topic;
  readonly comments: ArrivalQueue<CommentSample>;
}

const keyOrder = new Intl.Collator();

/**
 * Numbers and bigints become decimal text, so 42, 42n and "42" are one message for the duplicate
 * check.
 */
function messageIdOf(value: unknown): string {
  const id = typeof value === 'number' || typeof value === 'bigint' ? String(value) : value;
  if (typeof id !== 'string' || !id.trim()) throw new Error('sourceMessageId 不能为空，必须使用真实弹幕编号');
  return requiredText(id, 'sourceMessageId ', 200);
}

/**
 * The grouping key is the question key, else the category, else the question, which itself falls
 * back to the comment's text. With the category "Price" alone the result is "category:price";
 * adding the question key "Size?" makes it "question:size".
 */
function topicOf(input: PlainRecord, text: string): Topic {
  const category = optionalText(input.category, '问题类别', 100);
  const questionKey = optionalText(input.questionKey, '问题标识', 300);
  const question = optionalText(input.question, '问题名称', 500) || text;
  // The type is part of the group key, which keeps a category and a question of the same wording
  // apart.
  const groupType = category && !questionKey ? 'category' : 'question';
  const key = normalizeKey(questionKey || category || question);
  // A comment of nothing but punctuation, such as "?!", leaves an empty key. Without this error
  // all such comments would fall into one group.
  if (!key) throw new Error('问题类别或问题正文无法用于聚合');
  return { groupKey: `${groupType}:${key}`, groupType, category, question };
}

/**
 * Needs a group with at least one comment and a limit of at least 1, as both time stamps are read
 * without a check. The last sample must be the newest for `latestAt` to be right. The samples are
 * copied, so a caller who changes one leaves the window as it was.
 */
function describe({ topic, comments }: Group, sampleLimit: number): HighFrequencyQuestion {
  const samples = comments.newest(sampleLimit).map((sample) => ({ ...sample }));
  return {
    ...topic,
    sampleCount: comments.size,
    firstAt: comments.oldest!.receivedAt,
    latestAt: samples.at(-1)!.receivedAt,
    samples,
  };
}

export function createCommentWindow({ now, windowMs, highFrequencyThreshold, sampleLimit }: CommentWindowOptions) {
  /** The group of each comment in the window. The oldest comment is the oldest one of the first group here. */
  const arrivals = new ArrivalQueue<Group>();
  const messageIds = new Set<string>();
  const groups = new Map<string, Group>();
  // Pruning does not lower this number, unlike the window's message count, which is the length of
  // `arrivals`.
  let sessionUniqueMessageCount = 0;

  /** Returns the current time. */
  function prune(): number {
    const time = Number(now());
    if (!Number.isFinite(time)) throw new Error('当前时间无效，无法统计本场弹幕');
    // A group stands in `arrivals` once for each of its comments. If A, B and A arrive in turn,
    // the queue is A, B, A, and its head leads to the group that holds the oldest comment. Both
    // queues must lose their head in the same step, or the next head would point to the wrong
    // comment.
    while (arrivals.oldest) {
      const { topic, comments } = arrivals.oldest;
      const { receivedAt, sourceMessageId } = comments.oldest!;
      // A comment exactly as old as the window stays. With a window of 600,000 and a time of
      // 600,001, one received at 0 leaves and one received at 1 stays. Stopping here relies on a
      // clock that does not run backwards.
      if (receivedAt >= time - windowMs) break;
      arrivals.dropOldest();
      comments.dropOldest();
      // Ids are remembered only as long as their comment, which bounds the set. The same id counts
      // as new afterwards.
      messageIds.delete(sourceMessageId);
      // Groups left in the map are never empty, which `describe` depends on.
      if (comments.size === 0) groups.delete(topic.groupKey);
    }
    return time;
  }

  function ingestComment(input: ChatComment): CommentIngestResult {
    if (!isPlainRecord(input)) throw new Error('弹幕事件必须是对象');
    const sourceMessageId = messageIdOf(input.sourceMessageId);
    // Pruning comes before the duplicate check, so an expired id no longer counts as a duplicate.
    // The comment also gets the time of this same clock reading.
    const receivedAt = prune();
    if (messageIds.has(sourceMessageId))
      return { accepted: false, duplicate: true, reason: 'duplicate-source-message-id', sourceMessageId };

    // The text and the topic can both raise an error, so they are worked out before anything is
    // stored. A refused comment leaves no group, id or count behind.
    const text = requiredText(input.text, '弹幕正文', 2000);
    const topic = topicOf(input, text);
    const { groupKey } = topic;
    const group = groups.get(groupKey) ?? { topic, comments: new ArrivalQueue() };
    groups.set(groupKey, group);
    group.comments.append({ sourceMessageId, text, receivedAt });
    arrivals.append(group);
    messageIds.add(sourceMessageId);
    sessionUniqueMessageCount++;

    const sampleCount = group.comments.size;
    // The count includes this comment, so with a threshold of 3 the third one is the first to
    // report true.
    const isHighFrequency = sampleCount >= highFrequencyThreshold;
    return { accepted: true, duplicate: false, sourceMessageId, groupKey, sampleCount, isHighFrequency };
  }

  function snapshot(): BusinessAssistantSnapshot {
    prune();
    // Larger groups come first, then the one with the later newest comment, then the key in
    // collation order, so that ties keep a stable order.
    const highFrequencyQuestions = [...groups.values()]
      .filter(({ comments }) => comments.size >= highFrequencyThreshold)
      .map((group) => describe(group, sampleLimit))
      .sort(
        (a, b) => b.sampleCount - a.sampleCount || b.latestAt - a.latestAt || keyOrder.compare(a.groupKey, b.groupKey),
      );
    return {
      windowMs,
      highFrequencyThreshold,
      windowMessageCount: arrivals.size,
      sessionUniqueMessageCount,
      highFrequencyQuestions,
    };
  }

  return { ingestComment, snapshot };
}

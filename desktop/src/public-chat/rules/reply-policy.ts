// Decides for every comment whether an automatic reply goes out, and which one.
import { BoundedMap } from '../../shared/bounded.ts';
import type { IgnoreReason } from '../../shared/public-chat/public-chat-events.ts';
import { plainLine } from '../../shared/text.ts';
import { deepFreeze } from '../../shared/values.ts';
import { sanitizePublicChatSettings } from '../public-chat-settings.ts';
import { forgetBefore, setNewest } from './aging.ts';
import { classifyMatchingForm, normalizeChatText, replyMatchOf, type PublicChatClassification } from './classifier.ts';
import {
  createPublicChatSendGuard,
  viewerKeyOf,
  type PublicChatSendGuard,
  type SendTurn,
  type Viewer,
} from './send-guard.ts';
import type { GuardOptions } from './translation-guard.ts';

/**
 * Counts for both memories below. A repeat does not renew the entry of a comment, so a viewer who
 * writes the same line every 30 seconds is judged afresh once the first one is more than two
 * minutes old.
 */
const MEMORY_MS = 120_000;
const MAX_RECENT_MESSAGES = 3000;

/**
 * Whoever receives this holds a turn that already counts against the send limits. It must either
 * post the reply or call giveBack on the turn, or the next replies wait for nothing.
 */
export interface DecisionToReply {
  readonly action: 'reply';
  readonly viewerKey: string;
  readonly categoryId: string;
  readonly categoryLabel: string;
  /** In Chinese. */
  readonly replyText: string;
  readonly conservative: boolean;
  readonly turn: SendTurn;
}

/**
 * The optional fields show how far the comment got. Disabled, empty, own-reply and duplicate carry
 * none, a refusal by the send guard carries only the category id, and the other reasons carry the
 * viewer and the classification.
 */
interface DecisionToIgnore {
  readonly action: 'ignore';
  readonly reason: IgnoreReason;
  readonly viewerKey?: string;
  readonly classificationStatus?: PublicChatClassification['status'];
  readonly categoryId?: string;
  readonly categoryLabel?: string;
  readonly categoryCandidates?: readonly string[];
}

export type PublicChatReplyDecision = DecisionToReply | DecisionToIgnore;

interface Comment extends Viewer {
  readonly id?: string;
  readonly text: string;
}

interface Circumstances {
  readonly automaticAllowed?: boolean;
  /** Without a sure language, an answer could go out in a wrong one. */
  readonly languageConfirmed?: boolean;
}

interface OwnReply {
  readonly time: number;
  /** The account that posts it, which need not be the channel's. Unknown until the room echoes the reply. */
  echoedBy?: string;
}

/** The first comment with the reply's text is its echo. After that, viewers may ask in the same words ("hay talla 38"). */
function isEcho(reply: OwnReply | undefined, viewerKey: string): boolean {
  if (!reply) return false;
  // The test also writes: the first account to ask claims the reply. If A's comment is the first
  // with these words, A is the echo now and on later calls, while the same words from B return
  // false.
  reply.echoedBy ??= viewerKey;
  return reply.echoedBy === viewerKey;
}

const ignore = (reason: IgnoreReason, fields?: Omit<DecisionToIgnore, 'action' | 'reason'>): DecisionToIgnore => ({
  action: 'ignore',
  reason,
  ...fields,
});

/**
 * Spreading false adds nothing, so a category appears only for a match and candidates only for an
 * ambiguous comment.
 */
function classificationFields(found: PublicChatClassification) {
  return {
    classificationStatus: found.status,
    ...(found.status === 'matched' && { categoryId: found.categoryId, categoryLabel: found.categoryLabel }),
    ...(found.status === 'ambiguous' && { categoryCandidates: found.candidates.map(({ categoryId }) => categoryId) }),
  };
}

export function createPublicChatReplyPolicy(options: GuardOptions & { readonly sendGuard?: PublicChatSendGuard }) {
  // A guard passed in lets manual replies share the limits with automatic ones, as a chat run
  // does. Without one, the policy counts only its own replies.
  const { now = Date.now, sendGuard = createPublicChatSendGuard(options) } = options;
  const settings = deepFreeze(sanitizePublicChatSettings(options.settings));
  const recentMessages = new BoundedMap<string, number>(MAX_RECENT_MESSAGES);
  const ownReplies = new Map<string, OwnReply>();

  function decide(form: string, viewerKey: string, circumstances: Circumstances): PublicChatReplyDecision {
    const { automaticAllowed = settings.autoReplyEnabled, languageConfirmed = true } = circumstances;
    // Classified before the pause is checked, so that a comment ignored as paused still reports
    // its category.
    const classification = classifyMatchingForm(form);
    const fields = { viewerKey, ...classificationFields(classification) };
    if (!automaticAllowed) return ignore('paused', fields);
    const match = replyMatchOf(settings, form, classification);
    if (!match) return ignore(classification.status === 'ambiguous' ? 'ambiguous-category' : 'no-match', fields);
    if (!languageConfirmed) return ignore('language-unconfirmed', fields);
    const { categoryId, categoryLabel, replyText, conservative = false } = match;
    // Must stay the last check, because a granted reservation takes a place in the limits at once.
    // An earlier one would let comments without an answer use up the cooldown of others.
    const reservation = sendGuard.reserve(viewerKey);
    if (!reservation.allowed) return ignore(reservation.reason, { categoryId });
    const { turn } = reservation;
    return { action: 'reply', viewerKey, categoryId, categoryLabel, replyText, conservative, turn };
  }

  // While the chat is disabled nothing is remembered. Otherwise old entries go first, then the
  // echo and duplicate checks run, and only a new comment from someone else reaches decide.
  function evaluate(comment: Comment, circumstances: Circumstances = {}): PublicChatReplyDecision {
    if (!settings.enabled) return ignore('disabled');
    const time = now();
    // The values of this map are the times themselves, so Number serves as the reader of the time.
    forgetBefore(recentMessages, time - MEMORY_MS, Number);
    forgetBefore(ownReplies, time - MEMORY_MS, (reply) => reply.time);
    if (!comment.text.trim()) return ignore('empty');
    const form = normalizeChatText(comment.text);
    const viewerKey = viewerKeyOf(comment);
    const ownReply = ownReplies.get(form);
    if (isEcho(ownReply, viewerKey)) return ignore('own-reply');
    // Without an id, the same viewer with the same normalized words counts as a repeat. The
    // separator keeps the two parts apart, so that "ab" with "c" and "a" with "bc" give different
    // keys.
    const messageKey = plainLine(comment.id, 200) || `${viewerKey}\0${form}`;
    if (recentMessages.has(messageKey)) return ignore('duplicate');
    // Stored before the decision, whatever it will be. A comment ignored as paused or during a
    // cooldown is therefore not answered when it arrives again within the memory time.
    recentMessages.set(messageKey, time);
    // A viewer may have said the words before their echo came. Shown as a comment, that must not be answered.
    return decide(form, viewerKey, ownReply ? { ...circumstances, automaticAllowed: false } : circumstances);
  }

  /** The room echoes a reply as a comment, sometimes before the relay has confirmed the send. */
  function rememberOwnReply(text: string): void {
    const form = normalizeChatText(text);
    // Runs at the attempt and again at delivery. The second call renews the time but keeps the
    // account that echoed in between; losing it would let the next viewer with these words be
    // taken for the echo.
    if (form) setNewest(ownReplies, form, { time: now(), echoedBy: ownReplies.get(form)?.echoedBy });
  }

  // Also empties the send guard, so with a shared guard the cooldowns of manual replies end too.
  function reset(): void {
    recentMessages.clear();
    ownReplies.clear();
    sendGuard.reset();
  }

  return Object.freeze({
    settings,
    evaluate,
    recordOutgoingAttempt: rememberOwnReply,
    recordDelivered: rememberOwnReply,
    reset,
  });
}

export type PublicChatReplyPolicy = ReturnType<typeof createPublicChatReplyPolicy>;

// Limits how many chat translations a session may ask for, and estimates what they cost.
import type { PublicChatSettings } from '../../shared/public-chat/public-chat-settings.ts';
import type { PublicChatTranslationUsage, TranslationRefusal } from '../../shared/public-chat/public-chat-status.ts';
import { characterLength, plainLine } from '../../shared/text.ts';
import { sanitizePublicChatSettings } from '../public-chat-settings.ts';
import { MinuteWindow } from './minute-window.ts';

/**
 * Charged for each request on top of its length, so that many short comments still use up the
 * budget.
 */
export const PUBLIC_CHAT_TRANSLATION_REQUEST_BASE_UNITS = 100;
/**
 * Caps the count of each refusal reason, not the total of refusals.
 */
const MAX_REASON_COUNT = 1_000_000_000;

/**
 * A text of 40 characters is estimated at 100 + 40 = 140 units.
 */
export function estimatePublicChatTranslationBudgetUnits(text: unknown): number {
  return PUBLIC_CHAT_TRANSLATION_REQUEST_BASE_UNITS + characterLength(plainLine(text, 500));
}

/** "incoming" is a comment into Chinese, "outgoing" a reply into the viewer's language. */
export type TranslationDirection = 'incoming' | 'outgoing';

export interface BudgetRequest {
  readonly direction: TranslationDirection;
  readonly sourceLanguage: string;
  readonly targetLanguage: string;
  readonly text: string;
}

/**
 * An allowed reservation may still cost nothing: for the same language it has zero units and
 * expects no provider call. A refused one also has zero units, but the call would have been
 * needed.
 */
export type PublicChatTranslationReservation = {
  readonly budgetUnits: number;
  readonly providerCallExpected: boolean;
} & (
  | { readonly allowed: true; readonly reason: '' | 'same-language' }
  | { readonly allowed: false; readonly reason: TranslationRefusal }
);

export interface GuardOptions {
  readonly settings: Partial<PublicChatSettings>;
  readonly now?: () => number;
}

/**
 * Case does not matter, so "ES" equals "es". An empty or "auto" source is unknown and never counts
 * as the same, even if the target reads alike.
 */
function isSameLanguage({ sourceLanguage, targetLanguage }: BudgetRequest): boolean {
  const [source, target] = [sourceLanguage, targetLanguage].map((code) => plainLine(code, 20).toLowerCase());
  return source !== '' && source !== 'auto' && source === target;
}

/**
 * A function rather than a constant, because each reset needs a new map and a new minute window.
 */
const nothingUsed = () => ({
  incoming: 0,
  outgoing: 0,
  units: 0,
  refused: 0,
  refusals: new Map<TranslationRefusal, number>(),
  lastMinute: new MinuteWindow(),
});

export function createPublicChatTranslationGuard({ settings, now = Date.now }: GuardOptions) {
  const limits = sanitizePublicChatSettings(settings);
  let used = nothingUsed();

  // The first limit that is hit names the reason. The minute limit holds back incoming comments
  // only, while both directions share the session limits.
  function refusalOf(direction: TranslationDirection, units: number, time: number): TranslationRefusal | null {
    if (direction === 'incoming' && used.lastMinute.countAt(time) >= limits.incomingTranslationRequestsPerMinute)
      return 'incoming-minute-limit';
    if (used.incoming + used.outgoing >= limits.sessionTranslationRequestLimit) return 'session-request-limit';
    // The new request is added before comparing, and filling the budget exactly is allowed. With a
    // limit of 1000 and 860 used, 140 units pass and 141 are refused.
    return used.units + units > limits.sessionTranslationBudgetUnits ? 'session-budget-limit' : null;
  }

  /** Units are not given back when the translation then fails: the provider may have charged for it. */
  function reserve(request: BudgetRequest): PublicChatTranslationReservation {
    // Returns before any counter is touched, so such requests pass even when the session limits
    // are used up.
    if (isSameLanguage(request))
      return { allowed: true, reason: 'same-language', budgetUnits: 0, providerCallExpected: false };
    const { direction } = request;
    const time = now();
    const budgetUnits = estimatePublicChatTranslationBudgetUnits(request.text);
    const reason = refusalOf(direction, budgetUnits, time);
    if (reason) {
      used.refused++;
      used.refusals.set(reason, Math.min(MAX_REASON_COUNT, (used.refusals.get(reason) ?? 0) + 1));
      return { allowed: false, reason, budgetUnits: 0, providerCallExpected: true };
    }
    // The direction doubles as the name of its counter, so the two names must stay equal to those
    // in nothingUsed.
    used[direction]++;
    used.units += budgetUnits;
    if (direction === 'incoming') used.lastMinute.add(time);
    return { allowed: true, reason: '', budgetUnits, providerCallExpected: true };
  }

  // Refused requests appear in the degraded counts but not in the session request count. Reasons
  // are sorted by name, which keeps their order independent of which came first.
  const snapshot = (): PublicChatTranslationUsage => ({
    evidenceClass: 'deterministic-estimate-not-provider-billing',
    requestBaseUnits: PUBLIC_CHAT_TRANSLATION_REQUEST_BASE_UNITS,
    incomingRequestsInCurrentMinute: used.lastMinute.countAt(now()),
    incomingRequestsPerMinuteLimit: limits.incomingTranslationRequestsPerMinute,
    sessionRequestCount: used.incoming + used.outgoing,
    sessionRequestLimit: limits.sessionTranslationRequestLimit,
    incomingRequestCount: used.incoming,
    outgoingRequestCount: used.outgoing,
    budgetUnitsUsed: used.units,
    budgetUnitsLimit: limits.sessionTranslationBudgetUnits,
    degradedCount: used.refused,
    degradationReasonCounts: Object.fromEntries([...used.refusals].sort(([a], [b]) => (a < b ? -1 : 1))),
  });

  // Reset replaces the whole object. The functions above read the variable on each call, so they
  // see the new one.
  return Object.freeze({ reserve, snapshot, reset: () => void (used = nothingUsed()) });
}

export type PublicChatTranslationGuard = ReturnType<typeof createPublicChatTranslationGuard>;

// Why a request is refused before its handler sees it: first who sends it, then what the live session forbids.
import type { BridgeGuard, BridgeRequest } from '../../shared/bridge/bridge-contract.ts';
import type { RequestSender } from '../../shared/bridge/bridge-sides.ts';
import { MAIN_WINDOW_ONLY } from '../../shared/bridge/main-window-only.ts';
import { asRecord } from '../../shared/values.ts';

export interface Circumstances extends RequestSender {
  readonly signedIn: boolean;
  readonly liveSessionId: string | null;
}

/** The text of the refusal, or false. */
type Rule = (circumstances: Circumstances, row: BridgeRequest) => string | false;

/**
 * The `&&` gives false when the sender is in order and the text otherwise, which is the form that
 * `Rule` asks for.
 */
const requireTrustedSender: Rule = ({ window }) => window === 'foreign' && '拒绝未知窗口请求';

const requireMainWindowSender: Rule = ({ window }, { wrongSender = MAIN_WINDOW_ONLY }) =>
  window !== 'main' && wrongSender;

/**
 * A row without `wrongSender` refuses with an empty text, which is still a refusal.
 */
const requireOverlaySender: Rule = ({ window }, { wrongSender = '' }) => window !== 'overlay' && wrongSender;

/**
 * The order within a list decides which text is given, since the first refusal ends the check.
 * Under `trusted+main` an unknown window reads 拒绝未知窗口请求, while the overlay gets the text for the
 * wrong window.
 */
const guards: Record<BridgeGuard, readonly Rule[]> = {
  trusted: [requireTrustedSender],
  main: [requireMainWindowSender],
  'trusted+main': [requireTrustedSender, requireMainWindowSender],
  history: [
    requireTrustedSender,
    requireMainWindowSender,
    ({ topFrame }) => !topFrame && '翻译记录只允许在主界面打开。',
    ({ signedIn }) => !signedIn && '请先登录账号。',
  ],
  overlay: [requireTrustedSender, requireOverlaySender],
  'overlay-top-frame': [
    requireTrustedSender,
    requireOverlaySender,
    ({ topFrame }, { wrongSender = '' }) => !topFrame && wrongSender,
  ],
};

/**
 * `needsSession` and `live` are refusal texts as well as conditions. A row with `needsSession` is
 * served only while its session runs; one with `live` is refused during any session, or only for
 * the first argument named in `liveOnlyFor`.
 */
function sessionRefusal(row: BridgeRequest, liveSessionId: string | null, first: unknown): string | undefined {
  if (liveSessionId === null) return row.needsSession;
  // It must be the session that runs now: a late request with the id of an earlier one is refused
  // although another is live.
  if (row.needsSession) return asRecord(first).sessionId === liveSessionId ? undefined : row.needsSession;
  return row.liveOnlyFor === undefined || row.liveOnlyFor === first ? row.live : undefined;
}

/** `first` is the request's first argument. */
export function refusalOf(row: BridgeRequest, circumstances: Circumstances, first: unknown): string | undefined {
  for (const rule of guards[row.from]) {
    const refusal = rule(circumstances, row);
    // Must compare with false: a test for truthiness would let an empty refusal text pass.
    if (refusal !== false) return refusal;
  }
  return sessionRefusal(row, circumstances.liveSessionId, first);
}

// Turns the main page's subtitle updates into payloads, and matches the overlay page's confirmations with them.
import {
  OVERLAY_EVIDENCE,
  SUBTITLE_FONT_SIZE,
  type OverlayDiagnosticContext,
  type OverlayPayload,
  type OverlayRenderContext,
} from '../../shared/host/overlay.ts';
import { SUBTITLE_POSITIONS } from '../../shared/host/settings.ts';
import { plainLine } from '../../shared/text.ts';
import { asRecord, clamp, isCount, isOneOf, textOf, type PlainRecord } from '../../shared/values.ts';

const MAX_DIAGNOSTIC_NUMBER = 1_000_000_000;
const CUT_LENGTH = 200;

const WAITING_PAYLOAD: OverlayPayload = {
  active: false,
  source: '等待真实接口输入…',
  translation: '',
  provider: 'qwen',
  evidence: OVERLAY_EVIDENCE.notRunning,
  fontSize: SUBTITLE_FONT_SIZE.default,
  position: 'bottom',
};

function evidenceOf({ active, sessionActive }: PlainRecord): OverlayPayload['evidence'] {
  if (active) return OVERLAY_EVIDENCE.speaking;
  return sessionActive === true ? OVERLAY_EVIDENCE.betweenSentences : OVERLAY_EVIDENCE.notRunning;
}

/**
 * Keeps the end of a text that is too long: the seller speaks on and on, and the newest words count. It is cut in large
 * steps, or all lines would break anew at each new word. What is left of a word or price at the cut goes too: "1299 yuan"
 * must not become "299 yuan".
 */
function lastOf(text: unknown, maximum: number): string {
  const line = plainLine(text, Infinity);
  if (line.length <= maximum) return line;
  const surplus = Math.ceil((line.length - maximum) / CUT_LENGTH) * CUT_LENGTH;
  return line.slice(surplus).replace(/^(?:\S{0,60}\s)?\P{L}{0,20}/u, '');
}

function normalizeSubtitle(request: PlainRecord, savedFontSize: number): OverlayPayload {
  const fontSize = Number(textOf(request.fontSize)) || savedFontSize;
  return {
    active: Boolean(request.active),
    source: lastOf(request.source, 500),
    translation: lastOf(request.translation, 1000),
    provider: request.provider === 'volcengine' ? 'volcengine' : 'qwen',
    evidence: evidenceOf(request),
    fontSize: Math.round(clamp(fontSize, SUBTITLE_FONT_SIZE.minimum, SUBTITLE_FONT_SIZE.maximum)),
    position: isOneOf(request.position, SUBTITLE_POSITIONS) ? request.position : 'bottom',
    itemId: typeof request.itemId === 'string' ? request.itemId.replace(/[^\w-]/g, '').slice(0, 80) : '',
  };
}

const isCountFrom = (value: unknown, minimum: number): value is number =>
  isCount(value) && value >= minimum && value <= MAX_DIAGNOSTIC_NUMBER;

function readDiagnosticContext(context: unknown): OverlayDiagnosticContext | null {
  const { sessionId, segmentStartElapsedMs, generation } = asRecord(context);
  const valid = typeof sessionId === 'string' && isCountFrom(segmentStartElapsedMs, 0) && isCountFrom(generation, 1);
  return valid ? { sessionId, segmentStartElapsedMs, generation } : null;
}

export interface SubtitleFeedOptions {
  readonly savedFontSize: () => number;
  /** Whether a subtitle of this session would reach the viewers right now. */
  readonly isOnAir: (sessionId: string) => boolean;
}

export function createSubtitleFeed({ savedFontSize, isOnAir }: SubtitleFeedOptions) {
  let latest = WAITING_PAYLOAD;
  let awaited: OverlayRenderContext | null = null;

  return Object.freeze({
    latest: () => latest,

    update(request: PlainRecord, fromTopFrame: boolean): { renderExpected: boolean; requestId: number } {
      const requestId = ((latest.requestId ?? 0) % Number.MAX_SAFE_INTEGER) + 1;
      const subtitle = normalizeSubtitle(request, savedFontSize());
      const context = readDiagnosticContext(request.diagnosticContext);
      const drawable = fromTopFrame && subtitle.active && subtitle.translation !== '';
      awaited = drawable && context && isOnAir(context.sessionId) ? { requestId, ...context } : null;
      const ticket = { requestId, renderExpected: awaited !== null };
      latest = { ...ticket, ...subtitle };
      return ticket;
    },

    /** Returns the context of the awaited update if `requestId` confirms it (at most once), else null. */
    confirm(requestId: unknown): OverlayRenderContext | null {
      const confirmed = awaited;
      if (!confirmed || confirmed.requestId !== requestId || !isOnAir(confirmed.sessionId)) return null;
      awaited = null;
      return confirmed;
    },
  });
}

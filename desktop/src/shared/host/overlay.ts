// What the main page, the host and the overlay page tell each other about a subtitle.
import type { Rectangle } from '../geometry.ts';
import { asRecord } from '../values.ts';
import type { Settings, SubtitlePosition } from './settings.ts';

export const SUBTITLE_FONT_SIZE = { minimum: 18, maximum: 72, default: 34 } as const;

export const OVERLAY_EVIDENCE = {
  speaking: '真实接口会话',
  betweenSentences: '等待下一句',
  notRunning: '未运行',
} as const;

/** Which part of which live session a subtitle belongs to. */
export interface OverlayDiagnosticContext {
  readonly sessionId: string;
  readonly segmentStartElapsedMs: number;
  /** The generation of the provider connection. */
  readonly generation: number;
}

/** Every update carries it, so that no subtitle falls back to another look. */
export interface SubtitleLook {
  readonly fontSize: number;
  readonly position: SubtitlePosition;
}

export const subtitleLookOf = (settings: Pick<Settings, 'subtitleFontSize' | 'subtitlePosition'>): SubtitleLook => ({
  fontSize: settings.subtitleFontSize,
  position: settings.subtitlePosition,
});

export interface OverlayUpdateRequest extends SubtitleLook {
  /** A translated subtitle is live. */
  readonly active: boolean;
  /** A session with voice or subtitle output runs, whether or not a sentence is showing. */
  readonly sessionActive?: boolean;
  readonly source?: string;
  readonly translation?: string;
  readonly provider?: string;
  readonly itemId?: string;
  readonly diagnosticContext?: OverlayDiagnosticContext;
}

export interface OverlayReply {
  /** An overlay window exists. */
  readonly accepted: boolean;
  readonly renderExpected: boolean;
  readonly requestId: number;
}

/** The optional fields are missing only in the initial payload, before the first update. */
export interface OverlayPayload extends SubtitleLook {
  readonly requestId?: number;
  /** The host waits for the page to confirm that it drew this payload. */
  readonly renderExpected?: boolean;
  readonly active: boolean;
  readonly source: string;
  readonly translation: string;
  readonly provider: 'qwen' | 'volcengine';
  readonly evidence: (typeof OVERLAY_EVIDENCE)[keyof typeof OVERLAY_EVIDENCE];
  readonly itemId?: string;
}

export interface OverlayRenderContext extends OverlayDiagnosticContext {
  readonly requestId: number;
}

const MAX_CAPTION_COORDINATE = 32_768;

const isCoordinate = (value: unknown): value is number =>
  typeof value === 'number' && Math.abs(value) <= MAX_CAPTION_COORDINATE;

/** What the overlay page may report, and the host accepts, as the place of the caption box. */
export function isCaptionRectangle(value: unknown): value is Rectangle {
  const { x, y, width, height } = asRecord(value);
  return [x, y].every(isCoordinate) && [width, height].every((length) => isCoordinate(length) && length > 0);
}

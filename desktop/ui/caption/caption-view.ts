// What the caption box shows for a payload.
import { CURRENCY_WORD, cutsNumber } from '../../src/shared/cuts-number.ts';
import { OVERLAY_EVIDENCE, SUBTITLE_FONT_SIZE, type OverlayPayload } from '../../src/shared/host/overlay.ts';
import { SUBTITLE_POSITIONS } from '../../src/shared/host/settings.ts';
import { clamp, isOneOf, recordOf } from '../../src/shared/values.ts';

/**
 * The `$` ties the match to the end of the tested text, so a currency word counts only when it
 * stands directly before the space, as "Rp" does in "Rp 99.000".
 */
const AMOUNT_AFTER_CURRENCY = new RegExp(String.raw`${CURRENCY_WORD}\.?$`, 'u');
const endsWithDigit = /\p{Nd}$/u;

/** A line must not end inside "1 299,00 €", "Rp 99.000", "一千二百元" or "99元". Only some of these have spaces. */
function withWholeNumbers(text: string): string {
  // A match is either a space or an empty position beside a Han character. The lookarounds consume
  // nothing, so the four boundaries within "一千二百元" get a call each.
  return text.replaceAll(
    / |(?<=\p{sc=Han})(?=[\p{Nd}\p{sc=Han}])|(?<=\p{Nd})(?=\p{sc=Han})/gu,
    (space, position: number) => {
      // Without the bound of 0, position 2 in "Rp 99.000" would give `slice(-2, 2)`, which counts
      // from the end and is empty: the currency word would be missed.
      const before = text.slice(Math.max(0, position - 4), position);
      const isOne = space ? AMOUNT_AFTER_CURRENCY.test(before) : endsWithDigit.test(before);
      if (!isOne && !cutsNumber(text, position)) return space;
      return space ? '\u00a0' : '\u2060';
    },
  );
}

export function captionView(payload: Partial<OverlayPayload>) {
  const { active = false, translation = '', fontSize = 0, itemId = '' } = payload;
  const position = isOneOf(payload.position, SUBTITLE_POSITIONS) ? payload.position : 'bottom';
  // Whitespace alone counts as no source, so it sets `target-only` as well.
  const source = active ? (payload.source ?? '').trim() : '';
  const { minimum, maximum, default: defaultSize } = SUBTITLE_FONT_SIZE;
  return {
    itemId,
    translation: withWholeNumbers(translation),
    source: withWholeNumbers(source),
    fontSize: fontSize > 0 ? clamp(fontSize, minimum, maximum) : defaultSize,
    /** The classes of the root element. */
    states: {
      inactive: !active,
      ...recordOf(SUBTITLE_POSITIONS, (each) => each === position),
      'target-only': !source,
      empty: !translation && !source,
      idle: !active && payload.evidence === OVERLAY_EVIDENCE.notRunning,
    },
  };
}

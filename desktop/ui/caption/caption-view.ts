// What the caption box shows for a payload.
import { cutsNumber } from '../../src/shared/cuts-number.ts';
import { OVERLAY_EVIDENCE, SUBTITLE_FONT_SIZE, type OverlayPayload } from '../../src/shared/host/overlay.ts';
import { SUBTITLE_POSITIONS } from '../../src/shared/host/settings.ts';
import { clamp, recordOf } from '../../src/shared/values.ts';

/** A line must not end inside "1 299,00 €". */
const withWholeNumbers = (text: string) =>
  text.replaceAll(' ', (space, position: number) => (cutsNumber(text, position) ? '\u00a0' : space));

export function captionView(payload: Partial<OverlayPayload>) {
  const { active = false, translation = '', fontSize = 0, position = 'bottom', itemId = '' } = payload;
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

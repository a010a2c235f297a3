// The subtitle window. During a session it can still be shown, hidden and dragged.
import { SUBTITLE_POSITIONS, type SubtitlePosition } from '../../../../src/shared/host/settings.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import type { SubtitleStyle } from '../../snapshot/shell-snapshot.ts';
import { shellBanner } from '../../widgets/blocks.ts';
import { segmentedChoice } from '../../widgets/segmented-choice.ts';
import { note, rowCard, section, settingRow } from '../../widgets/setting-rows.ts';
import { createSettingSwitch, SUBTITLE_WINDOW_SETTING, type SwitchedSetting } from '../../widgets/setting-switch.ts';

/**
 * Builds the settings of the subtitle window: whether it is shown, its size and position, the line
 * with the original words, and dragging. The switches are described by objects that pair a reading
 * of the snapshot with a save, while size and position share styleRow, which sends one field at a
 * time. A session locks the size, the position and the original line; showing and dragging stay
 * free.
 */
const SIZES = [
  [28, SHELL_TEXT.small],
  [34, SHELL_TEXT.medium],
  [48, SHELL_TEXT.large],
] as const;
/**
 * The Record type demands a label for every position, so a new one without a label does not
 * compile.
 */
const POSITION_LABELS: Readonly<Record<SubtitlePosition, string>> = {
  middle: SHELL_TEXT.positionMiddle,
  bottom: SHELL_TEXT.bottom,
};
const POSITIONS = SUBTITLE_POSITIONS.map((position) => [position, POSITION_LABELS[position]] as const);

const SOURCE_LINE_SETTING: SwitchedSetting = {
  key: 'subtitle-source',
  read: ({ subtitle }) => subtitle.displayMode === 'target-and-source',
  save: (facade, on) => facade.setSubtitleStyle({ displayMode: on ? 'target-and-source' : 'target-only' }),
};

const DRAGGING_SETTING: SwitchedSetting = {
  key: 'subtitle-drag',
  // Dragging is the opposite of letting clicks through, so reading and saving both negate. With
  // one of them changed alone, the switch would show the reverse of what it saved.
  read: ({ subtitle }) => !subtitle.clickThrough,
  save: (facade, on) => facade.setSubtitleStyle({ clickThrough: !on }),
};

/** The offered size that stands for a stored one, which may be any size. */
export function sizeClass(fontSize: number): number {
  // A stored 31 marks the middle size and 72 the large one. This affects the marking alone; the
  // stored size stays until the seller picks another.
  if (fontSize <= 30) return 28;
  return fontSize <= 40 ? 34 : 48;
}

export function renderSubtitleSection(context: ShellViewContext): Screen {
  const { locked, subtitle } = context.getSnapshot();

  function styleRow<Field extends 'fontSize' | 'position'>(
    label: string,
    field: Field,
    segments: readonly (readonly [SubtitleStyle[Field], string])[],
    current: SubtitleStyle[Field],
  ): HTMLElement {
    // The label also serves as the key of the run, so a change of size and one of position do not
    // count as the same action.
    const save = (value: SubtitleStyle[Field]) =>
      void context.run(label, () => context.facade.setSubtitleStyle({ [field]: value }));
    return settingRow(label, segmentedChoice(label, segments, current, save, locked).element);
  }

  const element = section(
    SHELL_TEXT.subtitleSettings,
    locked && shellBanner(SHELL_TEXT.settingsLocked),
    rowCard(
      createSettingSwitch(context, SHELL_TEXT.subtitleVisible, SUBTITLE_WINDOW_SETTING).element,
      styleRow(SHELL_TEXT.subtitleSize, 'fontSize', SIZES, sizeClass(subtitle.fontSize)),
      styleRow(SHELL_TEXT.subtitlePosition, 'position', POSITIONS, subtitle.position),
      createSettingSwitch(context, SHELL_TEXT.subtitleOriginal, SOURCE_LINE_SETTING, locked).element,
      createSettingSwitch(context, SHELL_TEXT.subtitleDraggable, DRAGGING_SETTING).element,
      note(SHELL_TEXT.subtitleDragHint),
    ),
  );
  return { element };
}

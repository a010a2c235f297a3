// A switch for a setting of the snapshot. Once its action has ended, it shows what was really saved.
import { setDisabled } from '../../dom/busy.ts';
import { shellToggle } from '../../dom/controls.ts';
import { withFocusKey } from '../../dom/focus-key.ts';
import type { ShellViewContext } from '../frame/screen.ts';
import type { ShellFacade } from '../frame/shell-facade.ts';
import type { ShellSnapshot } from '../snapshot/shell-snapshot.ts';

export interface SwitchedSetting {
  /** The run key, which is also the focus key. */
  readonly key: string;
  read(snapshot: ShellSnapshot): boolean;
  save(facade: ShellFacade, on: boolean): Promise<void>;
}

export interface SettingSwitch {
  readonly element: HTMLElement;
  update(snapshot: ShellSnapshot, disabled?: boolean): void;
}

export const SUBTITLE_WINDOW_SETTING: SwitchedSetting = {
  key: 'overlay',
  read: ({ subtitle }) => subtitle.visible,
  save: (facade, on) => (on ? facade.showOverlay() : facade.hideOverlay()),
};

export function createSettingSwitch(
  { facade, getSnapshot, run }: ShellViewContext,
  label: string,
  setting: SwitchedSetting,
  disabled = false,
): SettingSwitch {
  const element = shellToggle(label, setting.read(getSnapshot()), (on) => void save(on), disabled);
  const box = withFocusKey(element.querySelector('input')!, setting.key);

  async function save(on: boolean): Promise<void> {
    // A click on the label has moved the focus here, and the space bar would undo it.
    if (!box.matches(':focus-visible')) box.blur();
    await run(setting.key, () => setting.save(facade, on));
    // A failed, declined or ignored change leaves the snapshot as it was, so no update would follow.
    box.checked = setting.read(facade.getSnapshot());
  }

  return {
    element,
    update(snapshot, isDisabled = disabled) {
      box.checked = setting.read(snapshot);
      setDisabled(box, isDisabled);
    },
  };
}

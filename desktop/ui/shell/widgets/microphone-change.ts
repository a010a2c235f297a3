// Leads a seller who speaks in vain to the other microphones: the first choice may be a webcam's or a monitor's.
import { isOnePhysicalMicrophone } from '../../account/devices/device-choice.ts';
import { shellButton } from '../../dom/controls.ts';
import { withFocusKey } from '../../dom/focus-key.ts';
import { setHidden } from '../../dom/update.ts';
import type { ShellViewContext } from '../frame/screen.ts';
import { MICROPHONE_SETTING, openSettingPicker } from './selector.ts';

export function createMicrophoneChange(context: ShellViewContext) {
  const element = withFocusKey(
    shellButton('换麦克风', () => openSettingPicker(context, MICROPHONE_SETTING), 'text'),
    'change-microphone',
  );

  function hasAnother(): boolean {
    const { microphone, microphones } = context.getSnapshot();
    return microphones.some((one) => one.id !== microphone && isOnePhysicalMicrophone(one));
  }

  return { element, offer: (inVain: boolean) => setHidden(element, !inVain || !hasAnother()) };
}

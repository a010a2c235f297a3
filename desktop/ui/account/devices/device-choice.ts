// Picks a device for the seller: a real microphone, real speakers, or the other end of a virtual cable.
import type { SelectOption } from '../../dom/update.ts';
import { isVirtualDeviceLabel } from '../../session/devices/live-mix-plan.ts';

export type ListedDevice = Pick<MediaDeviceInfo, 'deviceId' | 'groupId' | 'kind' | 'label'>;

/** "default" and "communications" follow the system's choice, so they may stand for another device tomorrow. */
export const namesOneDevice = (id: string) => !['', 'default', 'communications'].includes(id);

export function isPhysicalMicrophoneLabel(label: string): boolean {
  return label !== '' && !isVirtualDeviceLabel(label) && !/cable output/i.test(label);
}

/**
 * The saved one, else the one behind the system's default, else the first. One sound card is one group, with all of its
 * inputs, even the one that records what the computer plays. The default's label ends with the name of the right one.
 */
export function choosePhysicalMicrophone(devices: readonly ListedDevice[], savedId: string): string | null {
  const physical = devices.filter(({ kind, label }) => kind === 'audioinput' && isPhysicalMicrophoneLabel(label));
  const systemDefault = physical.find(({ deviceId }) => deviceId === 'default');
  const named = physical.filter(({ deviceId }) => namesOneDevice(deviceId));
  const inDefaultGroup = named.filter(({ groupId }) => groupId === systemDefault?.groupId);
  const chosen =
    named.find(({ deviceId }) => deviceId === savedId) ??
    inDefaultGroup.find(({ label }) => systemDefault?.label.endsWith(label)) ??
    inDefaultGroup[0] ??
    named[0];
  return chosen?.deviceId ?? null;
}

export function chooseLocalPlayback(outputs: readonly SelectOption[], savedId: string): string | null {
  const local = outputs.filter(
    ({ id, label, disabled }) => namesOneDevice(id) && !disabled && label && !isVirtualDeviceLabel(label),
  );
  return (local.find(({ id }) => id === savedId) ?? local[0])?.id ?? null;
}

/** A cable calls its two ends alike: what is played on "CABLE Input" is heard on "CABLE Output". */
export function cableInputOf(devices: readonly ListedDevice[], outputId: string): string | null {
  const output = devices.find(({ kind, deviceId }) => kind === 'audiooutput' && deviceId === outputId);
  if (!output || !isVirtualDeviceLabel(output.label)) return null;
  const label = output.label.toLowerCase().replace('input', 'output');
  const inputs = devices.filter(({ kind, deviceId }) => kind === 'audioinput' && namesOneDevice(deviceId));
  return inputs.find((input) => input.label.toLowerCase() === label)?.deviceId ?? null;
}

// The sound outputs, under names that tell the seller where the voice will go.
import { isBehind, withoutRole } from '../../account/devices/device-choice.ts';
import type { SelectOption } from '../../dom/update.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import { isVirtualDeviceLabel } from '../../session/devices/live-mix-plan.ts';
import { isHeadphonesLabel } from '../../session/devices/output-names.ts';
import { playsNothing } from '../../state/streamed-microphone.ts';
import type { ShellOutput, ShellSnapshot } from './shell-snapshot.ts';

const MISSING = '上次的设备（没找到）';

function sellersLabel({ id, label }: SelectOption): string {
  if (id === 'default') return `跟随系统（${withoutRole(label)}）`;
  return id === 'communications' ? withoutRole(label) : label;
}

export function isOutputMissing(options: readonly SelectOption[], savedId: string): boolean {
  const listed = options.flatMap(({ id }) => id || []);
  // Nothing is listed while the devices cannot be read.
  return savedId !== '' && listed.length > 0 && !listed.includes(savedId);
}

/** `chosenLabel` is the workbench's text, for when no devices are listed. */
export function describeOutput(options: readonly SelectOption[], savedId: string, chosenLabel: string): ShellOutput {
  const wantedId = savedId || 'default';
  const choices = options
    .filter(({ id }) => id && (id !== 'communications' || id === wantedId))
    .map((option) => ({ ...option, label: sellersLabel(option) }));
  const saved = choices.find(({ id }) => id === wantedId);
  const systemDefault = options.find(({ id }) => id === 'default');
  const label = saved?.label ?? (isOutputMissing(options, savedId) ? MISSING : chosenLabel);
  return {
    id: saved?.id ?? savedId,
    label,
    isVirtual: isVirtualDeviceLabel(label),
    systemDefaultVirtual: choices.some((choice) => choice.id === 'default' && isVirtualDeviceLabel(choice.label)),
    playsOnSystemDefault: wantedId === 'default' || isBehind(systemDefault)(saved),
    choices: choices.map((choice) => ({
      ...choice,
      label: `${choice.label} · ${isVirtualDeviceLabel(choice.label) ? '直播软件' : '本机播放'}`,
    })),
  };
}

/**
 * Whoever puts headphones on after the set-up hears the computer in them, while the voice stays on the loudspeakers and reaches
 * the microphone.
 */
export function missesHeadphones({ id, label, isVirtual, systemDefaultVirtual, choices }: ShellOutput): boolean {
  if (isVirtual || systemDefaultVirtual || id === 'default' || isHeadphonesLabel(label)) return false;
  return choices.some((choice) => choice.id === 'default' && isHeadphonesLabel(choice.label));
}

/** Empty while the computer's other sounds can be heard. */
export function speakerWarning(snapshot: ShellSnapshot): string {
  const { id, systemDefaultVirtual } = snapshot.output;
  if (!systemDefaultVirtual) return '';
  const hasVoice = id === 'default' && !playsNothing(snapshot);
  return SHELL_TEXT.defaultSpeakerVirtual + (hasVoice ? SHELL_TEXT.defaultSpeakerHasVoice : '');
}

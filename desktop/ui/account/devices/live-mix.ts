// Says what the chosen mix would send to the output, or why it may not start.
import { setText } from '../../dom/update.ts';
import { liveMixPlan } from '../../session/devices/live-mix-plan.ts';
import type { UiElements } from '../../state/elements/ui-elements.ts';
import { audioSinkSelectable, selectedOutputLabel, selectedOutputMode } from '../../state/form-readers.ts';
import { writeMessage } from '../../state/message-line.ts';

const percent = (volume: number) => `${Math.round(volume * 100)}%`;

export function renderLiveMixBoundary(elements: UiElements): void {
  const sourceVolume = Number(elements.sourceVolume.value);
  const translatedVolume = Number(elements.translatedVolume.value);
  const { liveMixEnabled, errors, warnings } = liveMixPlan({
    liveMixEnabled: elements.liveMixEnabled.checked,
    outputMode: selectedOutputMode(elements),
    outputDeviceId: elements.output.value,
    outputDeviceLabel: selectedOutputLabel(elements),
    sinkSelectionSupported: audioSinkSelectable(),
    sourceVolume,
    translatedVolume,
  });
  const problem = errors[0] ?? warnings[0];
  const plain = liveMixEnabled ? '你的原声和译音会混合后送到所选虚拟声卡。' : '所选设备只播放译音，不含你的原声。';
  setText(elements.sourceVolumeValue, percent(sourceVolume));
  setText(elements.translatedVolumeValue, percent(translatedVolume));
  // Not the tone "error": the lookup does not know these texts, and would hide the cause.
  writeMessage(elements.liveMixBoundary, problem ?? plain, problem ? 'warning' : 'normal');
}

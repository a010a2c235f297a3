// The advice for a seller whose microphone may pick up the translated voice from loudspeakers.
import type { OutputMode } from '../../../src/shared/host/settings.ts';

const WIRED_INPUT = /virtual|cable|虚拟/i;
const LOUDSPEAKER = /speaker|扬声器|外放/i;
const CLOSED_OUTPUT = /headphone|headset|耳机|virtual|cable|虚拟/i;
const DEFAULT_OUTPUT_IDS = ['', 'default', 'communications'];
const ADVICE = '，请用耳机、声卡线或虚拟声卡避免麦克风再次收进译音。';

export interface ChosenDevices {
  readonly microphoneId: string;
  readonly microphoneLabel: string;
  readonly outputDeviceId: string;
  readonly outputLabel: string;
  readonly outputMode: OutputMode;
}

/** Returns the empty text when no advice applies. */
export function speakerFeedbackHint({
  microphoneLabel,
  outputDeviceId,
  outputLabel,
  outputMode,
}: ChosenDevices): string {
  if (outputMode !== 'voice' || WIRED_INPUT.test(microphoneLabel) || CLOSED_OUTPUT.test(outputLabel)) return '';
  if (LOUDSPEAKER.test(outputLabel)) return `当前选择扬声器输出${ADVICE}`;
  return DEFAULT_OUTPUT_IDS.includes(outputDeviceId) ? `当前为系统默认声音输出；如果使用电脑外放${ADVICE}` : '';
}

// Decides what is sent to the output device, at which volume, and whether a live mix is safe there.
import type { OutputMode } from '../../../src/shared/host/settings.ts';
import { finiteBetween } from '../../../src/shared/values.ts';

/** "NDI" stands alone: names such as "Andi" or "Grundig" contain it too. */
const VIRTUAL_DEVICE = /vb[- ]?(?:audio|cable)|cable input|voicemeeter|loopback|blackhole|(?<![a-z])ndi(?![a-z])/i;
const CALLED_VIRTUAL = /virtual|虚拟/i;
/** Of a headset like the "HyperX Virtual Surround Sound", only the surround sound is virtual. */
const SURROUND_SOUND = /surround|环绕|7\.1/i;

export function isVirtualDeviceLabel(label: string): boolean {
  return VIRTUAL_DEVICE.test(label) || (CALLED_VIRTUAL.test(label) && !SURROUND_SOUND.test(label));
}

export interface LiveMixRequest {
  readonly liveMixEnabled: boolean;
  readonly outputMode: OutputMode;
  readonly outputDeviceId: string;
  readonly outputDeviceLabel: string;
  readonly sinkSelectionSupported: boolean;
  readonly sourceVolume: number;
  readonly translatedVolume: number;
  /** Without this list the chosen device is taken to exist. */
  readonly availableOutputDeviceIds?: readonly string[];
}

export interface LiveMixPlan {
  readonly liveMixEnabled: boolean;
  readonly routeSourceToOutput: boolean;
  readonly routeTranslationToOutput: boolean;
  readonly sourceGain: number;
  readonly translatedGain: number;
  readonly outputLooksVirtual: boolean;
  readonly errors: readonly string[];
  readonly warnings: readonly string[];
}

function liveMixErrors(request: LiveMixRequest): string[] {
  const { outputDeviceId: id, outputDeviceLabel: label, availableOutputDeviceIds: available } = request;
  return [
    !id && '直播混音必须明确选择虚拟音频输出设备，不能使用系统默认输出',
    !request.sinkSelectionSupported && '当前运行环境不支持把混音定向到指定声音设备，不能安全开始直播混音',
    id && available && !available.includes(id) && '已选择的直播混音输出设备当前不可用，请重新选择',
    id &&
      label.trim() &&
      !isVirtualDeviceLabel(label) &&
      '所选设备不是可识别的虚拟音频输出；为避免扬声器回授，直播混音已拒绝启动',
  ].filter((error): error is string => Boolean(error));
}

export function liveMixPlan(request: LiveMixRequest): LiveMixPlan {
  const { liveMixEnabled } = request;
  const sourceVolume = finiteBetween(request.sourceVolume, 0, 1, 0);
  const translatedVolume = finiteBetween(request.translatedVolume, 0, 1, 0);
  const errors = liveMixEnabled ? liveMixErrors(request) : [];
  const routeSourceToOutput = liveMixEnabled && errors.length === 0;
  const routeTranslationToOutput = request.outputMode === 'voice';
  return {
    liveMixEnabled,
    routeSourceToOutput,
    routeTranslationToOutput,
    sourceGain: routeSourceToOutput ? sourceVolume : 0,
    translatedGain: routeTranslationToOutput ? translatedVolume : 0,
    outputLooksVirtual: isVirtualDeviceLabel(request.outputDeviceLabel),
    errors,
    warnings: [
      liveMixEnabled && sourceVolume === 0 && '原声比例为 0，观众只能听到译音或静音',
      routeTranslationToOutput && translatedVolume === 0 && '译音比例为 0，本场不会听到翻译声音',
    ].filter((warning) => warning !== false),
  };
}

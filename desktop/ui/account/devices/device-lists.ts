// The lists of microphones and outputs, the permission to read them, and the watch on the output during a session.
import { isOneOf } from '../../../src/shared/values.ts';
import { releaseStream } from '../../audio/microphone/microphone-capture.ts';
import { whileBusy } from '../../dom/busy.ts';
import { LatestLifetime } from '../../dom/lifetime.ts';
import { setOptions, setText } from '../../dom/update.ts';
import { LIVE_FAULTS, LIVE_NOTICES, microphoneReplaced } from '../../messages/live-notices.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { readStringField, userMessage } from '../../messages/user-message.ts';
import { openFixedGainMicrophone } from '../../session/devices/fixed-gain-microphone.ts';
import { selectedOutputLabel } from '../../state/form-readers.ts';
import type { DeviceRead, SettingsPanelPorts } from '../settings-panel-types.ts';
import { isBehind, KnownDevices, namesOneDevice, type ListedDevice } from './device-choice.ts';
import { runLevelMeter } from './level-meter.ts';
import { listDevices } from './list-devices.ts';

type Ports = Pick<SettingsPanelPorts, 'host' | 'elements' | 'state' | 'messages' | 'workbench'>;

const DEFAULT_MICROPHONE = '系统默认麦克风';

/**
 * Chromium adds "(046d:0825)" to the name of a USB device, and "(Bluetooth)" to that of a wireless one. The streaming software,
 * where the seller looks for it, does not.
 */
const withoutSuffix = (label: string) => label.replace(/ \((?:[\da-f]{4}:[\da-f]{4}|Bluetooth)\)$/i, '');

/** Without the permission a device has no id, and cannot be chosen. */
function fillDeviceSelect(
  select: HTMLSelectElement,
  devices: readonly ListedDevice[],
  defaultLabel: string,
  selectedId: string,
): void {
  const options = devices.map(({ deviceId, label, kind }, index) => ({
    id: deviceId,
    label: withoutSuffix(label) || `${kind === 'audioinput' ? '麦克风' : '声音输出'} ${index + 1}`,
  }));
  setOptions(select, [{ id: '', label: defaultLabel }, ...options.filter(({ id }) => id)], selectedId);
}

/**
 * Opens the saved microphone, or the default one when that is unplugged: otherwise the seller could never pick
 * another. Null when there is no microphone at all, which the list then tells.
 */
async function openMicrophone(id: string): Promise<{ id: string; stream: MediaStream } | null> {
  try {
    return { id, stream: (await openFixedGainMicrophone(navigator.mediaDevices, id)).stream };
  } catch (error) {
    if (!isOneOf(readStringField(error, 'name'), ['NotFoundError', 'OverconstrainedError'])) throw error;
    return id ? openMicrophone('') : null;
  }
}

/** `renderOutput` draws what depends on the chosen output. */
export function createDeviceLists(
  { host, elements, state, messages, workbench }: Ports,
  renderOutput: () => void,
  saveMicrophone: (microphoneId: string) => Promise<void>,
) {
  const { live, settings } = state;
  const meters = new LatestLifetime();
  const knownMicrophones = new KnownDevices('tingfan.known-microphones.v1');
  const knownOutputs = new KnownDevices('tingfan.known-outputs.v1');
  let systemOutput = '';
  let microphoneCount = 0;
  let heardMicrophoneId: string | null = null;
  let permitted = false;
  let meter: AbortSignal | null = null;

  /** For a problem report: before a session nothing else tells of the microphone. */
  function recordUnopened(failure: unknown): void {
    host.recordEvent('microphone.open_failed', { notice: userMessage(failure) }).catch(() => {});
  }

  async function openMeteredMicrophone(): Promise<void> {
    const signal = meters.renew();
    const chosenId = () => settings.currentSettings?.microphoneId ?? '';
    const id = chosenId();
    const opened = await openMicrophone(id).catch((error: unknown) => {
      recordUnopened(error);
      // Whoever waited for it in vain has chosen another one, and would look for the fault there, perhaps in mid-sale.
      if (id === chosenId()) throw error;
    });
    if (opened === undefined) return;
    if (!opened) return recordUnopened(SESSION_REFUSALS.microphoneMissing);
    permitted = true;
    // A session draws the level bar itself.
    if (signal.aborted || live.liveRunning) return releaseStream(opened.stream);
    meter = signal;
    // Plugged in again, the microphone is not heard by this stream: whoever was asked for a word would speak in vain.
    opened.stream.getAudioTracks()[0]?.addEventListener('ended', () => meters.end(), { signal });
    runLevelMeter(opened.stream, { bar: elements.micLevel, signal, onHeard: () => (heardMicrophoneId = opened.id) });
  }

  /** Whoever was told to plug a device in may take another port. A running session waits for it, or the next one needs it. */
  function followIntoOtherPort(microphones: readonly ListedDevice[], outputs: readonly ListedDevice[]): void {
    const { currentSettings, missingMicrophoneId } = settings;
    if (currentSettings) {
      const outputDeviceId = knownOutputs.idNow(currentSettings.outputDeviceId, outputs);
      settings.patch({
        microphoneId: knownMicrophones.idNow(currentSettings.microphoneId, microphones),
        outputDeviceId,
      });
      // Perhaps no list was read while it was gone, and the voice may have been moved to the speakers.
      if (outputDeviceId !== currentSettings.outputDeviceId) live.currentSession?.noteOutputDeviceLost();
    }
    if (missingMicrophoneId) settings.noteMissingMicrophone(knownMicrophones.idNow(missingMicrophoneId, microphones));
    knownMicrophones.note(microphones);
    knownOutputs.note(outputs);
  }

  function noteSystemOutput(outputs: readonly ListedDevice[]) {
    const before = systemOutput;
    systemOutput = outputs.find(({ deviceId }) => deviceId === 'default')?.label || before;
    const systemOutputChanged = before !== '' && systemOutput !== before;
    const voice = outputs.find(({ deviceId }) => deviceId === settings.currentSettings?.outputDeviceId);
    return { systemOutputChanged, systemOutputLeftVoice: systemOutputChanged && isBehind({ label: before })(voice) };
  }

  async function refreshAudioDevices(askPermission: boolean): Promise<DeviceRead> {
    if (typeof navigator.mediaDevices?.enumerateDevices !== 'function') throw new Error('当前电脑无法读取声音设备');
    if (askPermission) await openMeteredMicrophone();
    const devices = await listDevices();
    const microphones = devices.filter(({ kind }) => kind === 'audioinput');
    const outputs = devices.filter(({ kind }) => kind === 'audiooutput');
    followIntoOtherPort(microphones, outputs);
    fillDeviceSelect(
      elements.microphone,
      microphones,
      DEFAULT_MICROPHONE,
      settings.currentSettings?.microphoneId ?? '',
    );
    fillDeviceSelect(elements.output, outputs, '系统默认输出', settings.currentSettings?.outputDeviceId ?? '');
    microphoneCount = microphones.length;
    const microphoneLabel = elements.microphone.selectedOptions[0]?.textContent ?? DEFAULT_MICROPHONE;
    const readable = microphones.some(({ label }) => label) ? '可读取' : '尚未授权';
    setText(elements.micSummary, microphoneCount > 0 ? `${microphoneCount} 个可用输入` : '未找到设备');
    setText(elements.micDetail, microphoneCount > 0 ? microphoneLabel : '请插好麦克风后重新检查');
    setText(elements.devicePermission, permitted ? '已授权' : readable);
    renderOutput();
    workbench.renderSetupGuide();
    return {
      microphoneCount,
      outputCount: outputs.length,
      outputDeviceIds: outputs.map(({ deviceId }) => deviceId),
      ...noteSystemOutput(outputs),
      microphoneLabel,
      outputLabel: selectedOutputLabel(elements),
    };
  }

  async function readAudioDevicesFromButton(): Promise<void> {
    try {
      const read = await whileBusy(elements.device, () => refreshAudioDevices(true));
      if (!read) return;
      if (read.microphoneCount === 0) return messages.showWorkbenchMessage(SESSION_REFUSALS.microphoneMissing, 'error');
      const { microphoneId } = settings.loaded;
      const shownId = elements.microphone.value;
      if (namesOneDevice(microphoneId) && shownId !== microphoneId) {
        // The list shows the default one as chosen already: nobody would choose it again, and no start would pass.
        // Saved at once, because whoever has changed nothing else leaves the settings by their cancel button.
        await saveMicrophone(shownId);
        settings.noteMissingMicrophone(microphoneId);
        return messages.showWorkbenchMessage(microphoneReplaced(read.microphoneLabel), 'warning');
      }
      messages.showWorkbenchMessage(
        '声音设备已读取。电平条只表示本机麦克风输入，不代表翻译或 TikTok 输出。',
        'success',
      );
    } catch (error) {
      setText(elements.micSummary, '权限失败');
      setText(elements.micDetail, readStringField(error, 'message') || '无法读取麦克风');
      messages.showFailure(error, '无法读取声音设备');
    }
  }

  function watchOutputDevice(read: DeviceRead): void {
    const { outputDeviceIds, systemOutputChanged, systemOutputLeftVoice } = read;
    const { outputDeviceId } = settings.loaded;
    const { outputMode, liveMixEnabled } = live.activeSessionSettings ?? {};
    // A live mix plays the seller's own voice there, also without a translated one.
    if (!live.liveRunning || (outputMode !== 'voice' && !liveMixEnabled)) return;
    if (systemOutputChanged && isOneOf(outputDeviceId, ['', 'default']))
      messages.showWorkbenchMessage(LIVE_NOTICES.outputFollowed, 'warning');
    if (systemOutputLeftVoice) messages.showWorkbenchMessage(LIVE_NOTICES.outputStayed, 'warning');
    if (!outputDeviceId) return;
    const lost = !outputDeviceIds.includes(outputDeviceId);
    if (lost === live.outputDeviceLost) return;
    live.setOutputDeviceLost(lost);
    if (lost) live.currentSession?.noteOutputDeviceLost();
    messages.showWorkbenchMessage(lost ? LIVE_FAULTS.outputLost : LIVE_NOTICES.outputBack, 'warning');
  }

  return {
    refreshAudioDevices,
    readAudioDevicesFromButton,
    watchOutputDevice,
    stopMicrophoneLevelMeter: () => meters.end(),
    microphoneCount: () => microphoneCount,
    levelMeterRuns: () => meter?.aborted === false,
    heardMicrophoneId: () => heardMicrophoneId,
    clearHeardMicrophone(): void {
      heardMicrophoneId = null;
    },
  };
}

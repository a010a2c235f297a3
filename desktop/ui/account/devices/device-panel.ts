// Puts the device lists, the live mix and the routing wizard together, with the actions that pick a device.
import { on } from '../../dom/listeners.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { isVirtualDeviceLabel } from '../../session/devices/live-mix-plan.ts';
import { outputNameOf, readSelectOptions, usedOutputId } from '../../state/form-readers.ts';
import { writeMessage } from '../../state/message-line.ts';
import type { PageContext } from '../../state/records/account-record.ts';
import type { SettingsPanelPorts, SettingsPanels } from '../settings-panel-types.ts';
import { chooseLocalPlayback, choosePhysicalMicrophone, isBehind, namesOneDevice } from './device-choice.ts';
import { createDeviceLists } from './device-lists.ts';
import { listDevices } from './list-devices.ts';
import { renderLiveMixBoundary } from './live-mix.ts';
import { runLoopbackToneTest } from './loopback-tone.ts';
import { createAudioRoutingWizard } from './routing-wizard.ts';

type Ports = Pick<SettingsPanelPorts, 'host' | 'elements' | 'state' | 'messages' | 'workbench'>;

type Neighbours = Pick<
  SettingsPanels,
  'runSettingsMutation' | 'saveSettingsPatch' | 'saveSettingsPatchInContext' | 'stopVoicePreview'
>;

const VOICE_LEFT_THE_MIX = '你的原声不再混入译音输出：只有虚拟声卡可以。换回虚拟声卡后，请联系客服重新打开。';

/**
 * Builds the lists first and the wizard last, though each needs the other. `renderOutput` can be
 * handed over early because function declarations are hoisted, but it reads `wizard`, so it must
 * not be called before that constant is set.
 */
export function createDevicePanel(ports: Ports, calls: Neighbours) {
  const { host, elements, workbench } = ports;
  const { account, live, settings } = ports.state;
  const saveMicrophone = (microphoneId: string) => calls.saveSettingsPatch({ microphoneId });
  const lists = createDeviceLists(ports, renderOutput, saveMicrophone);
  const routingState = elements.audioRoutingRoot.appendChild(shellElement('p', 'tf-message'));

  // Before the settings are loaded, the list on the page decides. An empty id is a real choice,
  // the system's output, and `??` keeps it.
  const selectedOutput = () => settings.currentSettings?.outputDeviceId ?? elements.output.value;
  const usedOutput = () => usedOutputId(selectedOutput());
  const outputLabelOf = (id: string) => outputNameOf(id, elements);

  function renderAudioRoutingState(): void {
    if (wizard.completed()) writeMessage(routingState, '已确认直播软件收到译音；换了声音设备后需要重新确认', 'success');
    else writeMessage(routingState, '观众要听到译音，需要把声音接进 LIVE Studio / OBS');
  }

  function renderOutput(): void {
    renderLiveMixBoundary(elements);
    renderAudioRoutingState();
  }

  /** A live mix on anything but a virtual device would refuse every start, and only the workbench can turn it on again. */
  async function withoutLiveMix(save: (change: { liveMixEnabled: false }) => Promise<unknown>): Promise<void> {
    // Read before the save, which changes the loaded settings. The seller is told only after the
    // save has succeeded, and only if the mix was on.
    const { liveMixEnabled } = settings.loaded;
    await save({ liveMixEnabled: false });
    if (liveMixEnabled) ports.messages.showWorkbenchMessage(VOICE_LEFT_THE_MIX, 'warning');
  }

  async function selectLocalPlaybackDevice(context: PageContext): Promise<void> {
    const { outputDeviceId: savedId, translatedVolume } = settings.loaded;
    const outputDeviceId = chooseLocalPlayback(readSelectOptions(elements.output), savedId);
    if (!outputDeviceId) throw new Error('没找到可用的扬声器或耳机，请连接后重新检查。');
    // The source is silenced. A translated volume of 0.4 is kept, while 0 becomes 1, since
    // otherwise the chosen speakers would play nothing.
    const volumes = { sourceVolume: 0, translatedVolume: translatedVolume > 0 ? translatedVolume : 1 };
    // The mix is switched off in the same save as the new output, so no state is stored in which
    // the mix is on with local speakers.
    await withoutLiveMix((mix) =>
      calls.saveSettingsPatchInContext({ outputMode: 'voice', outputDeviceId, ...volumes, ...mix }, context),
    );
  }

  function applyApplicationOutput(): Promise<void> {
    // Captured at the call and not inside the mutation, so the save stays bound to the page on
    // which it was asked for.
    const context = account.capturePageContext();
    return calls.runSettingsMutation(() => selectLocalPlaybackDevice(context));
  }

  async function selectPhysicalMicrophone(
    save: (microphoneId: string) => Promise<unknown> = saveMicrophone,
  ): Promise<void> {
    // Forgets what was heard earlier, so that a heard id can only come from a microphone opened
    // after this point.
    lists.clearHeardMicrophone();
    // Opens the microphone first: without the permission the devices have no ids to choose from.
    await lists.refreshAudioDevices(true);
    const devices = await listDevices();
    const id = choosePhysicalMicrophone(devices, settings.loaded.microphoneId);
    if (!id) throw new Error(SESSION_REFUSALS.microphoneMissing);
    // The right one is already chosen and its meter was just started, so there is nothing to save
    // or open again.
    if (id === settings.loaded.microphoneId) return;
    await save(id);
    // The meter still listens to the previous microphone; this opens the one just saved.
    await lists.refreshAudioDevices(true);
  }

  async function listRoutingDevices() {
    await lists.refreshAudioDevices(false);
    // Keeps the system's output, devices that `namesOneDevice` accepts, and whatever is selected
    // now, so that the wizard does not drop the current choice from its list.
    return readSelectOptions(elements.output)
      .filter(({ id }) => id === '' || id === selectedOutput() || namesOneDevice(id))
      .map(({ id, label }) => ({ id, label, virtual: isVirtualDeviceLabel(label) }));
  }

  async function saveOutputDevice(outputDeviceId: string): Promise<void> {
    calls.stopVoicePreview();
    // `withoutLiveMix` calls this with the mix switched off, so the output and the mix go into one
    // patch. For a virtual device it is called with nothing to add, and the mix stays as it is.
    const save = (mix = {}) => calls.saveSettingsPatch({ outputDeviceId, ...mix });
    await (isVirtualDeviceLabel(outputLabelOf(outputDeviceId)) ? save() : withoutLiveMix(save));
  }

  async function applyRoutingOutput(outputDeviceId: string): Promise<void> {
    // Checked before anything else, because `saveOutputDevice` has no such check and would stop
    // the preview and save in mid-session.
    if (live.runningOrStarting) throw new Error('正在直播翻译，停止后再修改声音设置。');
    await saveOutputDevice(outputDeviceId);
  }

  // The listeners are split off, so that `audioRoutingWizard` carries only the wizard's own
  // actions and the listeners join the panel's list below.
  const { listeners: wizardListeners, ...wizard } = createAudioRoutingWizard({
    root: elements.audioRoutingRoot,
    listDevices: listRoutingDevices,
    selectedOutput,
    applyOutput: applyRoutingOutput,
    applyApplicationOutput,
    installVirtualAudio: () => host.installVirtualAudio(),
    loopbackTest: runLoopbackToneTest,
    showOverlay: () => workbench.showSubtitleOverlay(),
    busy: () => live.runningOrStarting,
    // The name is part of the key because the id can stay the same while another device takes
    // over, for example from "默认 - 扬声器" to "默认 - 耳机". The earlier confirmation must not count for
    // that.
    routeKey: () => `${usedOutput()}|${outputLabelOf(usedOutput())}`,
    // Compares names, since the `default` entry has an id of its own: "默认 - 扬声器" and a chosen
    // "扬声器" are the same speakers under two ids.
    choseSystemOutput: () => isBehind({ label: outputLabelOf('default') })({ label: outputLabelOf(selectedOutput()) }),
    statusChanged: renderAudioRoutingState,
  });

  function changeMicrophone(): void {
    settings.patch({ microphoneId: elements.microphone.value });
    // The seller has now chosen for themselves, so the microphone that was missing is no longer
    // waited for.
    settings.noteMissingMicrophone(null);
    workbench.renderSetupGuide();
  }

  function changeOutput(): void {
    calls.stopVoicePreview();
    // Patched before `renderOutput`, which asks the wizard about the route, and that is worked out
    // from the current settings. Unlike `saveOutputDevice`, this calls no save.
    settings.patch({ outputDeviceId: elements.output.value });
    renderOutput();
    workbench.renderSetupGuide();
  }

  return {
    ...lists,
    renderOutput,
    selectLocalPlaybackDevice,
    applyApplicationOutput,
    saveOutputDevice,
    selectPhysicalMicrophone,
    audioRoutingWizard: wizard,
    listeners: [
      on(elements.device, 'click', lists.readAudioDevicesFromButton),
      on(elements.microphone, 'change', changeMicrophone),
      on(elements.output, 'change', changeOutput),
      on(elements.liveMixEnabled, 'change', renderOutput),
      on(elements.sourceVolume, 'input', renderOutput),
      on(elements.translatedVolume, 'input', renderOutput),
      ...wizardListeners,
    ],
  };
}

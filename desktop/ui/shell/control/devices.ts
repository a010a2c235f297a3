// The microphone, the sound output, and the way into the streaming software.
import { Generation } from '../../../src/shared/generation.ts';
import { isPhysicalMicrophoneLabel, namesOneDevice } from '../../account/devices/device-choice.ts';
import { microphoneBack, microphoneReplaced } from '../../messages/live-notices.ts';
import type { Notice } from '../../messages/notice.ts';
import { requireChoice, type ControlPorts } from './control-ports.ts';
import type { ShellControl } from './shell-control.ts';

export function deviceControl({ host, state, messages, account, reader }: ControlPorts) {
  /** Names the microphone in a missing one's place, until a check has ended without a failure, which would cover it. */
  let replacement: Notice | null = null;
  /** Advanced by each choice of a microphone. One that is made while a check runs has replaced none. */
  const choices = new Generation();

  async function recheckService(): Promise<void> {
    await account.reconnectMembershipService();
    if (account.isPlatformSource()) await account.refreshHostedCatalog();
  }

  return {
    async setOutput(outputDeviceId) {
      requireChoice(reader.outputs(), outputDeviceId, '输出设备已变化，请重新检测。');
      await account.saveOutputDevice(outputDeviceId);
    },
    async setMicrophone(microphoneId, isBack = false) {
      if (!reader.microphones().some(({ id }) => id === microphoneId)) throw new Error('麦克风已变化，请重新检测。');
      choices.advance();
      account.clearHeardMicrophone();
      await account.saveSettingsPatch({ microphoneId });
      state.settings.noteMissingMicrophone(null);
      replacement = null;
      // The one that it names is no longer used.
      messages.withdrawNotice('microphone');
      // With its plug out for a second, the system's default is another one, which the sale would keep.
      if (!namesOneDevice(microphoneId)) return account.selectPhysicalMicrophone();
      await account.refreshAudioDevices(true);
      if (isBack) messages.showWorkbenchMessage(microphoneBack(reader.chosenMicrophone().label), 'warning');
    },
    async recheckDevices(devicesOnly = false) {
      const { microphoneId } = state.settings.loaded;
      const choice = choices.mark();
      try {
        await account.selectPhysicalMicrophone();
      } finally {
        const isReplaced = choice.isCurrent() && state.settings.loaded.microphoneId !== microphoneId;
        if (namesOneDevice(microphoneId) && isReplaced) {
          replacement = microphoneReplaced(reader.chosenMicrophone().label);
          // A virtual one is replaced although it is there. A real one that is there has come back meanwhile.
          const virtual = reader
            .microphones()
            .some(({ id, label }) => id === microphoneId && !isPhysicalMicrophoneLabel(label));
          state.settings.noteMissingMicrophone(virtual ? null : microphoneId);
        }
        try {
          // Also without a microphone: it is the way back when the service was away.
          if (!devicesOnly && state.account.signedInAccountId !== null) await recheckService();
          // It may have failed at the sign-in, and a new seller would go on reading that there is no voice.
          if (devicesOnly && account.isPlatformSource() && !state.service.hostedCatalog)
            void account.refreshHostedCatalog();
        } finally {
          // Told last, since the service's check empties the message line.
          if (replacement) messages.showWorkbenchMessage(replacement, 'warning');
        }
      }
      replacement = null;
    },
    runRouteTest: async () => account.audioRoutingWizard.open(),
    confirmRoute: async () => account.audioRoutingWizard.confirm(),
    async installVirtualAudio() {
      const outcome: { status: string; message: string } = await host.installVirtualAudio();
      if (outcome.status !== 'installed') throw new Error(outcome.message);
      await account.refreshAudioDevices(false);
    },
    enableVoiceOutput() {
      const { outputDeviceId, translatedVolume } = state.settings.loaded;
      if (!outputDeviceId) return account.applyApplicationOutput();
      // The streaming software may already listen to this device.
      return account.saveSettingsPatch({ outputMode: 'voice', translatedVolume: translatedVolume || 1 });
    },
  } satisfies Partial<ShellControl>;
}

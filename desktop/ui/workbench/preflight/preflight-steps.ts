// The preflight's checks of the membership, the devices and the service. Each fails with the seller's text.
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { sleep } from '../../../src/shared/timers.ts';
import { isOnePhysicalMicrophone, namesOneDevice } from '../../account/devices/device-choice.ts';
import type { DeviceRead } from '../../account/settings-panel-types.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { liveMixPlan } from '../../session/devices/live-mix-plan.ts';
import { speakerFeedbackHint } from '../../session/devices/speaker-feedback-hint.ts';
import { audioSinkSelectable, readSelectOptions } from '../../state/form-readers.ts';
import type { Port } from '../workbench-ports.ts';
import { membershipRefusal } from './preflight-texts.ts';
import { fingerprintOf } from './probe-reuse.ts';
import { checkOwnKeys, checkPlatformService } from './service-check.ts';

export type StepPorts = Port<'host', 'refreshMembership'> &
  Port<'elements', 'hostedVoice' | 'microphone'> &
  Port<'state', 'account' | 'live' | 'probe' | 'service' | 'settings'> &
  Port<'messages', 'showWorkbenchMessage' | 'showProgress'> &
  Port<
    'account',
    | 'applyMembershipState'
    | 'membershipAllowsStart'
    | 'refreshAudioDevices'
    | 'refreshHostedCatalog'
    | 'selectedHostedRoute'
    | 'isProviderVoiceRoute'
    | 'resolvedApiConnections'
  >;

/** A reply that was asked for another account is dropped. */
export async function readMembership(ask: () => Promise<MembershipSnapshot>, { state, account }: StepPorts) {
  const context = state.account.capturePageContext();
  const snapshot = await ask();
  if (state.account.isAccountUnchanged(context)) account.applyMembershipState(snapshot);
}

export async function checkMembership(ports: StepPorts): Promise<void> {
  const { host, state, account } = ports;
  const known = state.account.membershipState;
  if (known?.configured && known.authenticated) await readMembership(() => host.refreshMembership(), ports);
  if (!account.membershipAllowsStart()) throw new Error(membershipRefusal(state.account.membershipState));
}

/** A headset may change its mode as its microphone opens, and is gone until it has. A loose plug comes back, too. */
const DEVICE_READS = 10;
const DEVICE_READ_INTERVAL_MS = 500;

function lacksOutput({ outputMode, outputDeviceId }: Settings, { outputDeviceIds }: DeviceRead): boolean {
  return outputMode === 'voice' && outputDeviceId !== '' && !outputDeviceIds.includes(outputDeviceId);
}

/** The list then shows the system's default in its place. */
const lacksMicrophone = ({ microphoneId }: Settings, { microphone }: StepPorts['elements']) =>
  namesOneDevice(microphoneId) && microphone.value !== microphoneId;

export async function checkMicrophone({ elements, state, account }: StepPorts): Promise<DeviceRead> {
  const { live, settings } = state;
  // That of the last session stays set until the next start.
  const stoppedBefore = live.liveStopRequested;
  let devices = await account.refreshAudioDevices(true);
  if (devices.microphoneCount === 0) throw new Error('没有找到可用麦克风，请插好设备后重试');
  const lacksDevice = () => lacksOutput(settings.loaded, devices) || lacksMicrophone(settings.loaded, elements);
  for (let reads = 0; reads < DEVICE_READS && lacksDevice(); reads++) {
    // Whoever cancels a start to choose another output can do so only once it has ended.
    if (live.liveStopRequested !== stoppedBefore) break;
    await sleep(DEVICE_READ_INTERVAL_MS);
    devices = await account.refreshAudioDevices(false);
  }
  // A start would wipe away that another one was taken. The home screen's next try takes one, and tells of it.
  if (lacksMicrophone(settings.loaded, elements)) {
    const hasAnother = readSelectOptions(elements.microphone).some(isOnePhysicalMicrophone);
    throw new Error(hasAnother ? SESSION_REFUSALS.chosenMicrophoneMissing : SESSION_REFUSALS.microphoneMissing);
  }
  return devices;
}

/** Returns the live mix's first warning. */
export function checkAudioRoute(saved: Settings, devices: DeviceRead, { messages }: StepPorts): string | undefined {
  const hint = speakerFeedbackHint({ ...saved, ...devices });
  // A start makes this check, too, and the seller may have to read a warning that came during it.
  if (hint) messages.showProgress(hint);
  const { errors, warnings } = liveMixPlan({
    ...saved,
    outputDeviceLabel: devices.outputLabel,
    availableOutputDeviceIds: devices.outputDeviceIds,
    sinkSelectionSupported: audioSinkSelectable(),
  });
  if (errors.length > 0) throw new Error(errors[0]);
  if (lacksOutput(saved, devices)) throw new Error(SESSION_REFUSALS.outputMissing);
  return warnings[0];
}

/** Gives the effective settings of the session. */
export async function checkService(saved: Settings, { elements, state, account }: StepPorts): Promise<Settings> {
  const { probe, service } = state;
  if (saved.outputMode === 'original') {
    probe.noteOriginalOnly(fingerprintOf(saved, account.resolvedApiConnections()));
    return saved;
  }
  if (saved.apiSource === 'platform') {
    await account.refreshHostedCatalog();
    const route = account.selectedHostedRoute();
    return checkPlatformService(saved, {
      catalog: service.hostedCatalog,
      route: route && { providerVoice: account.isProviderVoiceRoute(route, saved.targetLanguage) },
      hostedVoice: elements.hostedVoice.value,
    });
  }
  checkOwnKeys(saved, {
    ...account.resolvedApiConnections(),
    hasSavedConnections: service.apiConnectionState.connections.length > 0,
    providerKeySaved: service.currentCredentialStatuses?.[saved.provider]?.configured ?? false,
  });
  probe.noteProviderChecked(saved.provider);
  return saved;
}

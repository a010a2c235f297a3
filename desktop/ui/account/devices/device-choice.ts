// Picks a device for the seller: a real microphone, real speakers, or the other end of a virtual cable.
import { asRecord } from '../../../src/shared/values.ts';
import { readLocalJson, writeLocalText } from '../../dom/local-storage.ts';
import type { SelectOption } from '../../dom/update.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import { isVirtualDeviceLabel } from '../../session/devices/live-mix-plan.ts';
import { isHeadphonesLabel, isSpeakersLabel } from '../../session/devices/output-names.ts';

export type ListedDevice = Pick<MediaDeviceInfo, 'deviceId' | 'groupId' | 'kind' | 'label'>;

/** "default" and "communications" follow the system's choice, so they may stand for another device tomorrow. */
export const namesOneDevice = (id: string) => !['', 'default', 'communications'].includes(id);

export function isPhysicalMicrophoneLabel(label: string): boolean {
  return label !== '' && !isVirtualDeviceLabel(label) && !/cable output/i.test(label);
}

export const isOnePhysicalMicrophone = ({ id, label }: Pick<SelectOption, 'id' | 'label'>) =>
  namesOneDevice(id) && isPhysicalMicrophoneLabel(label);

/** What the computer plays, as an input: "Stereo Mix" in the languages of Windows, and the names of other makers for it. */
const RECORDS_PLAYBACK =
  /stereo ?mix|campuran stereo|what u hear|was sie hören|wave out mix|立体声混音|立體聲混音|ステレオ ?ミ(キサー|ックス)|стерео ?микшер|mezcla est[eé]reo|mi(x|st)(ag|ur)em est[eé]reo|mixage st[eé]r[eé]o|missaggio stereo|스테레오 ?믹스/i;

/** The system's default is listed as "默认 - " and the name of the device behind it. */
export const isBehind =
  (systemDefault: { readonly label: string } | undefined) =>
  (device: { readonly label: string } | undefined): boolean =>
    device !== undefined && systemDefault?.label.endsWith(` - ${device.label}`) === true;

/** The name under which other programs list the device. */
export const withoutRole = (label: string) => label.replace(/^(?:Default|默认|Communications|通讯)\s*-\s*/, '');

/**
 * The saved one, else the one behind the system's default, else the first. One sound card is one group, with all of its
 * inputs. The one that records what the computer plays is often the default of whoever streams, and hears no voice.
 */
export function choosePhysicalMicrophone(devices: readonly ListedDevice[], savedId: string): string | null {
  const physical = devices.filter(({ kind, label }) => kind === 'audioinput' && isPhysicalMicrophoneLabel(label));
  const defaultId = savedId === 'communications' ? savedId : 'default';
  const systemDefault = physical.find(({ deviceId }) => deviceId === defaultId);
  const named = physical.filter(({ deviceId }) => namesOneDevice(deviceId));
  const hearing = named.filter(({ label }) => !RECORDS_PLAYBACK.test(label));
  const candidates = hearing.length > 0 ? hearing : named;
  const inDefaultGroup = candidates.filter(({ groupId }) => groupId === systemDefault?.groupId);
  const chosen =
    named.find(({ deviceId }) => deviceId === savedId) ??
    inDefaultGroup.find(isBehind(systemDefault)) ??
    inDefaultGroup[0] ??
    candidates[0];
  return chosen?.deviceId ?? null;
}

/** Windows puts a number before the name of a device that it meets in another port: "麦克风 (2- USB Audio Device)". */
const modelOf = (label: string) => label.replace(/\b\d+- /, '');

/** The devices of one kind that were listed so far, also before a restart: most ports are changed between two sales. */
export class KnownDevices {
  readonly #key: string;
  readonly #models: Map<string, unknown>;
  readonly #modelsSeenTwice: Set<unknown>;

  constructor(key: string) {
    const { models, seenTwice } = asRecord(readLocalJson(key));
    this.#key = key;
    this.#models = new Map(Object.entries(asRecord(models)));
    this.#modelsSeenTwice = new Set(Array.isArray(seenTwice) ? seenTwice : []);
  }

  note(listed: readonly ListedDevice[]): void {
    const here = new Set<string>();
    for (const { deviceId, label } of listed) {
      const model = modelOf(label);
      if (here.has(model)) this.#modelsSeenTwice.add(model);
      here.add(model);
      this.#models.set(deviceId, model);
    }
    const kept = { models: Object.fromEntries(this.#models), seenTwice: [...this.#modelsSeenTwice] };
    writeLocalText(this.#key, JSON.stringify(kept));
  }

  /**
   * The id that a device has now: in another port, most get another one. Where there were ever two of its model, nothing tells
   * them apart: a hub in another port gives them back one by one, and the first may be the other one.
   */
  idNow(id: string, listed: readonly ListedDevice[]): string {
    const model = this.#models.get(id);
    if (!model || this.#modelsSeenTwice.has(model) || listed.some(({ deviceId }) => deviceId === id)) return id;
    const [moved, another] = listed.filter(({ label }) => modelOf(label) === model);
    return moved && !another ? moved.deviceId : id;
  }
}

/**
 * The saved one, else the one behind the default, which the seller hears. A new virtual cable often becomes the default itself:
 * then the first that is called speakers or headphones, since Windows lists them in any order, and many monitors are mute.
 */
export function chooseLocalPlayback(outputs: readonly SelectOption[], savedId: string): string | null {
  const local = outputs.filter(
    ({ id, label, disabled }) => namesOneDevice(id) && !disabled && label && !isVirtualDeviceLabel(label),
  );
  const systemDefault = outputs.find(({ id }) => id === 'default');
  const chosen =
    local.find(({ id }) => id === savedId) ??
    local.find(isBehind(systemDefault)) ??
    local.find(({ label }) => isSpeakersLabel(label) || isHeadphonesLabel(label)) ??
    local[0];
  return chosen?.id ?? null;
}

/** A cable calls its two ends alike: what is played on "CABLE Input" is heard on "CABLE Output". */
const otherEndOf = (label: string) => label.replace(/input/i, 'Output');

/** What to know before this output is captured, because the application itself can't be. */
export function captureNote(label: string, isVirtual: boolean): string {
  if (!isVirtual) return SHELL_TEXT.routeWholeComputer;
  const name = withoutRole(label);
  const otherEnd = otherEndOf(name);
  return otherEnd === name ? '' : SHELL_TEXT.routeOtherEnd(otherEnd);
}

export function cableInputOf(devices: readonly ListedDevice[], outputId: string): string | null {
  const output = devices.find(({ kind, deviceId }) => kind === 'audiooutput' && deviceId === outputId);
  if (!output || !isVirtualDeviceLabel(output.label)) return null;
  const label = otherEndOf(withoutRole(output.label)).toLowerCase();
  const inputs = devices.filter(({ kind, deviceId }) => kind === 'audioinput' && namesOneDevice(deviceId));
  return inputs.find((input) => input.label.toLowerCase() === label)?.deviceId ?? null;
}

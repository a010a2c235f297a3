// Lists the sound devices. For that the browser also asks the cameras, and a virtual one can hang for hours.
import { waitAtMost } from '../../../src/shared/async.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';

const ANSWER_LIMIT_MS = 10_000;
/** Nobody should wait so long again and again. */
const NEXT_LIMIT_MS = 1000;

let last: readonly MediaDeviceInfo[] | null = null;
let hangs = false;

async function ask(): Promise<readonly MediaDeviceInfo[]> {
  last = await navigator.mediaDevices.enumerateDevices();
  // Whoever got the old list meanwhile reads again.
  if (hangs) navigator.mediaDevices.dispatchEvent(new Event('devicechange'));
  hangs = false;
  return last;
}

/** Without an answer it gives the last list: the sound devices work all the same, and each is tried at the start. */
export async function listDevices(): Promise<readonly MediaDeviceInfo[]> {
  const devices = await waitAtMost(ask(), hangs ? NEXT_LIMIT_MS : ANSWER_LIMIT_MS);
  hangs = !devices;
  if (devices) return devices;
  if (!last) throw new Error(SESSION_REFUSALS.deviceListHangs);
  return last;
}

// What a press on start does: it prepares what it can by itself, and then starts the session.
import { codedError } from '../../../../src/shared/errors.ts';
import { namesOneDevice } from '../../../account/devices/device-choice.ts';
import { paymentFeaturesVisible } from '../../../account/payment/payment-features.ts';
import type { ShellFacade } from '../../frame/shell-facade.ts';
import {
  checkOf,
  isSessionActive,
  standsInTheWay,
  type ShellCheck,
  type ShellSnapshot,
} from '../../snapshot/shell-snapshot.ts';

type StartFacade = Pick<
  ShellFacade,
  'getSnapshot' | 'readBalance' | 'showOverlay' | 'setMicrophone' | 'recheckDevices' | 'openTopup' | 'start'
>;

/** The microphone and the subtitle window do not count: the sequence sees to them. */
function startBlocker({ checks }: ShellSnapshot): ShellCheck | undefined {
  return checks.find((check) => standsInTheWay(check) && check.id !== 'microphone' && check.id !== 'overlay');
}

export function isStartBlocked(snapshot: ShellSnapshot): boolean {
  const { authenticated, locked, phase } = snapshot;
  return !authenticated || locked || isSessionActive(phase) || startBlocker(snapshot) !== undefined;
}

function hasNoBalance({ publicBetaEnabled, service, balance }: ShellSnapshot): boolean {
  // A session's grace can leave a debt.
  const empty = balance.yuan !== null && balance.yuan <= 0;
  return !publicBetaEnabled && service.source === 'platform' && empty && balance.hourlyLow !== null;
}

/**
 * Ends without a word when the account changes, the start becomes blocked, or another microphone had to be taken: the
 * screen then shows why. Gives true if only the last is in the way, and the seller has to press again.
 */
export async function prepareAndStart(facade: StartFacade, accountId: string | null): Promise<true | void> {
  function validSnapshot(): ShellSnapshot | null {
    const snapshot = facade.getSnapshot();
    return accountId && snapshot.account.id === accountId && !isStartBlocked(snapshot) ? snapshot : null;
  }

  function askForTopup(): Promise<void> {
    return paymentFeaturesVisible() ? facade.openTopup() : Promise.reject(codedError('PUBLIC_BETA_NOT_READY'));
  }

  const asPressed = validSnapshot();
  if (!asPressed) return;
  // It may have been topped up since, for instance on the phone.
  if (hasNoBalance(asPressed)) await facade.readBalance();

  const first = validSnapshot();
  if (!first) return;
  if (hasNoBalance(first)) return askForTopup();
  if (standsInTheWay(checkOf(first, 'overlay'))) await facade.showOverlay();
  // Whoever read that it was not plugged in has plugged it in, and expects to speak into it. Months later it may be a spare.
  const back = first.microphones.find(({ id }) => id === first.missingMicrophone && id !== first.microphone);
  if (back) await facade.setMicrophone(back.id, true);

  const withOverlay = validSnapshot();
  if (!withOverlay) return;
  if (standsInTheWay(checkOf(withOverlay, 'microphone'))) await facade.recheckDevices(true);

  const prepared = validSnapshot();
  if (!prepared || prepared.checks.some(standsInTheWay)) return;
  // Over music, another one is heard at once, and the start would wipe away that it was taken.
  if (back || (namesOneDevice(withOverlay.microphone) && prepared.microphone !== withOverlay.microphone)) return true;
  return hasNoBalance(prepared) ? askForTopup() : facade.start();
}

// The balance of the running platform session, as the host reports it.
import type { DirectWalletStatus } from '../../../src/shared/membership/membership-platform-types.ts';
import type { AccountPorts } from '../account-panel-types.ts';
import { createWalletReminder } from './wallet-reminder.ts';

export function createLiveWallet({ state: { live }, shell }: Pick<AccountPorts, 'state' | 'shell'>) {
  let walletReminderTracker = createWalletReminder();

  return {
    resetLiveWallet(): void {
      live.clearLiveWallet();
      walletReminderTracker = createWalletReminder();
    },

    handleDirectWallet(wallet: DirectWalletStatus): void {
      const previous = live.liveWallet;
      if (!live.keepLiveWallet(wallet)) return;
      // A reminder about the old balance. Whoever has paid, and on whichever device, it is no longer true.
      if (previous && BigInt(wallet.sessionBalanceMicro) > BigInt(previous.sessionBalanceMicro))
        live.keepWalletReminder(null);
      const reminder = walletReminderTracker.next(wallet);
      if (reminder) {
        live.keepWalletReminder(reminder);
        notifyDesktop(reminder);
      }
      shell.notifyShell();
    },
  };
}

/** Never asks for the permission. */
function notifyDesktop(text: string): void {
  try {
    if (Notification.permission === 'granted') new Notification('汀帆同传', { body: text });
  } catch {
    // The live screen shows the same reminder.
  }
}

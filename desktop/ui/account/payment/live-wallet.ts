// The balance of the running platform session: as the host reports it, and as the wallet was read between two reports.
import type { DirectWalletStatus } from '../../../src/shared/membership/membership-platform-types.ts';
import type { AccountPorts } from '../account-panel-types.ts';
import { createWalletReminder } from './wallet-reminder.ts';

interface LiveWalletPorts extends Pick<AccountPorts, 'state' | 'shell'> {
  /** The wallet's balance, from a report of the running session. */
  balanceReported(micro: number): void;
}

export type LiveWallet = ReturnType<typeof createLiveWallet>;

export function createLiveWallet({ state: { live }, shell, balanceReported }: LiveWalletPorts) {
  let walletReminderTracker = createWalletReminder();

  /** Returns whether it is of the running session. */
  function keep(wallet: DirectWalletStatus): boolean {
    const previous = live.liveWallet;
    if (!live.keepLiveWallet(wallet)) return false;
    // A reminder about the old balance. Whoever has paid, and on whichever device, it is no longer true.
    if (previous && BigInt(wallet.sessionBalanceMicro) > BigInt(previous.sessionBalanceMicro))
      live.keepWalletReminder(null);
    const reminder = walletReminderTracker.next(wallet);
    if (reminder) {
      live.keepWalletReminder(reminder);
      notifyDesktop(reminder);
    }
    return true;
  }

  return {
    resetLiveWallet(): void {
      live.clearLiveWallet();
      walletReminderTracker = createWalletReminder();
    },

    handleDirectWallet(wallet: DirectWalletStatus): void {
      if (!keep(wallet)) return;
      balanceReported(Number(wallet.sessionBalanceMicro));
      shell.notifyShell();
    },

    /** Without it, the live screen would ask for a top-up until the next report, although one was just paid. */
    walletRead(availableMicro: number): void {
      const { liveWallet } = live;
      if (!liveWallet) return;
      const micro = Math.max(0, availableMicro);
      const perMinute = Number(liveWallet.consumptionMicroPerMinute);
      keep({
        ...liveWallet,
        sessionBalanceMicro: String(micro),
        graceActive: liveWallet.graceActive && micro === 0,
        estimatedRemainingSeconds: perMinute > 0 ? Math.floor((micro * 60) / perMinute) : null,
      });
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

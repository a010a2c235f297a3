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

    /**
     * Returns the balance to show. In a session its own reports count, because the service may have set money aside for it,
     * or charge it later. Only after a top-up does a higher one count at once: else the live screen would ask for another
     * until the next report.
     */
    walletRead(availableMicro: number, toppedUp = false): number {
      const { liveWallet } = live;
      if (!liveWallet) return availableMicro;
      const reportedMicro = Number(liveWallet.sessionBalanceMicro);
      if (!toppedUp || availableMicro <= reportedMicro) return reportedMicro;
      const perMinute = Number(liveWallet.consumptionMicroPerMinute);
      keep({
        ...liveWallet,
        sessionBalanceMicro: String(availableMicro),
        graceActive: false,
        estimatedRemainingSeconds: perMinute > 0 ? Math.floor((availableMicro * 60) / perMinute) : null,
      });
      return availableMicro;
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

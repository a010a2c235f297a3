// The low-balance reminders of one session. Each is given once, even if a top-up lifts the balance in between.
import type { DirectWalletStatus } from '../../../src/shared/membership/membership-platform-types.ts';
import { WALLET_REMINDERS } from '../../messages/known-messages.ts';

type Balance = Pick<DirectWalletStatus, 'graceActive' | 'estimatedRemainingSeconds'>;

const THRESHOLDS = [
  [300, WALLET_REMINDERS.fiveMinutes],
  [600, WALLET_REMINDERS.tenMinutes],
] as const;

export function createWalletReminder() {
  const given = new Set<string>();
  return {
    /** Returns the reminder that is due now, or null. The most urgent one replaces those that were not given yet. */
    next(balance: Balance): string | null {
      const reached = reachedReminders(balance);
      const due = reached.find((reminder) => !given.has(reminder));
      for (const reminder of reached) given.add(reminder);
      return due ?? null;
    },
  };
}

function reachedReminders({ graceActive, estimatedRemainingSeconds: left }: Balance): string[] {
  if (graceActive) return [WALLET_REMINDERS.grace];
  return THRESHOLDS.filter(([seconds]) => left !== null && left <= seconds).map(([, reminder]) => reminder);
}

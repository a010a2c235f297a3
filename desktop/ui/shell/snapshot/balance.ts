// The wallet's balance, and how far it goes at the platform's prices.
import { perMinuteBeans, perMinuteMicro, type PriceItem } from '../../../src/shared/membership/bean-pricing.ts';
import { BALANCE_WAS_EXHAUSTED, SESSION_STOP_MESSAGES } from '../../messages/session-stop.ts';
import type { RendererState } from '../../state/renderer-state.ts';
import type { ShellBalance } from './shell-snapshot.ts';

const MICRO_PER_YUAN = 1_000_000;

/** A text that was written before a top-up must not ask for it again. */
export function withoutPaidDemand(
  text: string,
  { walletSnapshot }: Pick<RendererState['account'], 'walletSnapshot'>,
): string {
  const toppedUp = walletSnapshot !== null && walletSnapshot.availableMicro > 0;
  return toppedUp ? text.replace(SESSION_STOP_MESSAGES.balanceExhausted, BALANCE_WAS_EXHAUSTED) : text;
}

const yuanPerHour = (microPerMinute: number) => (microPerMinute * 60) / MICRO_PER_YUAN;

export function describeBalance(micro: number | null, pricingItems: readonly PriceItem[] | null): ShellBalance {
  const rates = pricingItems && perMinuteMicro(pricingItems);
  return {
    micro,
    pricingItems,
    perMinuteBeans: pricingItems && perMinuteBeans(pricingItems),
    yuan: micro === null ? null : micro / MICRO_PER_YUAN,
    estimatedMinutes: micro !== null && rates && rates.continuous > 0 ? Math.floor(micro / rates.continuous) : null,
    hourlyLow: rates && yuanPerHour(rates.typical),
    hourlyHigh: rates && yuanPerHour(rates.continuous),
  };
}

// The wallet's balance, and how far it goes at the platform's prices.
import { perMinuteBeans, perMinuteMicro, type PriceItem } from '../../../src/shared/membership/bean-pricing.ts';
import { BALANCE_WAS_EXHAUSTED, SESSION_STOP_MESSAGES } from '../../messages/session-stop.ts';
import { monthlyPurchaseEnabled, paymentsUiEnabled } from '../../state/payment-flags.ts';
import type { RendererState } from '../../state/renderer-state.ts';
import type { ShellBalance } from './shell-snapshot.ts';

/**
 * Turns a balance in micro units into yuan, minutes and hourly costs, and rewords texts that ask
 * for a payment. An unknown balance or price list gives null, never zero.
 */
const MICRO_PER_YUAN = 1_000_000;
const ASK_SUPPORT = '请联系客服';

/**
 * Read at each call as a default, so a caller can pass its own flags instead.
 */
const sold = () => ({ topUps: paymentsUiEnabled(), memberships: monthlyPurchaseEnabled() });

/** A text must not ask for a top-up again that was made meanwhile, nor for a payment that this release has no screen for. */
export function withoutPaidDemand(
  text: string,
  { walletSnapshot }: Pick<RendererState['account'], 'walletSnapshot'>,
  { topUps, memberships } = sold(),
): string {
  // An unread wallet counts as not topped up, so the demand stays.
  const toppedUp = walletSnapshot !== null && walletSnapshot.availableMicro > 0;
  const current = toppedUp ? text.replace(SESSION_STOP_MESSAGES.balanceExhausted, BALANCE_WAS_EXHAUSTED) : text;
  // For example, 请充值后再试 becomes 请联系客服 when top-ups are not sold.
  const payable = topUps ? current : current.replace(/请充值后(?:再试|重新开始)/, ASK_SUPPORT);
  if (memberships) return payable;
  return payable.replace(/，请(?:续费|开通)后再开始翻译|；续费或恢复后才能开始翻译/, `，${ASK_SUPPORT}`);
}

/**
 * At 20,000 micro a minute: 20,000 × 60 / 1,000,000 = 1.2 yuan an hour.
 */
const yuanPerHour = (microPerMinute: number) => (microPerMinute * 60) / MICRO_PER_YUAN;

/**
 * Minutes use the continuous rate and round down: 1,000,000 micro at 30,000 gives 33. A rate of
 * zero gives null instead of a division by zero.
 */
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

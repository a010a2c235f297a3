// Whether the shell presents money. It writes both answers into the body's attributes, which the display rules read.
import { monthlyPurchaseEnabled, paymentsUiEnabled } from '../../state/payment-flags.ts';

export function paymentFeaturesVisible(): boolean {
  return paymentsUiEnabled();
}

export function membershipFeaturesVisible(): boolean {
  return monthlyPurchaseEnabled();
}

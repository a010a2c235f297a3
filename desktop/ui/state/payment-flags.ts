// Whether this release shows its money screens. Keep the two alone here: tests of those screens replace this file.

/** The wallet, top-ups, prices, orders and refunds. While it is off, a platform start needs the public beta. */
export function paymentsUiEnabled(): boolean {
  return false;
}

/** The purchase of a membership, and its automatic renewal. */
export function monthlyPurchaseEnabled(): boolean {
  return false;
}

// Takes the place of `payment-flags.ts` in a test's build of the page.

export const paymentsUiEnabled = () => true;
export const monthlyPurchaseEnabled = () => true;

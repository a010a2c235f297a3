// The port to the screens that sell and refund. This release shows none of them, so behind it nothing happens.

export interface MoneyScreens {
  renderPaymentHeader(): void;
  renderPurchaseControls(): void;
  stopOrderTimers(): void;
  /** Null when nobody is signed in any more. */
  setAccount(accountId: string | null): void;
  openTopupDialog(): void;
}

export const IDLE_MONEY_SCREENS: MoneyScreens = {
  renderPaymentHeader() {},
  renderPurchaseControls() {},
  stopOrderTimers() {},
  setAccount() {},
  openTopupDialog() {},
};

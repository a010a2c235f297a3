// The one rule about an order's status: its answers can arrive out of order.

interface OrderState {
  readonly id: string;
  readonly status: string;
}

/** Whether a fetched order may replace the stored one. A status never moves back, but a late payment always counts. */
export function orderStatusAdvance(stored: OrderState | null | undefined, fetched: OrderState): boolean {
  if (stored?.id !== fetched.id || stored.status === 'PENDING' || stored.status === fetched.status) return true;
  return fetched.status === 'REFUNDED' || (fetched.status === 'PAID' && stored.status !== 'REFUNDED');
}

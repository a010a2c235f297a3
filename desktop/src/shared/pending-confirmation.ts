// The one import that has passed its preflight and waits ten minutes for the operator's confirmation.

const VALID_FOR_MS = 10 * 60_000;

export function createPendingConfirmation<Plan>(
  now: () => number,
  refusals: Readonly<Record<'missing' | 'expired', string>>,
) {
  let pending: { readonly plan: Plan; readonly token: string; readonly expiresAt: number } | null = null;

  return {
    /** Replaces the earlier one. The page gets only the token; the plan itself never leaves the host. */
    hold(plan: Plan): { token: string; expiresAt: string } {
      pending = { plan, token: crypto.randomUUID(), expiresAt: now() + VALID_FOR_MS };
      return { token: pending.token, expiresAt: new Date(pending.expiresAt).toISOString() };
    },

    /** It stays pending, so that a refused commit can be tried again. */
    find(token: unknown): Plan {
      if (!pending || pending.token !== token) throw new Error(refusals.missing);
      if (now() <= pending.expiresAt) return pending.plan;
      pending = null;
      throw new Error(refusals.expired);
    },

    drop(): void {
      pending = null;
    },
  };
}

// Sends verification codes one at a time, and counts down the service's retry delay for all code buttons together.
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';
import { ERROR_MESSAGES } from '../../../src/shared/membership/membership-errors.ts';
import type { VerificationChallenge, VerificationRequest } from '../../../src/shared/membership/membership-types.ts';
import { steadyNow, systemTimers, type Timers } from '../../../src/shared/timers.ts';

interface SenderOptions {
  readonly send: HostBridge['requestMembershipVerification'];
  readonly timers?: Timers;
  readonly now?: () => number;
}

export type VerificationCodeSender = ReturnType<typeof createVerificationCodeSender>;

export function createVerificationCodeSender({ send, timers = systemTimers, now = steadyNow }: SenderOptions) {
  const listeners = new Set<() => void>();
  let busy = false;
  // A moment and not a counter, because a hidden window's timers are slowed down.
  let retryAt = 0;

  const snapshot = () => ({ busy, secondsLeft: Math.max(0, Math.ceil((retryAt - now()) / 1000)) });

  function notify(): void {
    for (const listener of listeners) listener();
  }

  function countDown(): void {
    if (snapshot().secondsLeft > 0) timers.setTimer(countDown, 1000);
    notify();
  }

  /** A refusal carries the service's `code` and `retryAfterSeconds`. */
  async function request(verification: VerificationRequest): Promise<VerificationChallenge> {
    if (busy || snapshot().secondsLeft > 0) throw new Error(ERROR_MESSAGES.VERIFICATION_COOLDOWN);
    busy = true;
    notify();
    try {
      const reply = await send(verification);
      const { retryAfterSeconds = 0 } = 'verificationError' in reply ? reply.verificationError : reply;
      retryAt = now() + retryAfterSeconds * 1000;
      if ('verificationError' in reply) throw Object.assign(new Error(), reply.verificationError);
      return reply;
    } finally {
      busy = false;
      countDown();
    }
  }

  return {
    request,
    snapshot,
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

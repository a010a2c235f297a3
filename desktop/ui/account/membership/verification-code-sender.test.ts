/*
 * Runs the code sender against a reply fixed in advance and a clock moved by hand, and records
 * what a subscriber sees at each notification. One test follows a successful request until its
 * lockout reaches zero; the others check that a refusal rejects with the service's own fields and
 * still sets the countdown.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ReplyOf } from '../../../src/shared/bridge/bridge-sides.ts';
import { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import { createVerificationCodeSender } from './verification-code-sender.ts';

const REQUEST = { target: '13800000000', channel: 'SMS', purpose: 'REGISTER' } as const;

function senderOf(reply: ReplyOf<'requestMembershipVerification'>) {
  const clock = new ManualClock(5000);
  const sender = createVerificationCodeSender({ send: () => Promise.resolve(reply), timers: clock, now: clock.now });
  const told: (number | 'busy')[] = [];
  sender.subscribe(() => told.push(sender.snapshot().busy ? 'busy' : sender.snapshot().secondsLeft));
  return { clock, sender, told };
}

test('sends one code at a time, and counts the retry delay down to its end', async () => {
  const { clock, sender, told } = senderOf({ challengeId: 'c', retryAfterSeconds: 3 });
  const first = sender.request(REQUEST);
  // `busy` is set before the first await inside `request`, so this second call is refused although
  // nothing has been answered yet.
  await assert.rejects(sender.request(REQUEST), /过于频繁/);
  assert.equal((await first).challengeId, 'c');
  // Now the three-second delay refuses it, no longer `busy`.
  await assert.rejects(sender.request(REQUEST), /过于频繁/);
  clock.tick(10_000);
  assert.deepEqual(told, ['busy', 3, 2, 1, 0]);
  assert.equal(clock.pendingTimers, 0);
});

for (const retryAfterSeconds of [42, undefined])
  test(`a refusal with the delay ${retryAfterSeconds} becomes a failure with its code`, async () => {
    const verificationError = { code: 'VERIFICATION_COOLDOWN', message: '稍后', retryAfterSeconds };
    const { sender, told } = senderOf({ verificationError });
    await assert.rejects(sender.request(REQUEST), verificationError);
    // A refusal without a delay counts as 0 seconds, so buttons are free at once.
    assert.deepEqual(told, ['busy', retryAfterSeconds ?? 0]);
  });

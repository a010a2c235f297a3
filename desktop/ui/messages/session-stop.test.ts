import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SESSION_STOP_MESSAGES, sessionStopMessage } from './session-stop.ts';

const cases = [
  ['user', ''],
  ['window_closed', ''],
  ['membership_WALLET_INSUFFICIENT', SESSION_STOP_MESSAGES.balanceExhausted],
  ['membership_offline_grace_ended', SESSION_STOP_MESSAGES.membershipCheckInterrupted],
  ['membership_SESSION_REPLACED', SESSION_STOP_MESSAGES.signedInElsewhere],
  ['membership_SESSION_EXPIRED', SESSION_STOP_MESSAGES.loginExpired],
  ['membership_inactive', SESSION_STOP_MESSAGES.membershipEnded],
  ['hosted_connection_stopped', SESSION_STOP_MESSAGES.serviceInterrupted],
] as const;
for (const [reason, text] of cases)
  test(`explains the stop "${reason}"`, () => assert.equal(sessionStopMessage(reason), text));

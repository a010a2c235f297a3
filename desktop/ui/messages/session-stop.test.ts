/*
 * Pins the sentence that sessionStopMessage returns for a stop reason, with one test per row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SESSION_STOP_MESSAGES, sessionStopMessage } from './session-stop.ts';

/**
 * The two literal sentences also pin wording that comes from the code table.
 * "provider_session_closed" contains "session", yet must not read as an expired login: that check
 * needs the "membership_" prefix.
 */
const cases = [
  ['user', ''],
  ['window_closed', ''],
  ['membership_WALLET_INSUFFICIENT', SESSION_STOP_MESSAGES.balanceExhausted],
  ['hosted_budget_exhausted', '已达到本场费用上限，翻译已停止；请确认新的预算后再开始。'],
  ['hosted_ended_by_service', '本场翻译连接已结束，请查看本场结果后重新开始。'],
  ['membership_offline_grace_ended', SESSION_STOP_MESSAGES.membershipCheckInterrupted],
  ['membership_SESSION_REPLACED', SESSION_STOP_MESSAGES.signedInElsewhere],
  ['membership_SESSION_EXPIRED', SESSION_STOP_MESSAGES.loginExpired],
  ['membership_inactive', SESSION_STOP_MESSAGES.membershipEnded],
  ['hosted_connection_stopped', SESSION_STOP_MESSAGES.serviceInterrupted],
  ['provider_session_closed', SESSION_STOP_MESSAGES.serviceInterrupted],
] as const;
for (const [reason, text] of cases)
  test(`explains the stop "${reason}"`, () => assert.equal(sessionStopMessage(reason), text));

/*
 * Checks the wording rules of the widgets as plain function calls, without opening a page. A table
 * pairs each call with the exact text it must give, and a loop turns every row into a test of its
 * own. A separate test follows one update notice through its states, so its steps depend on their
 * order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { languageName } from '../../../src/shared/memory/history-languages.ts';
import { formatLocalTime } from '../../dom/local-time.ts';
import { NEW_VERSION } from '../testing/sample-snapshots.ts';
import * as format from './formatters.ts';
import { shouldShowUpdateNotice, UpdateNoticeState } from './update-notice-state.ts';

/**
 * The calls are wrapped in functions so that they run inside their test, where a throw fails that
 * row alone. The clock of an entry takes milliseconds: 6,000,000 are 6000 seconds, written as 100
 * minutes and not folded into hours. The slice at 100 cuts the emoji's surrogate pair in half, and
 * the remaining half must not be written.
 */
const cases: [() => string, string][] = [
  [() => format.formatYuan(null), '待核对'],
  [() => format.formatApproxDuration(59.9), '不足 1 分钟'],
  [() => format.formatApproxDuration(3600), '约 1 小时 0 分钟'],
  [() => format.formatApproxDuration(-1), '待核对'],
  [() => format.formatClock(-5), '00:00'],
  [() => format.formatClock(3599), '59:59'],
  [() => format.formatClock(3661), '1:01:01'],
  [() => format.formatEntryClock(6_000_000), '100:00'],
  [() => formatLocalTime('2026-12-25T00:05:00'), '2026/12/25 00:05:00'],
  [() => format.shortenPreview(`${'a'.repeat(60)} ${'b'.repeat(39)}`), `${'a'.repeat(60)}…`],
  [() => format.shortenPreview(`a ${'b'.repeat(98)}`), `a ${'b'.repeat(98)}…`],
  [() => format.shortenPreview(`${'茶'.repeat(99)}🍵`.slice(0, 100)), `${'茶'.repeat(99)}…`],
  [() => format.shellMembershipStatusLabel('toString'), '状态待确认'],
  [() => languageName('pt'), '葡萄牙语'],
  [() => languageName('hi'), '印地语'],
  [() => languageName('xx'), 'xx'],
];
for (const [write, text] of cases) test(`writes ${text}`, () => assert.equal(write(), text));

test('a newer version survives a failed check, waits for the end of a session, and can be put off', () => {
  const state = new UpdateNoticeState();
  state.accept(NEW_VERSION);
  // A failed check brings no version, and must not erase the one noted before.
  state.accept({ ...NEW_VERSION, status: 'unavailable', latestVersion: null });
  assert.equal(shouldShowUpdateNotice('summary', state.available()), true);
  assert.equal(shouldShowUpdateNotice('starting', state.available()), false);
  state.dismiss('0.2.0');
  assert.equal(state.available(), null);
  // Putting off 0.2.0 holds for that version, so 0.3.0 is offered again.
  state.accept({ ...NEW_VERSION, latestVersion: '0.3.0' });
  assert.equal(state.available()?.latestVersion, '0.3.0');
});

/*
 * Checks which fetched status may replace a stored one, by running a table of pairs through the
 * rule.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { orderStatusAdvance } from './order-status.ts';

const advances = [
  ['PENDING', 'EXPIRED', true],
  ['PAID', 'PENDING', false],
  ['PAID', 'REFUNDED', true],
  ['REFUNDED', 'PAID', false],
  ['EXPIRED', 'PAID', true],
  ['EXPIRED', 'CLOSED', false],
] as const;
for (const [stored, fetched, accepted] of advances)
  test(`an order ${accepted ? 'may' : 'may not'} go from ${stored} to ${fetched}`, () => {
    assert.equal(orderStatusAdvance({ id: 'a', status: stored }, { id: 'a', status: fetched }), accepted);
    // With another id the stored status has no say, so even PENDING is accepted over PAID.
    assert.equal(orderStatusAdvance({ id: 'a', status: stored }, { id: 'b', status: fetched }), true);
  });

/*
 * Runs every search both with its run skipped and as the plain pattern, and expects the same
 * matches; a wrongly named run would lose some.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RISK_RULES } from './checks/risk-rules.ts';
import { QUANTITY_PHRASES } from './numbers/quantity-phrases.ts';
import { randomTexts } from './testing/hostile-texts.ts';

/**
 * The index is included, so equal words at different places count as a difference.
 */
const found = (matches: Iterable<RegExpExecArray>) =>
  Array.from(matches, (match) => `${match.index} ${match[0]}`).join();

test('skipping a run finds exactly what the plain pattern finds', () => {
  const searches = [...QUANTITY_PHRASES.map(({ search }) => search), ...RISK_RULES.flatMap(({ patterns }) => patterns)];
  const texts = [...randomTexts(20_000), '三块五六块', 'a@b.cc.d@e.ff', 'two and one piece set', '1.2.3元'];
  for (const search of searches)
    for (const text of texts) assert.equal(found(search.matchesIn(text)), found(text.matchAll(search.plain)), text);
});
